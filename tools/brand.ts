/**
 * Draws the product's pictures from `emblem.svg` and its typeface: the emblem, the icons of the page and of the
 * desktop app, and the wordmark with the edges of its letters.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { crc32, deflateSync } from "node:zlib";
import { launchBrowser } from "./browser.ts";

const read = (path: string) => readFileSync(new URL(path, import.meta.url));
const write = (path: string, data: string | Uint8Array) =>
  writeFileSync(new URL(`../${path}`, import.meta.url), data);

const WORDMARK = {
  name: "Tavrenly",
  imageWidth: 2126,
  imageHeight: 740,
  crop: { left: 173, top: 255, width: 1819, height: 298 },
  firstLeft: 175,
  lastRight: 1989,
  headerWidth: 112,
};

const browser = await launchBrowser();
const page = await browser.newPage();

async function emblem(size: number, look = ""): Promise<Buffer> {
  await page.setViewportSize({ width: size, height: size });
  await page.setContent(
    `<style>body { margin: 0 } svg { display: block } ${look}</style>${read("emblem.svg")}`,
  );
  return page.screenshot({ omitBackground: true });
}

/** An icon file holds a directory and then the pictures, here as PNG. */
async function icon(sizes: number[]): Promise<Buffer> {
  const pictures = await sizes.reduce(
    async (drawn, size) => [...(await drawn), await emblem(size)],
    Promise.resolve<Buffer[]>([]),
  );
  const directory = Buffer.alloc(6 + 16 * sizes.length);
  directory.writeUInt16LE(1, 2);
  directory.writeUInt16LE(sizes.length, 4);
  let offset = directory.length;
  pictures.forEach((picture, index) => {
    const entry = 6 + 16 * index;
    const side = sizes[index]! % 256; // 0 means 256
    directory.writeUInt8(side, entry);
    directory.writeUInt8(side, entry + 1);
    directory.writeUInt16LE(1, entry + 4);
    directory.writeUInt16LE(32, entry + 6);
    directory.writeUInt32LE(picture.length, entry + 8);
    directory.writeUInt32LE(offset, entry + 12);
    offset += picture.length;
  });
  return Buffer.concat([directory, ...pictures]);
}

write("server/public/brand/tavrenly-emblem.png", await emblem(512));
write("server/public/favicon.ico", await icon([48, 32, 16]));
write("desktop/icon.ico", await icon([256, 128, 64, 48, 40, 32, 24, 20, 16]));
write("desktop/icon.png", await emblem(256));
// The menu bar of macOS takes the shape and colours it itself.
const shape = "#tile { display: none } g { fill: #000 }";
write("desktop/trayTemplate.png", await emblem(16, shape));
write("desktop/trayTemplate@2x.png", await emblem(32, shape));

const font = read("../node_modules/@fontsource-variable/geist/files/geist-latin-wght-normal.woff2");
const { greys, letters } = await page.evaluate(drawWordmark, {
  ...WORDMARK,
  font: font.toString("base64"),
});
await browser.close();

const { left, top, width, height } = WORDMARK.crop;
const { imageWidth, imageHeight } = WORDMARK;
const geometry = { viewBox: `${left} ${top} ${width} ${height}`, imageWidth, imageHeight, letters };
write(
  "server/public/brand/tavrenly-wordmark.png",
  greyPicture(Buffer.from(greys, "base64"), imageWidth, imageHeight),
);
write("ui/shell/brand-geometry.json", `${JSON.stringify(geometry, null, 2)}\n`);

