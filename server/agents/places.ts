import { existsSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { readForeign } from "../device/foreign-files.ts";
import { readJson, recordOf } from "../domain/json.ts";

// Where programs keep what they know on Windows, and what agents have written there.

export const roamingDir = () => process.env.APPDATA || join(homedir(), "AppData", "Roaming");
export const localDir = () => process.env.LOCALAPPDATA || join(homedir(), "AppData", "Local");

const MOST_BYTES = 2 ** 26;

/** What one of these files holds. One that can't be read is as good as none. */
export function textIn(file: string): string | null {
  // Most folders have none of them, and an error costs ten times as much as the question.
  if (!existsSync(file)) return null;
  return readForeign(file, MOST_BYTES)?.toString("utf8") ?? null;
}

export const recordIn = (file: string) => recordOf(readJson(textIn(file)));
