import { globSync } from "node:fs";
import { join } from "node:path";
import { type App, startApp, stopApps } from "../tests/app.ts";
import { buildWhenChanged } from "./build.ts";

export type Case = {
  name: string;
  /** The work as the product does it. */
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
      console.log(
        `\n${name.padEnd(42)}${"median".padStart(10)}${"slowest".padStart(10)}${"least".padStart(10)}`,
      );
      for (const { name, run, least } of await measurements(app)) {
        const [taken, floor] = [await times(run), await times(least)];
        const figures = [median(taken), Math.max(...taken), median(floor)];
        console.log(
          name.padEnd(42) + figures.map((ms) => `${ms.toFixed(ms < 1 ? 3 : 1)} ms`.padStart(10)).join(""),
        );
      }
    }
  } finally {
    await stopApps();
  }
}

const WARM_UP = 5;
const RUNS = 30;

async function times(work: () => unknown): Promise<number[]> {
  const taken: number[] = [];
  for (let run = -WARM_UP; run < RUNS; run++) {
    const start = performance.now();
    await work();
    if (run >= 0) taken.push(performance.now() - start);
  }
  return taken;
}

const median = (values: number[]) => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? 0;
