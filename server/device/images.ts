import { join } from "node:path";
import { dataDir } from "./data-dir.ts";
import { removeLeftovers } from "./protected-files.ts";

/** Only a name of this form is ever read or deleted. */
const STORED_NAME = /^[0-9a-f]{16}\.(png|jpg|gif|webp)$/;

export function removeImageFiles(files: string[]): void {
  const stored = files.filter((file) => STORED_NAME.test(file));
  removeLeftovers(stored.map((file) => join(dataDir(), "attachments", file)));
}