/** As a PNG file a quarter as long as the browser's own, which has room for colours: every new visitor loads it. */
function greyPicture(greys: Buffer, width: number, height: number): Buffer {
  const part = (name: string, data: Buffer) => {
    const named = Buffer.concat([Buffer.from(name), data]);
    const [length, sum] = [Buffer.alloc(4), Buffer.alloc(4)];
    length.writeUInt32BE(data.length);
    sum.writeUInt32BE(crc32(named));
    return Buffer.concat([length, named, sum]);
  };
  const head = Buffer.from([0, 0, 0, 0, 0, 0, 0, 0, 8, 0, 0, 0, 0]);
  head.writeUInt32BE(width, 0);
  head.writeUInt32BE(height, 4);
  const lines = Array.from({ length: height }, (_, line) => greys.subarray(line * width, (line + 1) * width));
  const packed = deflateSync(Buffer.concat(lines.flatMap((line) => [Buffer.alloc(1), line])), { level: 9 });
  const signature = Buffer.from("\x89PNG\r\n\x1a\n", "latin1");
  return Buffer.concat([signature, part("IHDR", head), part("IDAT", packed), part("IEND", Buffer.alloc(0))]);
}

/** Runs in the browser. */
async function drawWordmark({
  name,
  imageWidth,
  imageHeight,
  crop,
  firstLeft,
  lastRight,
  headerWidth,
  font,
}: typeof WORDMARK & { font: string }) {
  const face = await new FontFace("Wordmark", `url(data:font/woff2;base64,${font})`, {
    weight: "100 900",
  }).load();
  document.fonts.add(face);
  const canvas = Object.assign(document.createElement("canvas"), { width: imageWidth, height: imageHeight });
  const context = canvas.getContext("2d", { willReadFrequently: true })!;
  context.font = "500 335px Wordmark";
  // In the header it is so small that edges between two pixels blur. There, whole pixels are this far apart.
  const pixel = crop.width / headerWidth;
  const onPixel = (at: number) => Math.round(at / pixel) * pixel;

  const clear = () => {
    context.resetTransform();
    context.fillStyle = "#fff";
    context.fillRect(0, 0, imageWidth, imageHeight);
    context.fillStyle = "#000";
  };
  /** How much ink there is in each column, or in each line. */
  const ink = (inColumns: boolean) => {
    const { data } = context.getImageData(0, 0, imageWidth, imageHeight);
    const sums = new Array<number>(inColumns ? imageWidth : imageHeight).fill(0);
    for (let at = 0; at < imageWidth * imageHeight; at++) {
      sums[inColumns ? at % imageWidth : Math.floor(at / imageWidth)]! += 1 - data[4 * at]! / 255;
    }
    return sums;
  };

  const glyphs = [...name].map((letter) => {
    clear();
    context.fillText(letter, 500, 500);
    const columns = ink(true);
    // The stem is the longest stroke down: nearly as high as the letter, or its left edge in one without.
    const highest = Math.max(...columns);
    return {
      letter,
      advance: context.measureText(letter).width,
      start: columns.findIndex((sum) => sum > 0) - 500,
      end: columns.findLastIndex((sum) => sum > 0) + 1 - 500,
      stem: columns.findIndex((sum) => sum > 0.95 * highest) - 500,
      height: 500 - ink(false).findIndex((sum) => sum > 0),
    };
  });
  const last = glyphs.at(-1)!;
  const advances = glyphs.slice(0, -1).reduce((sum, { advance }) => sum + advance, 0);
  const origin = firstLeft - glyphs[0]!.start;
  // Spaced out so that the name fills its measure.
  const spacing = (lastRight - last.end - origin - advances) / (glyphs.length - 1);
  const baseline = crop.top + onPixel(glyphs[0]!.height);

  clear();
  let x = origin;
  const letters = glyphs.map(({ letter, advance, start, end, stem, height }) => {
    const at = crop.left + onPixel(x + stem - crop.left) - stem;
    context.setTransform(1, 0, 0, onPixel(height) / height, at, baseline);
    context.fillText(letter, 0, 0);
    x += advance + spacing;
    return { letter, left: Math.floor(at + start), right: Math.ceil(at + end) };
  });
  letters[0]!.left = firstLeft;
  letters.at(-1)!.right = lastRight;
  const { data } = context.getImageData(0, 0, imageWidth, imageHeight);
  const greys = Array.from({ length: data.length / 4 }, (_, at) => String.fromCharCode(data[4 * at]!));
  return { greys: btoa(greys.join("")), letters };
}
