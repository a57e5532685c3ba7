import { InlineScript } from "./inline-script.tsx";

/** What the sidebar itself does as soon as the page has come to life. */
const script = `try {
  const { width, hidden } = JSON.parse(localStorage.getItem("tavrenly:sidebar"));
  const sidebar = document.querySelector(".sidebar");
  sidebar.style.setProperty("--width", width + "px");
  sidebar.classList.toggle("hides", hidden);
} catch {}`;

/** Stands behind the sidebar, so that it is never painted in another width than the user gave it. */
export function SidebarScript({ nonce }: { nonce?: string }) {
  return <InlineScript code={script} nonce={nonce} />;
}
