import { agentOf } from "../../server/domain/agents.ts";
import {
  addDaysStr,
  dateOnly,
  hhmm,
  parseLocal,
  timeOf,
  toDateStr,
  toDateTimeStr,
  todayStr,
} from "../../server/domain/dates.ts";
import type { QuickAddResult, QuickAddToken } from "../../server/domain/parse.ts";
import { PRIORITY_LABEL } from "../../server/domain/tasks.ts";
import type { Translator } from "../../server/domain/translate.ts";
import type {
  Doer,
  ModelSelection,
  Priority,
  Project,
  Surface,
  TaskStatus,
} from "../../server/domain/types.ts";
import type { AddDefaults } from "../shell/events.ts";
import { withTimeOfDay } from "./date-values.ts";

/* What becomes of a typed line, of the choices beside it and of what the dialog was opened with. */

/** What the user chose by hand. A choice counts when it is null too: "No project" beats a typed one. */
export type Choices = {
  areaId?: string | null;
  projectId?: string | null;
  relatedProjectId?: null;
  status?: TaskStatus;
  priority?: Priority;
  due?: string | null;
  planned?: string | null;
  duration?: number;
  weekly?: boolean;
  agent?: Doer | null;
  runIn?: Surface | null;
  deviceId?: string | null;
  needs?: string[];
  modelSettings?: ModelSelection | null;
  /** The project that the model was chosen for: another may have another computer. */
  modelProject?: string | null;
};

/** All that was typed and chosen for one task or activity. */
export type Draft = {
  mode: "task" | "activity";
  line: string;
  /** The line's days are counted from here: "tomorrow" stays the day after, also past midnight. */
  typedAt?: number;
  description: string;
  /** Null while its field is hidden. */
  doneWhen: string | null;
  choices: Choices;
  defaults: AddDefaults;
  /** The cookie that the browser has once it was created, unless it was changed since it was sent. */
  receipt?: string;
};

export const newDraft = (defaults: AddDefaults): Draft => ({
  mode: defaults.mode ?? "task",
  line: "",
  description: "",
  doneWhen: null,
  choices: {},
  defaults,
});

export const hasWords = ({ line, description, doneWhen }: Draft) =>
  Boolean(line.trim() || description.trim() || doneWhen?.trim());

export const isBegun = (draft: Draft) => hasWords(draft) || Object.keys(draft.choices).length > 0;

/** What a page gives to a task added on it: its project or area, else the project that its view shows. */
export function defaultsOfPage(
  path: string,
  areas: readonly { id: string }[],
  projects: readonly { id: string }[],
  shownProject: string | null,
): AddDefaults {
  const [, room, id] = path.split("/");
  const knows = (records: readonly { id: string }[], sought: string | null | undefined) =>
    records.some((record) => record.id === sought);
  if (room === "project" && knows(projects, id)) return { projectId: id };
  if (room === "area" && knows(areas, id)) return { areaId: id };
  return shownProject && knows(projects, shownProject) ? { projectId: shownProject } : {};
}

/**
 * The project that a typed "@word" means: of several with that name the one on whose page it is typed, else one of the
 * same area. An id keeps the name that its project once had.
 */
export function projectNamed(word: string, projects: readonly Project[], here: AddDefaults = {}) {
  const named = projects.filter(({ name }) => name.toLowerCase() === word);
  const areaId = projects.find(({ id }) => id === here.projectId)?.areaId ?? here.areaId;
  return (
    named.find(({ id }) => id === here.projectId) ??
    named.find((project) => project.areaId === areaId) ??
    named[0] ??
    projects.find(({ id, name }) => id.startsWith(word) || name.toLowerCase().startsWith(word))
  );
}

/** Who clears a date or a repeat that the line gave has typed none: "Watch friday night lights", "Weekly review". */
export const takenBack = ({ due, weekly }: Choices): QuickAddToken["kind"][] => [
  ...(due === null ? (["date"] as const) : []),
  ...(weekly === false ? (["repeat"] as const) : []),
];

/** A line before it was read. */
export const unread = (line: string): QuickAddResult => ({
  title: line.trim(),
  date: null,
  hasTime: false,
  timeOnly: false,
  priority: null,
  labels: [],
  projectQuery: null,
  durationMin: null,
  weekly: false,
  tokens: [],
});

/** The first that is known, null included. */
const first = <Value>(...values: (Value | undefined)[]) =>
  values.find((value) => value !== undefined) ?? null;

export type Values = ReturnType<typeof valuesOf>;

