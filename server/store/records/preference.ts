import { nowStamp } from "../../domain/dates.ts";
import { cleanPreference } from "../../domain/preferences.ts";
import type { PreferencePatch } from "../contract.ts";
import type { Columns } from "./table.ts";

/** Of a new preference or of a change. */
export const preferenceColumns = ({ topic, text, source }: PreferencePatch): Columns => ({
  source,
  updated_at: nowStamp(),
  ...(topic && { topic }),
  ...(text !== undefined && { text: cleanPreference(text) }),
});
