// Not a client module: the page's server draws it.

/** What the sidebar itself does as soon as the page has come to life. */
const script = `try {
  const { width, hidden } = JSON.parse(localStorage.getItem("tavrenly:sidebar"));
  const sidebar = document.querySelector(".sidebar");
  sidebar.style.setProperty("--width", width + "px");
  sidebar.classList.toggle("hides", hidden);
} catch {}`;

/** Stands behind the sidebar, so that it is never painted in another width than the user gave it. */
export function SidebarScript({ nonce }: { nonce?: string }) {
  return (
    <script
      nonce={nonce}
      // The browser hides the nonce from the page, which then differs from what the server sent.
      suppressHydrationWarning
      // biome-ignore lint/security/noDangerouslySetInnerHtml: a constant
      dangerouslySetInnerHTML={{ __html: script }}
    />
  );
}
