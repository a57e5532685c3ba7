// Not a client module: the page's server draws it.

/** Notes what the user does while the page can't hear it. `EarlyPresses` takes the notes over. */
const script = `{
const presses = [], texts = new Map();
const note = (event) => {
  if (event.type === "input") texts.set(event.target, event.target.value);
  else presses.push(event);
};
const names = ["click", "keydown", "input"];
for (const name of names) addEventListener(name, note, true);
window.tavrenlyEarly = () => {
  for (const name of names) removeEventListener(name, note, true);
  return { presses: presses.splice(0), texts };
};
}`;

/** Stands before all that can be pressed. */
export function EarlyScript({ nonce }: { nonce?: string }) {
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
