import { emptyPlan, samplePlan, samplePreferences } from "../sample-plan.ts";
import type { Connection } from "./sqlite.ts";
import { stored, storePlan } from "./stored.ts";

/** Fills an empty file with the default areas, and with the sample plan unless it should stay empty. */
export function seedLocal(connection: Connection, mode: "sample" | "empty"): void {
  storePlan(connection, mode === "sample" ? samplePlan() : emptyPlan());
  if (mode === "empty") return;
  // They outlive a plan: the samples of an earlier one may still be there.
  const saved = new Set(
    connection.all<{ text: string }>("SELECT text FROM preferences").map(({ text }) => text),
  );
  for (const preference of samplePreferences()) {
    if (!saved.has(String(preference.text))) connection.insert("preferences", stored(preference));
  }
}
