import { createTranslator, type Translator } from "../../server/domain/translate.ts";

const MOST_BYTES = 20_000_000;
const MOST_CHARACTERS = 32_768;
const SIDES = [64, 48, 32];

/** Makes a logo or a photo into an area's picture: a small square PNG as base64 text. */
export async function readAreaPicture(file: File, t: Translator = createTranslator("en")): Promise<string> {
  if (!file.type.startsWith("image/")) throw new Error(t("Pick a picture: PNG, JPEG, WebP, GIF or SVG."));
  if (file.size > MOST_BYTES) throw new Error(t("That file is over 20 MB. Pick a smaller picture."));
  const address = URL.createObjectURL(file);
  try {
    const small = await shrunk(address).catch(() => {
      throw new Error(t("That picture couldn't be read."));
    });
    if (!small) {
      throw new Error(t("That picture has too much detail to keep small. Try a simpler logo."));
    }
    return small;
  } finally {
    URL.revokeObjectURL(address);
  }
}

/** Null when the picture has too much detail. A vector picture may also fail to be drawn, or to be read back. */
async function shrunk(address: string): Promise<string | null> {
  const picture = new Image();
  picture.src = address;
  await picture.decode();
  // A vector picture may have no size of its own.
  const sized = picture.naturalWidth > 0 && picture.naturalHeight > 0;
  const width = sized ? picture.naturalWidth : 64;
  const height = sized ? picture.naturalHeight : 64;
  const largest = Math.min(64, Math.max(width, height));
  for (const side of new Set([largest, ...SIDES.filter((side) => side <= largest)])) {
    const canvas = document.createElement("canvas");
    canvas.width = side;
    canvas.height = side;
    const surface = canvas.getContext("2d");
    if (!surface) return null;
    surface.imageSmoothingQuality = "high";
    const scale = Math.min(side / width, side / height);
    const [w, h] = [width * scale, height * scale];
    surface.drawImage(picture, (side - w) / 2, (side - h) / 2, w, h);
    const png = canvas.toDataURL("image/png").split(",")[1]!;
    if (png.length <= MOST_CHARACTERS) return png;
  }
  return null;
}
