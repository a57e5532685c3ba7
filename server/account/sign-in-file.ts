import { join } from "node:path";
import { dataDir } from "../device/data-dir.ts";
import { readSecureJson, removeFile, writeSecureJson } from "../device/protected-files.ts";

const path = () => join(dataDir(), "session.json");

/** What the cloud's client keeps of this computer's sign-in, by names of its own. Null when it keeps nothing. */
export const readSignInFile = () => readSecureJson(path()) as Record<string, string> | null;

/** Also when it can't be read. */
export const removeSignInFile = () => removeFile(path());

/** Keeps it across restarts. */
export const signInFile = {
  getItem: (name: string): string | null => readSignInFile()?.[name] ?? null,

  setItem(name: string, value: string): void {
    writeSecureJson(path(), { ...readSignInFile(), [name]: value });
  },

  removeItem(name: string): void {
    const { [name]: removed, ...rest } = readSignInFile() ?? {};
    if (removed === undefined) return;
    if (Object.keys(rest).length > 0) writeSecureJson(path(), rest);
    else removeFile(path());
  },
};
