import { dirname } from "node:path";
import { dataDir } from "./data-dir.ts";
import { inside, keyOf } from "./folders.ts";

/** Whether something couldn't be stored since what it belongs to was deleted meanwhile. */
export const isOfDeleted = (failure: unknown) =>
  failure instanceof Error && /foreign key/i.test(failure.message);

/** What the user reads of a failure. Of the disk, the system and the database speak in words for developers. */
export function errorText(failure: unknown): string {
  if (!(failure instanceof Error)) return String(failure);
  if (isOfDeleted(failure)) return "What this belongs to has just been deleted.";
  const code = "code" in failure ? String(failure.code) : "";
  if (/^(ENOSPC|SQLITE_FULL|SQLITE_IOERR_SHMSIZE)$/.test(code)) {
    return "The disk is full. Make room on it, then try again.";
  }
  if (/^SQLITE_(CORRUPT|NOTADB)/.test(code)) {
    return `The file of your plan is damaged. To go back to a copy, stop Tavrenly, move all files that begin with ombrisk.db out of ${dataDir()} and give the copy the name ombrisk.db.`;
  }
  const path = "path" in failure ? String(failure.path) : dataDir();
  const isRefused = /^(EROFS|EACCES|EPERM)$/.test(code);
  if (
    /^SQLITE_(READONLY|CANTOPEN|IOERR)/.test(code) ||
    (isRefused && inside(keyOf(path), keyOf(dataDir())))
  ) {
    return `Tavrenly can't write to your plan's folder, ${dataDir()}.`;
  }
  if (isRefused) return `Tavrenly can't write to ${dirname(path)}.`;
  return failure.message;
}
