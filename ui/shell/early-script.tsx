import { InlineScript } from "./inline-script.tsx";

/** Notes what the user does while the page can't hear it. `EarlyPresses` takes the notes over. */
const script = `{
const presses = [], texts = new Map();
const note = (event) => {
  if (event.type === "input") texts.set(event.target, event.target.value);
  else presses.push(event);
};
const names = ["click", "keydown", "input"];
for (const name of names) addEventListener(name, note, true);
window.tavrenlyEarly = { presses, texts, end() {
  for (const name of names) removeEventListener(name, note, true);
} };
}`;

/** Stands before all that can be pressed. */
export function EarlyScript({ nonce }: { nonce?: string }) {
  return <InlineScript code={script} nonce={nonce} />;
}
