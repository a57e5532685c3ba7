/**
 * Writes the line drawings of the interface, each as the one path that it is drawn with: `glyphs.json` by the
 * names of `Icon`, `area-glyphs.json` by the ids an area's icon can have. The signs of MCP servers are filled.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { AREA_ICON_GROUPS } from "../server/domain/icons.ts";
import { MCP_SERVER_ICONS } from "../ui/views/computers/server-names.ts";

const ICONS = {
  inbox: "inbox",
  sun: "sun",
  clock: "clock",
  calendar: "calendar",
  calendarCheck: "calendar-check",
  timeline: drawn("M6 5h12M4 12h10M12 19h8"),
  roadmap: "map",
  terminal: "square-terminal",
  settings: "settings",
  moon: "moon",
  search: "search",
  pen: "pencil-line",
  plus: "plus",
  minus: "minus",
  chevronDown: "chevron-down",
  chevronRight: "chevron-right",
  chevronLeft: "chevron-left",
  flag: "flag",
  bell: "bell",
  tag: "tag",
  layers: "layers",
  x: "x",
  check: "check",
  trash: "trash",
  link: "link",
  repeat: "repeat",
  arrowRight: "arrow-right",
  hourglass: "hourglass",
  folder: "folder",
  play: "play",
  refresh: "refresh-cw",
  more: "ellipsis",
  menu: "menu",
  box: "box",
  user: "user",
  cloud: "cloud",
  appWindow: drawn(
    "M4 4h16a2 2 0 0 1 2 2v12a2 2 0 0 1-2 2H4a2 2 0 0 1-2-2V6a2 2 0 0 1 2-2M2 9h20M15.5 6.5h.01M19 6.5h.01",
  ),
  laptop: "laptop",
  panel: "panel-right",
  download: "arrow-down-to-line",
  image: "image",
  external: "external-link",
  help: "circle-question-mark",
  alert: "circle-alert",
  refused: "ban",
  canceled: "circle-minus",
  target: "target",
  shield: "shield",
  database: "database",
  palette: "palette",
  cpu: "cpu",
  plug: "plug",
  grip: "grip-vertical",
  layout: "layout-grid",
};

write("shell/glyphs", Object.entries(ICONS));
write(
  "shell/area-glyphs",
  Object.values(AREA_ICON_GROUPS).flatMap((icons) => Object.keys(icons).map((id) => [id, id])),
);
write(
  "views/computers/server-glyphs",
  Object.keys(MCP_SERVER_ICONS).map((name) => [name, { path: signOf(name) }]),
);

/** A drawing of our own, where the set has none that shows the same. */
function drawn(path: string) {
  return { path };
}

function write(file: string, icons: [string, string | { path: string }][]) {
  const paths = icons.map(([name, icon]) => [name, typeof icon === "string" ? pathOf(icon) : icon.path]);
  const target = new URL(`../ui/${file}.json`, import.meta.url);
  writeFileSync(target, `${JSON.stringify(Object.fromEntries(paths), null, 2)}\n`);
}

function signOf(name: string): string {
  const beside = import.meta.resolve("simple-icons");
  const svg = readFileSync(new URL(`icons/${name}.svg`, beside), "utf8");
  return / d="([^"]+)"/.exec(svg)![1]!;
}

function pathOf(icon: string): string {
  const svg = readFileSync(new URL(import.meta.resolve(`lucide-static/icons/${icon}.svg`)), "utf8");
  const shapes = svg.slice(svg.indexOf(">", svg.indexOf("<svg"))).matchAll(/<(\w+)([^>]*)\/>/g);
  return [...shapes].map(([, shape, attributes]) => segment(shape!, attributes!)).join("");
}

function segment(shape: string, attributes: string): string {
  const texts = Object.fromEntries(
    [...attributes.matchAll(/([\w-]+)="([^"]*)"/g)].map(([, k, v]) => [k, v!]),
  );
  const n = (name: string) => Number(texts[name] ?? 0);
  switch (shape) {
    case "path":
      // What starts relative would count from the end of the shape before it.
      return texts.d!.replace(/^m/, "M0 0m");
    case "circle":
      return ellipse(n("cx"), n("cy"), n("r"), n("r"));
    case "ellipse":
      return ellipse(n("cx"), n("cy"), n("rx"), n("ry"));
    case "line":
      return `M${n("x1")} ${n("y1")}L${n("x2")} ${n("y2")}`;
    case "polyline":
      return `M${texts.points}`;
    case "polygon":
      return `M${texts.points}z`;
    case "rect": {
      const [x, y, width, height, r] = [n("x"), n("y"), n("width"), n("height"), n("rx")];
      const [across, down] = [width - 2 * r, height - 2 * r];
      const corner = (dx: number, dy: number) => (r ? `a${r} ${r} 0 0 1 ${dx} ${dy}` : "");
      return `M${x + r} ${y}h${across}${corner(r, r)}v${down}${corner(-r, r)}h${-across}${corner(-r, -r)}v${-down}${corner(r, -r)}z`;
    }
    default:
      throw new Error(`No path for <${shape}>`);
  }
}

function ellipse(cx: number, cy: number, rx: number, ry: number): string {
  const half = `a${rx} ${ry} 0 1 0`;
  return `M${cx - rx} ${cy}${half} ${2 * rx} 0${half}${-2 * rx} 0`;
}
