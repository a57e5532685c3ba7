import { createTranslator } from "../server/domain/translate.ts";
import type { Language } from "../server/domain/types.ts";

/** One of the desktop's own texts in the language that the pages are shown in. */
export function desktopText(
  message: string,
  language: Language,
  values: readonly (string | number)[] = [],
): string {
  // The planner's own "Edit" stands on buttons: there it is a verb.
  if (message === "Edit" && language === "pl") return /* not translated */ "Edycja";
  return createTranslator(language)(message, values);
}
