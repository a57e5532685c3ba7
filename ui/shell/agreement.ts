import { desktop } from "./bridge.ts";

let isAsking = false;

/**
 * Whether the user says yes to the question. The desktop app asks by itself: while a page's own `confirm` stands on
 * Windows, the page loses the keyboard and isn't told when it has it again.
 */
export async function userAgrees(question: string): Promise<boolean> {
  const ask = desktop()?.confirm;
  if (!ask) return window.confirm(question);
  // The page goes on meanwhile: the second half of a double click would ask again.
  if (isAsking) return false;
  isAsking = true;
  try {
    return await ask(question);
  } finally {
    isAsking = false;
  }
}