export function valuesOf(
  { line, typedAt, mode, doneWhen, choices, defaults }: Draft,
  read: QuickAddResult,
  projects: readonly Project[],
) {
  const now = new Date(typedAt ?? Date.now());
  const planned = first(choices.planned, defaults.plannedToday ? todayStr() : defaults.plannedDate);
  const named = read.projectQuery ? projectNamed(read.projectQuery, projects, defaults) : undefined;
  const projectId = first(choices.projectId, named?.id, defaults.projectId);
  const project = projects.find(({ id }) => id === projectId);
  const doer = first<Doer | null>(choices.agent, defaults.agent);
  const agent = agentOf({ agent: doer }, project?.agent);
  const time = timeOf(read.date) ?? "";
  // Of a task planned for today, "by midnight" and "at 1am" mean the coming night, not the last one.
  const isTonight = planned === toDateStr(now) && time < "06:00";
  const typedDate =
    read.timeOnly && planned && !isTonight ? typedTimeOn(planned, read) : (read.date ?? undefined);
  const minutes = read.durationMin || null;
  const deviceId = agent && first(choices.deviceId, defaults.deviceId);
  const { modelSettings: model = null, modelProject = null } = choices;
  return {
    title: read.title || line.trim(),
    areaId: first(choices.areaId, project?.areaId, defaults.areaId),
    project,
    relatedProjectId: first(choices.relatedProjectId, defaults.relatedProjectId),
    status: choices.status ?? defaults.status ?? "todo",
    priority: choices.priority ?? read.priority ?? 0,
    due: first(choices.due, typedDate),
    planned,
    start: mode === "activity" ? startOf(choices, defaults, read, typedDate, planned, now) : null,
    duration: choices.duration ?? minutes ?? 60,
    estimate: minutes,
    weekly: choices.weekly ?? read.weekly,
    labels: [...new Set(read.labels)],
    doneWhen: itemsOf(doneWhen ?? ""),
    /** Null leaves it to the project. */
    doer,
    /** Null when the user does it alone. */
    agent,
    runIn: agent && first<Surface | null>(choices.runIn, defaults.runIn),
    deviceId,
    /** The task's own computer, else its project's. */
    runsOn: deviceId ?? project?.deviceId ?? null,
    needs: (agent && choices.needs) || [],
    modelSettings: model?.agent === agent && modelProject === (project?.id ?? null) ? model : null,
    /** What the line decided. */
    typed: {
      priority: read.priority !== null && choices.priority === undefined,
      due: read.date !== null && choices.due === undefined,
      project: named !== undefined && choices.projectId === undefined,
      duration: minutes !== null,
    },
  };
}

/** As in "by monday midnight", midnight ends the day. "0:00" begins it. */
function typedTimeOn(day: string, { date, tokens }: QuickAddResult): string {
  const time = timeOf(date) ?? "";
  const isEnd =
    time === "00:00" &&
    tokens.some(({ kind, text }) => kind === "date" && /midnight|p[óo][łl]noc|24/i.test(text));
  return withTimeOfDay(isEnd ? addDaysStr(day, 1) : day, time);
}

/** When an activity starts. Null is now. */
function startOf(
  { due }: Choices,
  defaults: AddDefaults,
  read: QuickAddResult,
  typedDate: string | undefined,
  planned: string | null,
  now: Date,
): string | null {
  const day = first(due, typedDate, planned);
  if (!day || timeOf(day)) return day;
  if (read.hasTime) return typedTimeOn(day, read);
  if (defaults.start && dateOnly(defaults.start) === day) return defaults.start;
  return withTimeOfDay(day, hhmm(Math.min(23, now.getHours() + 1) * 60));
}

/** One item a line, without the bullet or number before it. */
function itemsOf(text: string): string[] {
  return text
    .split("\n")
    .map((line) => line.replace(/^\s*(?:[-*•]|\d+[.)])\s+/, "").trim())
    .filter(Boolean);
}

export const taskOf = (values: Values, description: string) => ({
  title: values.title,
  description,
  areaId: values.areaId,
  projectId: values.project?.id ?? null,
  status: values.status,
  priority: values.priority,
  dueDate: values.due,
  plannedDate: values.planned,
  relatedProjectId: values.project ? null : values.relatedProjectId,
  labels: values.labels,
  estimateMin: values.estimate,
  doneWhen: values.doneWhen,
  repeat: values.weekly ? ("week" as const) : null,
  agent: values.doer,
  runIn: values.runIn,
  deviceId: values.deviceId,
  needs: values.needs,
  modelSettings: values.modelSettings,
});

export function activityOf({ title, areaId, start, duration, weekly }: Values, now = new Date()) {
  const from = start ? parseLocal(start) : now;
  return {
    title,
    areaId,
    start: toDateTimeStr(from),
    end: toDateTimeStr(new Date(from.getTime() + duration * 60_000)),
    recurrence: weekly ? ("weekly" as const) : null,
  };
}

/** What will be created, in words. */
export function summaryOf(mode: Draft["mode"], values: Values, t: Translator): string {
  const { due, start, priority, labels, project, estimate, duration, weekly } = values;
  const repeats = weekly && t("repeats weekly");
  const parts =
    mode === "activity"
      ? [start ? t.date(parseLocal(start), "EEE d MMM, HH:mm") : t("Starts now"), `${duration} min`, repeats]
      : [
          due && t("due {0}", [t.date(parseLocal(due), timeOf(due) ? "EEE d MMM 'at' HH:mm" : "EEE d MMM")]),
          priority > 0 && t("{0} priority", [t(PRIORITY_LABEL[priority]).toLowerCase()]),
          labels.length > 0 && t("label {0}", [labels.join(", ")]),
          project && t("in {0}", [project.name]),
          estimate !== null && t("about {0} min", [estimate]),
          repeats,
        ];
  return parts.filter(Boolean).join(", ");
}

/** The line in pieces, those that were understood with their kind. */
export function piecesOf(line: string, tokens: readonly QuickAddToken[]) {
  const pieces: { at: number; text: string; kind?: QuickAddToken["kind"] }[] = [];
  let at = 0;
  for (const { kind, text, index } of tokens) {
    if (index < at) continue;
    if (index > at) pieces.push({ at, text: line.slice(at, index) });
    pieces.push({ at: index, text, kind });
    at = index + text.length;
  }
  return at < line.length ? [...pieces, { at, text: line.slice(at) }] : pieces;
}
