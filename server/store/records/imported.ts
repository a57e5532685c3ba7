/* not translated */
import { isImageFile, MOST_IMAGE_BYTES } from "../../device/images.ts";
import { isRandomId, isUuid } from "../../device/random-id.ts";
import { AGENTS, CODEX_ENV, SURFACES } from "../../domain/agents.ts";
import { areaPictureOf, deriveKey } from "../../domain/areas.ts";
import { diffOf } from "../../domain/diffs.ts";
import { doneDaysOf } from "../../domain/events.ts";
import { areaIconOf } from "../../domain/icons.ts";
import { matches, readJson, recordsOf } from "../../domain/json.ts";
import { modelSelectionOf } from "../../domain/models.ts";
import { cleanNeeds } from "../../domain/needs.ts";
import { PALETTE, renewColor } from "../../domain/palette.ts";
import { repeatOf } from "../../domain/repeat.ts";
import { repoOf } from "../../domain/repo-form.ts";
import { criteriaOf } from "../../domain/reports.ts";
import { OUTCOME_LABEL, SESSION_URL } from "../../domain/sessions.ts";
import { cleanDoneWhen, isTaskKey, STATUS_LABEL } from "../../domain/tasks.ts";
import { cut } from "../../domain/text.ts";
import { usageOf } from "../../domain/usage.ts";
import type { PlanRows } from "./plan.ts";
import type { Columns } from "./table.ts";
import { byRules, list, match, nullable, number, oneOf, raw, stamp, stampOr, text } from "./values.ts";

/** A plan's file may be old, or changed by hand: an account takes its rows only as they are made here. */

const AREA_KEY = /^[A-Z][A-Z0-9]{1,7}$/;
const COLOR = /^#[0-9a-f]{6}$/i;
const DAY = /^\d{4}-\d{2}-\d{2}$/;
const DAY_AND_TIME = /^\d{4}-\d{2}-\d{2}(T\d{2}:\d{2})?$/;
const REMINDER = /^\d{4}-\d{2}-\d{2}(T\d{2}:\d{2}(:\d{2})?)?$/;
const MINUTE = /^\d{4}-\d{2}-\d{2}T\d{2}:\d{2}$/;
const TIME = /^([01]\d|2[0-3]):[0-5]\d$/;
const IMAGE_TYPES = ["image/png", "image/jpeg", "image/gif", "image/webp"];

const order = number(-1_000_000, 1_000_000, 0);

/** `deviceId` is this computer's in the account; `now` takes the place of times that are missing. */
type Here = { deviceId: string | null; now: string };

/** The rows of a plan's file as an account takes them. Tasks whose key is empty get a new one there. */
export function importedPlan(file: PlanRows, here: Here): PlanRows {
  const stampOrNow = stampOr(here.now);
  const areaKeys = new Set<string>();
  const taskKeys = new Set<string>();
  const each = (rows: Columns[], make: (row: Columns) => Columns | null) =>
    rows.flatMap((row) => {
      const made = make(row);
      return made ? [{ id: row.id, ...made }] : [];
    });

  return {
    areas: each(file.areas, (row) => {
      const area = areaOf(row, areaKeys);
      areaKeys.add(area.key);
      return area;
    }),
    projects: each(file.projects, (row) => ({
      ...byRules(PROJECT, row),
      device_id: row.device_id ? here.deviceId : null,
    })),
    events: each(file.events, (row) =>
      matches(row.start_at, MINUTE) && matches(row.end_at, MINUTE) ? byRules(EVENT, row) : null,
    ),
    tasks: each(file.tasks, (row) => {
      const task = byRules(TASK, row);
      const given = String(row.key ?? "").toUpperCase();
      const key = isTaskKey(given) && !taskKeys.has(given) ? given : "";
      taskKeys.add(key);
      return {
        ...task,
        key,
        planned_time: task.planned_date && task.planned_time,
        device_id: row.device_id || task.model_settings ? here.deviceId : null,
        created_at: stampOrNow(row.created_at),
        updated_at: stampOrNow(row.updated_at),
      };
    }),
    subtasks: each(file.subtasks, (row) => {
      const subtask = byRules(SUBTASK, row);
      return subtask.title ? subtask : null;
    }),
    edges: each(file.edges, ({ from_task_id, to_task_id }) => ({ from_task_id, to_task_id })),
    sessions: each(file.sessions, (row) =>
      oneOf(AGENTS)(row.agent)
        ? { ...byRules(SESSION, row), device_id: here.deviceId, started_at: stampOrNow(row.started_at) }
        : null,
    ),
    session_events: each(file.session_events, (row) =>
      stamp(row.at) && matches(row.kind, /^[a-z_]{1,40}$/) ? byRules(SESSION_EVENT, row) : null,
    ),
    reports: each(file.reports, (row) => {
      const report = byRules(REPORT, row);
      return {
        ...report,
        created_at: stampOrNow(row.created_at),
        changes: report.changes || null,
        changes_at: report.changes ? report.changes_at : null,
      };
    }),
    attachments: each(file.attachments, (row) => {
      const bytes = Number(row.bytes);
      const isImage =
        isRandomId(row.id) &&
        isImageFile(row.file) &&
        IMAGE_TYPES.includes(row.mime as string) &&
        bytes >= 1 &&
        bytes <= MOST_IMAGE_BYTES;
      if (!isImage) return null;
      return {
        ...byRules(ATTACHMENT, row),
        device_id: here.deviceId,
        created_at: stampOrNow(row.created_at),
      };
    }),
  };
}

