import { tmpdir } from "node:os";
import { join } from "node:path";
import { parseArgs } from "node:util";
import { startApp, stopApps } from "../tests/app.ts";
import { buildWhenChanged } from "./build.ts";

const USAGE = `npm run look -- PATH [options]     a picture of a page of the built planner

  --theme light   --language pl   --width 800   --height 900   --seed empty
  --full          the whole page, not only what the window shows
  --click TARGET  --press KEY     what to do first, in this order: text=Today, #search, Control+k
  --out FILE.png`;

/** `npm run look`: builds what changed, starts the planner on a new sample plan and pictures one page. */
export default async function look(args: string[]) {
  const { values, positionals, tokens } = parseArgs({
    args,
    allowPositionals: true,
    tokens: true,
    options: {
      theme: { type: "string", default: "dark" },
      language: { type: "string", default: "en" },
      width: { type: "string", default: "1280" },
      height: { type: "string", default: "800" },
      seed: { type: "string", default: "sample" },
      full: { type: "boolean", default: false },
      click: { type: "string", multiple: true },
      press: { type: "string", multiple: true },
      out: { type: "string" },
    },
  });
  const [path] = positionals;
  if (!path) return console.log(USAGE);

  await buildWhenChanged();
  try {
    const app = await startApp({ seed: values.seed === "empty" ? "empty" : "sample" });
    const page = await app.open(path, {
      theme: values.theme === "light" ? "light" : "dark",
      language: values.language === "pl" ? "pl" : "en",
      width: Number(values.width),
      height: Number(values.height),
    });
    for (const token of tokens) {
      if (token.kind !== "option" || !token.value) continue;
      if (token.name === "click") await page.click(token.value, { timeout: 5000 });
      if (token.name === "press") await page.keyboard.press(token.value);
    }
    await page.waitForLoadState("networkidle");
    const name = `${path.replace(/\W+/g, "-").replace(/^-/, "")}-${values.theme}-${values.width}.png`;
    const out = values.out ?? join(tmpdir(), `tavrenly-${name}`);
    await page.screenshot({ path: out, fullPage: values.full, animations: "disabled" });
    console.log(out);
  } finally {
    await stopApps();
  }
}
