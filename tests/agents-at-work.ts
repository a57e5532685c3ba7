import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { App } from "./app.ts";

/** A new task in a plan that began empty. Its agent does what the scenario says, once it is started. */
export async function prepareAgents(app: App, scenario: object[]) {
  const standIns = join(app.folder, "stand-ins");
  for (const earlier of ["started.jsonl", "heard.jsonl"]) rmSync(join(standIns, earlier), { force: true });
  /** For the agents that are started from now on. */
  const plan = (steps: object[]) => writeFileSync(join(standIns, "scenario.json"), JSON.stringify(steps));
  plan(scenario);
  /** What agents got to hear from one tool. */
  const heard = (wanted: string): string[] => {
    const lines = readFileSync(join(standIns, "heard.jsonl"), "utf8").trim().split("\n");
    return lines
      .map((line) => JSON.parse(line))
      .flatMap(({ from, answer }) => (from === wanted ? answer : []));
  };
  const { key = "" } = await app.actions.createTaskAction({ title: "Tidy up" });
  const state = async () => (await app.request("/api/state")).json();
  // All tasks of such a plan are in the inbox.
  const id = Number(key.replace("INB-", ""));
  return { id, key, plan, heard, state };
}
