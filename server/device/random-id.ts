import { randomBytes } from "node:crypto";
import { matches } from "../domain/json.ts";

/** 16 hexadecimal digits: the id of a session, an image or a patch, and safe in a file name. */
export function randomId(): string {
  return randomBytes(8).toString("hex");
}

/** Only an id of this form ever becomes a file's name. */
export const isRandomId = (id: unknown): id is string => matches(id, /^[0-9a-f]{16}$/);

/** The form of an agent's conversation id, and of an account's own ids. */
export const isUuid = (id: unknown): id is string =>
  matches(id, /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/);
