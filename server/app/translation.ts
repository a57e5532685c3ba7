import { cookies } from "next/headers.js";
import { createTranslator, LANGUAGE_COOKIE, languageOf } from "../domain/translate.ts";

/** The translator of the request's language. */
export async function getTranslation() {
  return createTranslator(languageOf((await cookies()).get(LANGUAGE_COOKIE)?.value));
}
