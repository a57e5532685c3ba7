import { join } from "node:path";
import { dataDir } from "./data-dir.ts";
import { removeFile } from "./protected-files.ts";

/** Only a name of this form is ever read or deleted. */
const STORED_NAME = /^[0-9a-f]{16}\.(png|jpg|gif|webp)$/;

export function removeImageFiles(files: string[]): void {
  for (const file of files) if (STORED_NAME.test(file)) removeFile(join(dataDir(), "attachments", file));
}
