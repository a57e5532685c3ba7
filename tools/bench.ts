import { globSync } from "node:fs";
import { join } from "node:path";
import { type App, startApp, stopApps } from "../tests/app.ts";
import { buildWhenChanged } from "./build.ts";

export type Case = {
  name: string;
  /** What happens before each run, in no figure. */
  before?: () => unknown;
  /** The work as the product does it. Of a text that it gives, the size is shown too. */
  run: () => unknown;
  /** The least that the machine could do for the same result: the raw rows, an empty page. */
  least: () => unknown;
};

/** What a file of `tools/bench/` exports by default. The app, and this process's store, hold the made-up plan. */
export type Measurements = (app: App) => Case[] | Promise<Case[]>;

/** `npm run bench`: every measurement on 10,000 tasks; with arguments only the files of these names. */
export default async function bench(names: string[]) {
  await buildWhenChanged();
  try {
    // The server makes the plan's file; both processes then work on it.
    const app = await startApp({ seed: "empty" });
    process.env.OMBRISK_DB = join(app.folder, "data/ombrisk.db");
    process.env.OMBRISK_SEED = "empty";
    const { fillPlan } = await import("./made-up-plan.ts");
    fillPlan();

    const files = globSync("bench/*.ts", { cwd: import.meta.dirname }).sort();
    for (const file of files) {
      const name = file.slice("bench/".length, -".ts".length);
      if (names.length > 0 && !names.includes(name)) continue;
      const measurements: Measurements = (await import(`./${file}`)).default;
      const cases = await measurements(app);
      const width = 2 + Math.max(...cases.map((one) => one.name.length));
      console.log(
        `\n${name.padEnd(width)}${["median", "slowest", "least", "size"].map((head) => head.padStart(10)).join("")}`,
      );
      for (const { name, before, run, least } of cases) {
        const { taken, floor, size } = await measure(run, least, before);
        const figures = [median(taken), Math.max(...taken), median(floor)];
        console.log(
          name.padEnd(width) +
            figures.map((ms) => `${ms.toFixed(ms < 1 ? 3 : 1)} ms`.padStart(10)).join("") +
            (size === null ? "" : `${Math.round(size / 1000)} kB`.padStart(10)),
        );
      }
    }
  } finally {
    await stopApps();
  }
  // What a file has started besides, such as the account's service, would go on.
  process.exit();
}

const WARM_UP = 5;
const RUNS = 30;

/** Both in turn: what else the machine does meanwhile weighs on both alike. */
async function measure(run: () => unknown, least: () => unknown, before?: () => unknown) {
  const taken: number[] = [];
  const floor: number[] = [];
  let size: number | null = null;
  for (let round = -WARM_UP; round < RUNS; round++) {
    await before?.();
    const start = performance.now();
    const result = await run();
    const middle = performance.now();
    await least();
    if (round >= 0) {
      taken.push(middle - start);
      floor.push(performance.now() - middle);
    }
    size = typeof result === "string" ? result.length : null;
  }
  return { taken, floor, size };
}

const median = (values: number[]) => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? 0;