/** `taken` are the keys of the areas before it. */
function areaOf(row: Columns, taken: ReadonlySet<string>) {
  const given = String(row.key ?? "").toUpperCase();
  const picture = areaPictureOf(row.picture);
  return {
    ...byRules(AREA, row),
    key: AREA_KEY.test(given) && !taken.has(given) ? given : deriveKey(String(row.name ?? ""), taken),
    picture,
    icon: picture ? null : areaIconOf(row.icon),
  };
}

const color = (value: unknown) => (matches(value, COLOR) ? renewColor(value) : null);
const same = (value: unknown) => value;

const AREA = {
  name: text(80, "Area"),
  color: (value: unknown) => color(value) ?? PALETTE[0]!.value,
  sort: order,
  repo: repoOf,
};

const PROJECT = {
  area_id: same,
  after_project_id: same,
  name: text(120, "Project"),
  color,
  start_date: match(DAY),
  target_date: match(DAY),
  agent: oneOf(AGENTS),
  sort: order,
  codex_env: (value: unknown) => match(CODEX_ENV)(typeof value === "string" ? value.trim() : value),
  repo: repoOf,
};

const TASK = {
  area_id: same,
  project_id: same,
  related_project_id: same,
  title: text(500, "Untitled"),
  description: raw(100_000),
  status: oneOf(Object.keys(STATUS_LABEL), "todo"),
  priority: number(0, 4, 0),
  due_date: match(DAY_AND_TIME),
  planned_date: match(DAY),
  planned_time: match(TIME),
  repeat: repeatOf,
  estimate_min: number(0, 10_080, 60),
  labels: labelsOf,
  reminder: match(REMINDER),
  agent: oneOf([...AGENTS, "human"]),
  sort_order: number(-1_000_000_000, 1_000_000_000, 0),
  completed_at: stamp,
  done_when: (value: unknown) => cleanDoneWhen(list(400)(value)),
  needs: (value: unknown) => cleanNeeds(list(48)(value)),
  run_in: oneOf(SURFACES),
  model_settings: (value: unknown) => modelSelectionOf(readJson(value)),
};

/** Up to the first that would make them longer than 2000 characters together. */
function labelsOf(value: unknown): string[] {
  const labels = list(100)(value);
  let length = 0;
  const end = labels.findIndex((label) => {
    length += label.length;
    return length > 2000;
  });
  return end < 0 ? labels : labels.slice(0, end);
}

const SUBTASK = {
  task_id: same,
  title: text(500),
  done: (value: unknown) => value === 1 || value === "1",
  sort: order,
};

const EVENT = {
  area_id: same,
  title: text(200, "Event"),
  start_at: same,
  end_at: same,
  recurrence: oneOf(["weekly"]),
  done_on: doneDaysOf,
};

const SESSION = {
  task_id: same,
  agent: same,
  surface: oneOf(SURFACES, "terminal"),
  url: (value: unknown) => (String(value).length <= 1000 ? match(SESSION_URL)(value) : null),
  folder: nullable(1000),
  branch: nullable(200),
  status: oneOf(["starting", "running", "finished", "done", "closed", "failed"], "closed"),
  finished_at: stamp,
  ended_at: stamp,
  note: nullable(2000),
  cli_session_id: (value: unknown) => (isUuid(value) ? value : null),
  usage: usageOf,
};

const SESSION_EVENT = { session_id: same, at: same, kind: same, text: raw(2000) };

const REPORT = {
  session_id: same,
  task_id: same,
  outcome: oneOf(Object.keys(OUTCOME_LABEL), "done"),
  summary: text(2000, "Handed back"),
  details: raw(100_000),
  criteria: (value: unknown) =>
    criteriaOf(readJson(value))
      .slice(0, 50)
      .map(({ text: criterion, verdict, note }) => ({
        text: cut(criterion, 400),
        verdict,
        note: text(2000)(note),
      })),
  verify: list(2000),
  questions: list(2000),
  links: (value: unknown) =>
    recordsOf(readJson(value))
      .filter(({ url }) => matches(url, /^https?:\/\//i))
      .slice(0, 50)
      .map(({ label, url }) => ({ label: text(200)(label), url: raw(2000)(url) })),
  follow_ups: (value: unknown) => list(40)(value).filter(isTaskKey),
  changes: text(20_000),
  changes_at: stamp,
  diff: diffOf,
};

/** A side of the picture. */
const side = (value: unknown) =>
  typeof value === "number" && value >= 1 && value <= 1_000_000 ? Math.round(value) : null;

const ATTACHMENT = {
  task_id: same,
  session_id: same,
  report_id: same,
  file: same,
  mime: same,
  bytes: number(1, MOST_IMAGE_BYTES, 1),
  width: side,
  height: side,
  caption: text(500),
};
