import { InlineScript } from "./inline-script.tsx";

/**
 * Holds what the user presses until the page is ready, and notes what is typed: `EarlyPresses` goes on with both. The
 * browser answers links, fields and the like by itself. It would also take Ctrl+K for its own search, type a letter
 * into the field that has the cursor by then, and join what follows an Enter to what that has ended.
 */
const script = `{
const presses = [], texts = new Map();
const isEnded = (field) => field.matches("input") && presses.at(-1)?.target === field;
const hear = (event) => {
  const { type, target, key, ctrlKey, altKey, metaKey } = event;
  if (type === "input") return texts.set(target, target.value);
  const isAnswered = type === "click"
    ? target.closest("a[href], label, summary, input, textarea, select, [type=submit]")
    : target.isContentEditable ||
      (target.matches("input, textarea, select") && key !== "Enter" && !isEnded(target));
  if (isAnswered) return;
  event.stopImmediatePropagation();
  const isText = key?.length === 1 && !metaKey && (!ctrlKey || altKey);
  const isClick = key === " " && target.matches("button, summary");
  if (key === "k" || key === "Backspace" || (isText && !isClick)) event.preventDefault();
  presses.push(event);
};
const names = ["click", "keydown", "input"];
for (const name of names) addEventListener(name, hear, true);
window.tavrenlyEarly = { texts, release() {
  for (const name of names) removeEventListener(name, hear, true);
  return presses.splice(0);
} };
}`;

/** Stands before all that can be pressed. */
export function EarlyScript({ nonce }: { nonce?: string }) {
  return <InlineScript code={script} nonce={nonce} />;
}
