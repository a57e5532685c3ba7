import { statSync } from "node:fs";

/** Whether others on this computer are kept from the file. On Windows that is up to the folder around the plan. */
export const isPrivate = (path: string) =>
  process.platform === "win32" || (statSync(path).mode & 0o077) === 0;
