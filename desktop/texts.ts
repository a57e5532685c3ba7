import { createTranslator } from "../server/domain/translate.ts";
import type { Language } from "../server/domain/types.ts";

type Values = readonly (string | number)[];

/** Gives one of the desktop's own texts in the language that the pages are shown in. */
export type Texts = (message: string, values?: Values) => string;

export function desktopText(message: string, language: Language, values: Values = []): string {
  // The planner's own "Edit" stands on buttons: there it is a verb.
  if (message === "Edit" && language === "pl") return /* not translated */ "Edycja";
  return createTranslator(language)(message, values);
}
