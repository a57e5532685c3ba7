import { setTimeout } from "node:timers/promises";
import type { ActionResult } from "../../server/domain/types.ts";
import { Terminal } from "./terminal.ts";

let fellShort = 0;

/** Tells what isn't so, with the last lines that the agent's terminal shows. */
function tell(what: string, problem: unknown): void {
  fellShort++;
  const lines = Terminal.last?.shown().split("\n") ?? [];
  const shown = lines.filter((line) => line.trim()).slice(-20);
  const text = typeof problem === "string" ? problem : JSON.stringify(problem);
  console.log([`  ✗ ${what}: ${text}`, ...shown.map((line) => `      │ ${line}`)].join("\n"));
}

/** Waits so many seconds for the answer to be true; any other tells what is so instead. */
export async function check(what: string, isSo: () => unknown, seconds = 30): Promise<void> {
  const end = Date.now() + seconds * 1000;
  let answer = await isSo();
  while (answer !== true && Date.now() < end) {
    await setTimeout(200);
    answer = await isSo();
  }
  if (answer === true) console.log(`  ✓ ${what}`);
  else tell(what, answer);
}

/** Does what the user would press. The planner may refuse it, or say something else than expected. */
export async function act(what: string, action: Promise<ActionResult>, says = ""): Promise<void> {
  const { ok, error, message = "" } = await action;
  await check(what, () => (ok ? message.includes(says) || message : error), 0);
}

/** Ends the way here if it can't go on. */
process.once("uncaughtException", (failure) => {
  tell("goes on", failure.message);
  process.exit(1);
});

export function sumUp(): number {
  console.log(fellShort > 0 ? `  ${fellShort} fell short.` : "  All is as it should be.");
  return fellShort > 0 ? 1 : 0;
}
