import type { KeyboardEvent } from "react";

/** What any element needs to work as a button. */
export const pressable = (action: () => void) => ({
  role: "button",
  tabIndex: 0,
  onClick: action,
  onKeyDown(event: KeyboardEvent) {
    if (event.key !== "Enter" && event.key !== " ") return;
    event.preventDefault();
    if (!event.repeat) action();
  },
});
