import { globSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { toDateTimeStr } from "../server/domain/dates.ts";
import { datesIn } from "../server/domain/parse/english-dates.ts";
import { withoutNoDates } from "../server/domain/parse/no-dates.ts";
import { normalizePolishDates } from "../server/domain/parse/polish-dates.ts";
import { parseQuickAdd } from "../server/domain/parse.ts";

/** When the lines were typed: on a Wednesday morning. */
const NOW = new Date("2026-03-04T09:00");

/**
 * `npm run lines`: which of the everyday lines in `tools/lines/` are read wrong, each as it should be and as it is.
 * What mends one line can break others, so run it before and after a change. In the lists "-" stands for nothing.
 * `npm run lines -- "call anna friday"` prints what each stage makes of that line.
 */
export default function lines(typed: string[]) {
  if (typed.length) return printStages(typed.join(" "));
  for (const file of globSync("lines/*.tsv", { cwd: import.meta.dirname }).sort()) {
    const [, ...rows] = readFileSync(join(import.meta.dirname, file), "utf8")
      .trimEnd()
      .split("\n");
    const wrong = rows.map((row) => [row, asRead(row.split("\t")[0]!)]).filter(([row, read]) => row !== read);
    for (const [row, read] of wrong) console.log(`${row}\n${read}\n`);
    console.log(`${file}: ${wrong.length} of ${rows.length} lines are read wrong.\n`);
  }
}

/** The row that the list would have for this line. */
function asRead(typed: string): string {
  const { date, title, durationMin, weekly } = parseQuickAdd(typed, NOW, () => false);
  const rest = [durationMin !== null && `min=${durationMin}`, weekly && "weekly"].filter(Boolean).join(" ");
  return [typed, date ?? "-", title, rest || "-"].join("\t");
}

function printStages(typed: string) {
  const { tokens } = parseQuickAdd(typed, NOW, () => false);
  const readable = withoutNoDates(
    typed,
    tokens.filter(({ kind }) => kind !== "date"),
  );
  const english = normalizePolishDates(readable).text;
  console.log(`Without what is no date:  ${readable}\nIn English:               ${english}`);
  for (const { text, at, hasDay, hasHour, isMention } of datesIn(english, NOW)) {
    const named = [hasDay && "day", hasHour && "hour", isMention && "only a mention"].filter(Boolean);
    console.log(`Found:                    ${text} = ${toDateTimeStr(at)} (${named.join(", ")})`);
  }
  console.log(`As it is read:            ${asRead(typed).split("\t").slice(1).join(" | ")}`);
}
