/* not translated */
import { type Stats, statSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import { basename, extname, join, normalize, resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { matches } from "../domain/json.ts";
import type { ImageMime, StoredImage } from "../domain/types.ts";
import { dataDir } from "./data-dir.ts";
import { readForeign } from "./foreign-files.ts";
import { nameTwice, removeLeftovers, writeWhole } from "./protected-files.ts";
import { randomId } from "./random-id.ts";

/** Only a name of this form is ever read or deleted. */
export const isImageFile = (name: unknown): name is string =>
  matches(name, /^[0-9a-f]{16}\.(png|jpg|gif|webp)$/);

const folder = () => join(dataDir(), "attachments");

export function attachmentPath(file: string): string {
  if (!isImageFile(file)) throw new Error("That isn't an image Tavrenly saved.");
  return join(folder(), file);
}

export function removeImageFiles(files: string[]): void {
  removeLeftovers(files.filter(isImageFile).map(attachmentPath));
}

/** A new name for a file of the same form. */
export const otherImageName = (file: string) => randomId() + extname(file);

export const nameImageTwice = (file: string, other: string) =>
  nameTwice(attachmentPath(file), attachmentPath(other));

/** Why an agent's image can't be taken, as a sentence for the agent. Told apart by its name. */
class ImageError extends Error {
  override name = "ImageError";
}

const refuse = (reason: string): never => {
  throw new ImageError(reason);
};

export const MOST_IMAGE_BYTES = 20 * 1024 * 1024;

/** Keeps a copy of an image that an agent names. Relative paths start at `base`. */
export function storeImage(path: string, base: string | null): StoredImage {
  const given = path.trim();
  if (!given) refuse("The image path is empty.");
  const places = placesOf(given, base);
  // Even to ask whether a share has the file would sign the user in there.
  if ([...places, given.replace(/^["']/, "")].some((place) => /^(\/\/|\\\\)/.test(place))) {
    refuse(`${given} is on another computer. Save the image on this one and pass that path.`);
  }
  const place = places.find(statOf) ?? places[0]!;
  const shown = place === normalize(given) ? place : `${given} (read as ${place})`;
  const stats =
    statOf(place) ??
    refuse(`Tavrenly can't find ${shown}. Save the image to a file and pass its absolute path.`);
  if (!stats.isFile()) refuse(`${shown} is a folder, not an image file.`);
  const name = basename(place);
  if (stats.size > MOST_IMAGE_BYTES) {
    const size = (stats.size / 1024 / 1024).toFixed(1);
    refuse(
      `${name} is ${size} MB; an image can be up to 20 MB. Save a smaller one, for example only the window instead of the whole screen.`,
    );
  }
  const bytes = readForeign(place, MOST_IMAGE_BYTES) ?? refuse(`${name} can't be read.`);
  const form =
    FORMS.find(({ fits }) => fits(bytes)) ?? refuse(`${name} isn't a PNG, JPEG, GIF or WebP image.`);
  const [width, height] = sizeOf(bytes, form.size);
  const id = randomId();
  const file = `${id}.${form.extension}`;
  writeWhole(join(folder(), file), bytes);
  return { id, file, mime: form.mime, bytes: bytes.length, width, height };
}

function statOf(path: string): Stats | null {
  try {
    return statSync(path);
  } catch {
    return null;
  }
}

/**
 * Where the image may lie. Agents write paths as their shells do, also those that give Windows drives and the temporary
 * folder another name; where there is nothing under the real one, the path is meant as it stands.
 */
function placesOf(given: string, base: string | null): string[] {
  let path = given.replace(/^["']/, "").replace(/["']$/, "");
  if (/^file:\/\//i.test(path)) {
    try {
      path = fileURLToPath(path);
    } catch {
      // Then it is taken as it stands.
    }
  }
  if (/^~(?=$|[/\\])/.test(path)) path = homedir() + path.slice(1);
  let real = path;
  const drive = /^(?:\/mnt)?\/([a-z])(\/.*)?$/i.exec(path);
  if (drive) real = `${drive[1]!.toUpperCase()}:${drive[2] ?? "/"}`;
  else if (/^\/tmp(?=$|\/)/.test(path)) real = tmpdir() + path.slice("/tmp".length);
  return [real, path].map((place) => resolve(base ?? "", place));
}

type Size = [width: number, height: number];
type Form = {
  mime: ImageMime;
  extension: string;
  fits: (bytes: Buffer) => boolean;
  size: (bytes: Buffer) => Size | null;
};

const textAt = (bytes: Buffer, from: number, length: number) => bytes.toString("latin1", from, from + length);

const FORMS: Form[] = [
  {
    mime: "image/png",
    extension: "png",
    fits: (bytes) => bytes.length >= 24 && bytes.subarray(0, 8).toString("hex") === "89504e470d0a1a0a",
    size: (bytes) => [bytes.readUInt32BE(16), bytes.readUInt32BE(20)],
  },
  {
    mime: "image/jpeg",
    extension: "jpg",
    fits: (bytes) => bytes.length >= 4 && bytes.subarray(0, 3).toString("hex") === "ffd8ff",
    size: jpegSize,
  },
  {
    mime: "image/gif",
    extension: "gif",
    fits: (bytes) => bytes.length >= 10 && /^GIF8[79]a$/.test(textAt(bytes, 0, 6)),
    size: (bytes) => [bytes.readUInt16LE(6), bytes.readUInt16LE(8)],
  },
  {
    mime: "image/webp",
    extension: "webp",
    fits: (bytes) => bytes.length >= 16 && textAt(bytes, 0, 4) === "RIFF" && textAt(bytes, 8, 4) === "WEBP",
    size: webpSize,
  },
];

/** The picture's sides. Nothing where they can't be read or aren't plausible. */
function sizeOf(bytes: Buffer, read: Form["size"]): Size | [null, null] {
  try {
    const size = read(bytes);
    if (size?.every((side) => side >= 1 && side <= 1_000_000)) return size;
  } catch {
    // A header that is cut off.
  }
  return [null, null];
}

/** Walks from segment to segment to the first frame header. */
function jpegSize(bytes: Buffer): Size | null {
  let at = 2;
  while (at + 10 <= bytes.length && bytes[at] === 0xff) {
    const marker = bytes[at + 1]!;
    if (marker === 0xff) at += 1;
    else if (marker === 0xd8 || marker === 0x01 || (marker >= 0xd0 && marker <= 0xd7)) at += 2;
    else if (marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker)) {
      return [bytes.readUInt16BE(at + 7), bytes.readUInt16BE(at + 5)];
    } else at += 2 + bytes.readUInt16BE(at + 2);
  }
  return null;
}

function webpSize(bytes: Buffer): Size | null {
  switch (textAt(bytes, 12, 4)) {
    case "VP8 ":
      return bytes.length < 30 ? null : [bytes.readUInt16LE(26) & 0x3fff, bytes.readUInt16LE(28) & 0x3fff];
    case "VP8L": {
      const sides = bytes.readUInt32LE(21);
      return [1 + (sides & 0x3fff), 1 + ((sides >>> 14) & 0x3fff)];
    }
    case "VP8X":
      return [1 + bytes.readUIntLE(24, 3), 1 + bytes.readUIntLE(27, 3)];
    default:
      return null;
  }
}
