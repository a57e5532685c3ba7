import { cookies } from "next/headers.js";
import { createTranslator, LANGUAGE_COOKIE, languageOf } from "../domain/translate.ts";
import { MODE } from "../process/mode.ts";
import { processWide } from "../process/process-wide.ts";
import { UI_COOKIE } from "./guard/window-key.ts";

const ownWindow = processWide("own-window", () => ({ language: undefined as string | undefined }));

/** The translator of the request's language. */
export async function getTranslation() {
  const sent = await cookies();
  const language = sent.get(LANGUAGE_COOKIE)?.value;
  if (MODE === "web") return createTranslator(languageOf(language));
  if (sent.has(UI_COOKIE)) ownWindow.language = language;
  // A sign-in ends under another host or in another browser, where the planner's window has left no cookie.
  return createTranslator(languageOf(language ?? ownWindow.language));
}
