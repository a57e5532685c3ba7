import { desktop } from "../shell/bridge.ts";
import { useExecution } from "./execution.tsx";

/** Lets the user choose a folder in the system's own dialog. Only the desktop app's window has it. */
export const folderDialog = () => desktop()?.pickFolder;

const bare = (path: string) => path.replace(/(?<![\\/])[\\/]+$/, "");
const separatorIn = (path: string) => (path.includes("\\") ? "\\" : "/");

export const folderName = (path: string): string => bare(path).split(/[\\/]/).at(-1) || path;

/** The end of a path, for one line. */
export function shortFolder(path: string): string {
  const parts = bare(path).split(/[\\/]/);
  return parts.length > 3 ? ["…", ...parts.slice(-2)].join(separatorIn(path)) : path;
}

/** The folder that a task gets inside `base`. */
export const taskWorkspace = (base: string, taskKey: string): string =>
  `${base}${separatorIn(base)}${taskKey.toLowerCase()}`;

export function isWithin(outer: string | undefined, path: string | null | undefined): boolean {
  if (!outer || !path) return false;
  const [holder, folder] = [bare(outer).toLowerCase(), bare(path).toLowerCase()];
  return folder === holder || folder.startsWith(`${holder}/`) || folder.startsWith(`${holder}\\`);
}

/** Tells the folders that the planner makes itself from the user's own. */
export function useTavrenlyFolder() {
  const { folders } = useExecution();
  return (path: string | null | undefined) => isWithin(folders?.workspaces, path);
}
