import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { DeviceConfig } from "../server/device/config.ts";
import { startApp } from "./app.ts";

/** A planner with one task, whose agents do what the scenario says once they are started on it. */
export async function prepareAgents(scenario: object[], device: Partial<DeviceConfig> = {}) {
  const app = await startApp({ seed: "empty", agents: true, device });
  const standIns = join(app.folder, "stand-ins");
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
  return { app, key, plan, heard, state };
}
