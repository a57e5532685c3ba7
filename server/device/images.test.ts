import { existsSync, mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { pathToFileURL } from "node:url";
import { expect, test } from "vitest";
import { attachmentPath, removeImageFiles, storeImage } from "./images.ts";

const folder = mkdtempSync(join(tmpdir(), "images-"));
process.env.OMBRISK_DB = join(folder, "ombrisk.db");

function write(name: string, hex: string, length = 0): string {
  const header = Buffer.from(hex.replaceAll(" ", ""), "hex");
  writeFileSync(join(folder, name), Buffer.concat([header], Math.max(length, header.length)));
  return join(folder, name);
}

const PNG = "89504e470d0a1a0a 0000000d 49484452";

test("an image is told by its first bytes, with its size where its header gives a likely one", () => {
  const files: [string, number, object][] = [
    [`${PNG} 00000500 000002d0`, 0, { mime: "image/png", width: 1280, height: 720 }],
    [`${PNG} 00000000 000002d0`, 0, { mime: "image/png", width: null, height: null }],
    [
      `ffd8 ffe1 0100 ${"00".repeat(254)} ff ffc2 0011 08 02d0 0500`,
      300,
      { mime: "image/jpeg", width: 1280, height: 720 },
    ],
    ["ffd8 ffda 0002", 0, { mime: "image/jpeg", width: null }],
    ["474946383961 0005 d002", 0, { mime: "image/gif", width: 1280, height: 720 }],
    [`52494646 00000000 57454250 56503858 ${"00".repeat(8)} ff0400 cf0200`, 0, { width: 1280, height: 720 }],
    [`52494646 00000000 57454250 5650384c 00000000 2f ffc4b300`, 0, { width: 1280, height: 720 }],
    [`52494646 00000000 57454250 56503820 ${"00".repeat(10)} 0045 d042`, 0, { width: 1280, height: 720 }],
  ];
  for (const [hex, length, image] of files) {
    const stored = storeImage(write("image", hex, length), null);
    expect(stored).toMatchObject(image);
    expect(existsSync(attachmentPath(stored.file))).toBe(true);
    removeImageFiles([stored.file, "../ombrisk.db"]);
    expect(existsSync(attachmentPath(stored.file))).toBe(false);
  }
});

test("an image's path is read as agents write it, and never leads to another computer", () => {
  const path = write("shot.png", `${PNG} 00000001 00000001`);
  const forms = [`"${path}"`, pathToFileURL(path).href, ` ${path} `, `/tmp/${basename(folder)}/shot.png`];
  for (const form of forms) expect(storeImage(form, null)).toMatchObject({ width: 1 });
  expect(storeImage("shot.png", folder)).toMatchObject({ width: 1 });
  const refusals: [string, string][] = [
    [" ", "The image path is empty."],
    [
      "//server/shot.png",
      "//server/shot.png is on another computer. Save the image on this one and pass that path.",
    ],
    ['"\\\\server\\shot.png"', "is on another computer"],
    ["/mnt/c/shot.png", "Tavrenly can't find /mnt/c/shot.png (read as "],
    [folder, `${folder} is a folder, not an image file.`],
    [write("text", "00".repeat(40)), "text isn't a PNG, JPEG, GIF or WebP image."],
    [write("big", PNG, 20 * 1024 * 1024 + 1), "big is 20.0 MB; an image can be up to 20 MB."],
  ];
  for (const [given, refusal] of refusals) expect(() => storeImage(given, null)).toThrow(refusal);
});
