import { randomBytes } from "node:crypto";

/** 16 hexadecimal digits: the id of a session, an image or a patch, and safe in a file name. */
export function randomId(): string {
  return randomBytes(8).toString("hex");
}
