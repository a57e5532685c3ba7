import { homedir } from "node:os";
import { join } from "node:path";

/** The user's folders, where Windows has them. */
const appData = process.env.APPDATA || join(homedir(), ".config");
const folders: Record<string, string> = {
  appData,
  desktop: join(process.env.USERPROFILE || homedir(), "Desktop"),
  userData: join(appData, "Electron"),
};

export function getPath(name: string): string {
  if (name === "logs") return join(getPath("userData"), "logs");
  if (name === "sessionData") return folders.sessionData ?? getPath("userData");
  const path = folders[name];
  if (!path) throw new Error(`Failed to get '${name}' path`);
  return path;
}

export function setPath(name: string, path: string): void {
  folders[name] = path;
}
