import { createHash } from "node:crypto";
import { areaPictureOf } from "../../domain/areas.ts";

/** What an area's record carries for its picture: a changed picture gets a new address by it. */
export function pictureHash(value: unknown): string | null {
  const picture = areaPictureOf(value);
  return picture && createHash("sha256").update(picture).digest("hex").slice(0, 16);
}
