import { isOpenTask } from "../../../server/domain/counts.ts";
import { fmtDay, fmtShort } from "../../../server/domain/date-words.ts";
import { dateOnly, timeOf } from "../../../server/domain/dates.ts";
import { DAYS } from "../../../server/domain/day-axis.ts";
import { isLiveSession } from "../../../server/domain/sessions.ts";
import type { DrawnTask, Run, Span, TaskSpan } from "../../../server/domain/spans.ts";
import type { Translator } from "../../../server/domain/translate.ts";
import { tint } from "../task-look.ts";
import type { TaskRow } from "./rows.ts";
import { dayAt, type TimelineScale, textWidth } from "./scale.ts";

/* How bars look and where they and the words beside them stand, in pixels of the axis. */

export type Box = { left: number; width: number };

export const rightOf = ({ left, width }: Box) => left + width;

export const placeOfRow = ({ y, h }: Pick<TaskRow, "y" | "h">) => ({ top: y, height: h });

const onAxis = (position: number) => Math.max(0, Math.min(DAYS, position));

export function spanBox({ s, e }: Span, { X }: TimelineScale): Box {
  const left = X(onAxis(s)) + 1;
  return { left, width: Math.max(6, X(onAxis(e)) - 1 - left) };
}

export function runBox({ s, e }: Span, { X }: TimelineScale): Box {
  const left = X(onAxis(s));
  return { left, width: Math.max(6, X(onAxis(e)) - left) };
}

export type BarStyle = {
  background: string | undefined;
  borderColor: string;
  dashed?: boolean;
  text: string;
  /** A finished session waits for the user. */
  dot?: boolean;
  check?: boolean;
};

export function barStyle(task: DrawnTask, newest: Run | undefined, color: string): BarStyle {
  const look = (fill: number, border: number, text: string) => ({
    background: fill ? tint(color, fill) : undefined,
    borderColor: tint(color, border),
    text,
  });
  if (!isOpenTask(task)) return { ...look(10, 22, "text-dim"), check: task.status === "done" };
  if (newest?.status === "finished") {
    return { ...look(20, 0, "text-fg2"), borderColor: tint("var(--accent)", 70), dot: true };
  }
  const isUnderWay = task.status === "progress" || task.status === "review";
  if (isUnderWay || (newest && isLiveSession(newest))) return look(34, 62, "text-fg");
  if (task.status === "backlog") return { ...look(0, 34, "text-dim"), dashed: true };
  return { ...look(5, 50, "text-mut"), dashed: true };
}

/** What stands after a bar: the flag of its due date and the dot of a finished session, then what comes `after`. */
export function barTrail(
  { s, due }: TaskSpan,
  box: Box,
  { X }: TimelineScale,
  show: { deadlines: boolean; dot?: boolean },
) {
  const flag = show.deadlines && due !== null && due >= 0 && due <= DAYS ? X(due) + 2 : null;
  const end = rightOf(box) + 4;
  const dot = flag !== null && due! > s ? Math.max(end, flag + 14) : end;
  return { flag, dot, after: show.dot ? dot + 11 : dot };
}

/** Where a bar's words stand: in it, right of what follows it, or left of it where the axis ends too soon. */
function labelPlace(label: string, box: Box, after: number, gridW: number, hasCheck = false) {
  const width = textWidth(label);
  if (box.width >= width + (hasCheck ? 30 : 16)) return "inside";
  return after + 2 + width <= gridW || box.left < width + 12 ? "right" : "left";
}

/** Where everything of a task's bar stands. Its words may use a stretch, of which they need a part. */
export function barLayout(
  { task, span, sessions, color }: TaskRow,
  label: string,
  scale: TimelineScale,
  deadlines: boolean,
) {
  const look = barStyle(task, sessions.at(-1), color);
  const box = spanBox(span, scale);
  const trail = barTrail(span, box, scale, { deadlines, dot: look.dot });
  const place = labelPlace(label, box, trail.after, scale.gridW, look.check);
  const width = textWidth(label);
  const words = {
    inside: box,
    right: { left: trail.after + 2, width },
    left: { left: box.left - 6 - width, width },
  };
  const needed = place === "inside" ? width + (look.check ? 26 : 8) : width;
  return { look, box, ...trail, place, words: words[place], needed };
}

/** What words do that the view's edge would cut: they stay in sight while there is room, or go. */
export type AtEdge = "stays" | "goes" | null;

export function atEdge(edge: number, { words, needed }: { words: Box; needed: number }): AtEdge {
  const room = rightOf(words) - edge;
  if (words.left >= edge || room <= 0) return null;
  return room >= needed ? "stays" : "goes";
}

/** The text at the end of the axis beyond which a span lies, if it does. */
export function offscreenText({ s, e }: Span, from: string, t: Translator) {
  if (e <= 0) {
    return { side: "left", text: `‹ ${fmtShort(dayAt(from, Math.ceil(e) - 1), t.language)}` } as const;
  }
  if (s < DAYS) return null;
  return { side: "right", text: `${fmtShort(dayAt(from, s), t.language)} ›` } as const;
}

/** The flag of a due date. `due` is that of a preview, which may be the first the task gets. */
export function dueFlag(task: DrawnTask, due: number, { from, nowPos }: TimelineScale, t: Translator) {
  const day = fmtDay(task.dueDate ?? dayAt(from, Math.ceil(due) - 1), t.language);
  const time = timeOf(task.dueDate);
  const isOpen = isOpenTask(task);
  const isOverdue = isOpen && due < nowPos;
  return {
    title: t(isOverdue ? "Overdue, was due {0}" : "Due {0}", [time ? `${day}, ${time}` : day]),
    color: isOverdue ? "text-danger" : isOpen ? "text-mut" : "text-dim",
  };
}

const STATUS_WORDS = /* translated */ {
  starting: "starting",
  running: "running",
  finished: "finished, waiting for you",
  done: "done",
  closed: "closed",
  failed: "couldn't start",
} as const;

/** When an agent worked, and what came of it. */
export function runTitle(run: Run, agent: string, t: Translator): string {
  const at = (stamp: string, pattern: string) => t.date(stamp, pattern);
  const isLive = isLiveSession(run);
  const end = isLive ? run.endedAt : (run.finishedAt ?? run.endedAt);
  const endPattern = end && dateOnly(end) === dateOnly(run.startedAt) ? "HH:mm" : "EEE d MMM, HH:mm";
  return t("{0} session · {1} to {2} · {3}", [
    t(agent),
    at(run.startedAt, "EEE d MMM, HH:mm"),
    end ? at(end, endPattern) : t("now"),
    t(isLive && end ? "computer offline" : STATUS_WORDS[run.status]),
  ]);
}

/* Dependencies. */

const MIDDLE = 13;

type Placed = Pick<TaskRow, "y" | "h" | "span">;

/** From the end of the task that is waited for to the start of the one that waits. */
export function arrowPath(first: Placed, waiting: Placed, { X }: TimelineScale) {
  const down = waiting.y > first.y;
  const x = Math.max(X(first.span.s) + 3, X(first.span.e) - 5);
  const y = waiting.y + MIDDLE;
  const start = X(waiting.span.s);
  return {
    line: `M${x} ${first.y + (down ? 22 : 4)}V${down ? waiting.y : waiting.y + waiting.h}H${start - 6}V${y}H${start - 1}`,
    head: `M${start - 5} ${y - 3}L${start - 1} ${y}L${start - 5} ${y + 3}`,
  };
}
