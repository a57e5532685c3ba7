import { fmtDay, fmtShort } from "../../../server/domain/date-words.ts";
import { addDaysStr, dateOnly } from "../../../server/domain/dates.ts";
import type { DrawnTask, Span, TaskSpan } from "../../../server/domain/spans.ts";
import type { Translator } from "../../../server/domain/translate.ts";
import type { TaskEdit } from "../task-edits.ts";
import { dayAt } from "./scale.ts";

/* What dragging a bar, or one of its ends, by some days comes to. */

export type BarPart = "move" | "start" | "end";

const lastDay = ({ e }: Span) => Math.ceil(e) - 1;

const endsAtDue = ({ e, due }: TaskSpan) => due === e;

/** Neither end passes the other. */
export function limitShift(part: BarPart, span: TaskSpan, days: number): number {
  const length = lastDay(span) - span.s;
  if (part === "start") return Math.min(days, length);
  return part === "end" ? Math.max(days, -length) : days;
}

export function shiftedSpan(span: TaskSpan, part: BarPart, days: number): TaskSpan {
  const { s, e, due } = span;
  if (part === "start") return { s: s + days, e, due: endsAtDue(span) ? due : e };
  if (part === "end") return { s, e: e + days, due: e + days };
  return { s: s + days, e: e + days, due: due === null ? null : due + days };
}

/** What the bar says while it is dragged. */
export function shiftText(shifted: TaskSpan, part: BarPart, from: string, t: Translator): string {
  const [first, last] = [dayAt(from, shifted.s), dayAt(from, lastDay(shifted))];
  if (part === "start") return t("Starts {0}", [fmtDay(first, t.language)]);
  if (part === "end") return t("Due {0}", [fmtDay(last, t.language)]);
  if (first === last) return fmtDay(first, t.language);
  return t("{0} to {1}", [fmtShort(first, t.language), fmtShort(last, t.language)]);
}

/** Its time stays. */
const moveDue = (due: string, days: number) => addDaysStr(due, days) + due.slice(10);

export function outcomeOf(
  task: DrawnTask,
  span: TaskSpan,
  part: BarPart,
  days: number,
  from: string,
  t: Translator,
): { edit: TaskEdit; message: string } {
  const { key, dueDate } = task;
  const isDueAtEnd = dueDate !== null && endsAtDue(span);
  const day = (date: string) => fmtDay(dateOnly(date), t.language);
  const last = dayAt(from, lastDay(span));
  if (part === "end") {
    const due = isDueAtEnd ? moveDue(dueDate, days) : addDaysStr(last, days);
    return { edit: { dueDate: due }, message: t("{0} is now due {1}", [key, day(due)]) };
  }
  const plannedDate = dayAt(from, span.s + days);
  if (part === "move") {
    return {
      edit: { plannedDate, ...(dueDate && { dueDate: moveDue(dueDate, days) }) },
      message: t("Moved {0} to {1}", [key, day(plannedDate)]),
    };
  }
  if (isDueAtEnd) return { edit: { plannedDate }, message: t("{0} now starts {1}", [key, day(plannedDate)]) };
  return {
    edit: { plannedDate, dueDate: last },
    message: t("{0} now starts {1} and is due {2}", [key, day(plannedDate), day(last)]),
  };
}
