import { useLayoutEffect, useMemo, useRef } from "react";
import { dateOnly, toDateStr, todayStr } from "../../server/domain/dates.ts";
import type { QuickAddResult } from "../../server/domain/parse.ts";
import { PRIORITY_LABEL, STATUS_LABEL } from "../../server/domain/tasks.ts";
import type { Area, Priority, Project, TaskStatus } from "../../server/domain/types.ts";
import { Icon, PriorityIcon, StatusIcon } from "../shell/icons.tsx";
import { useTranslation } from "../shell/language.tsx";
import { Menu, Segmented, Switch, toast } from "../shell/ui.tsx";
import { Chip, dayAndTime, LengthMenu, Summary, WeeklyToggle } from "./chips.tsx";
import { DateField } from "./date-picker.tsx";
import { EntryDialog, goOnWith } from "./entry-dialog.tsx";
import { MarkdownEditor } from "./markdown-editor.tsx";
import { loadParser, type Parser, useParser } from "./parser.ts";
import { AgentChoices } from "./quick-add-agent.tsx";
import {
  type Choices,
  type Draft,
  hasWords,
  projectNamed,
  summaryOf,
  takenBack,
  unread,
  type Values,
  valuesOf,
} from "./quick-add-values.ts";
import { priorityItems, projectItems, statusItems } from "./task-choices.tsx";
import { inArea, inProject } from "./task-fields.ts";
import { TitleLine } from "./title-line.tsx";

type QuickAddDialogProps = {
  areas: readonly Area[];
  projects: readonly Project[];
  draft: Draft;
  change: (changes: Partial<Draft>) => void;
  /** The values come later only when the line is sent before its parser has loaded. */
  onCreate: (values: () => Promise<Values>) => void;
  onClose: () => void;
  creating: boolean;
  createMore: boolean;
  setCreateMore: (on: boolean) => void;
};

export function QuickAddDialog(props: QuickAddDialogProps) {
  const { areas, projects, draft, change, onClose } = props;
  const { mode } = draft;
  const t = useTranslation();
  const parser = useParser();
  const line = useRef<HTMLInputElement>(null);
  const { line: typed, typedAt, choices } = draft;
  const read = useMemo(
    () => (parser ? readLine(parser, { line: typed, typedAt, choices }, projects) : unread(typed)),
    [parser, typed, typedAt, choices, projects],
  );
  const values = valuesOf(draft, read, projects);
  const label = mode === "task" ? t("New task") : t("New activity");

  function choose(chosen: Choices, final = true) {
    change({ choices: { ...choices, ...chosen } });
    if (final) goOnWith(line);
  }

  /** Who goes on with last night's line means the day that was read then, as long as the line still names it. */
  function write(line: string) {
    const isOld = typedAt && toDateStr(new Date(typedAt)) !== todayStr();
    const asBefore = isOld && parser && readLine(parser, { line, typedAt, choices }, projects);
    change({ line, typedAt: asBefore && namesSameDay(read, asBefore) ? typedAt : Date.now() });
  }

  function create() {
    if (!values.title) return toast(t("Give it a title first"), "error");
    props.onCreate(async () =>
      valuesOf(draft, parser ? read : readLine(await loadParser(), draft, projects), projects),
    );
    line.current?.focus();
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: what is typed belongs to the line, whatever it becomes
  useLayoutEffect(() => line.current?.focus(), [mode]);

  return (
    <EntryDialog
      label={label}
      caption={label}
      width={640}
      areas={areas}
      areaId={values.areaId}
      onArea={(areaId) => choose(inArea(areaId, values.project))}
      noArea={{ icon: "inbox", label: t("Inbox"), choice: t("Inbox, no area") }}
      tools={
        <Segmented
          value={mode}
          options={[
            { value: "task", label: t("Task") },
            { value: "activity", label: t("Activity") },
          ]}
          onChange={(mode) => change({ mode })}
        />
      }
      aside={
        // biome-ignore lint/a11y/noLabelWithoutControl: the switch is its control
        <label className="flex items-center gap-2 text-mut">
          <Switch
            label={t("Create more")}
            on={props.createMore}
            onChange={(on) => {
              props.setCreateMore(on);
              goOnWith(line);
            }}
          />
          {t("Create more")}
        </label>
      }
      finish={{ label: mode === "task" ? t("Create task") : t("Add to calendar"), disabled: props.creating }}
      onFinish={create}
      onClose={onClose}
      staysOpen={hasWords(draft)}
    >
      <TitleLine
        field={line}
        value={draft.line}
        tokens={read.tokens}
        aria-label={mode === "task" ? t("Task title") : t("Activity title")}
        placeholder={
          mode === "task"
            ? t("Send invoice to Acme friday 10:00 !high #finance")
            : t("Tennis with Emma thursday 18:00 for 2h every week")
        }
        onChange={(event) => write(event.target.value)}
      />
      {mode === "task" ? (
        <>
          <MarkdownEditor
            className="min-h-14 px-4 pt-1.5 pb-2"
            label={t("Description")}
            placeholder={t("Add description… Markdown works")}
            value={draft.description}
            onChange={(description) => change({ description })}
          />
          {draft.doneWhen !== null && (
            <div className="px-4 pb-4">
              <h3 className="section-head mt-0 mb-1.5">{t("Done when")}</h3>
              <textarea
                className="field"
                rows={3}
                // biome-ignore lint/a11y/noAutofocus: it was opened to be written in
                autoFocus
                aria-label={t("Done when")}
                placeholder={t(
                  "One per line, e.g.\nThe export downloads the rows for the current filters\nA screenshot of the new button",
                )}
                value={draft.doneWhen}
                onChange={(event) => change({ doneWhen: event.target.value })}
              />
            </div>
          )}
          <h3 className="section-head">{t("General")}</h3>
          <TaskChips {...{ projects, draft, values, change, choose }} />
          <AgentChoices values={values} choose={choose} />
        </>
      ) : (
        <div className="chips pt-4">
          <DateField
            value={values.start}
            onChange={(due, final) => choose({ due }, final)}
            trigger={
              <Chip icon={<Icon name="calendar" size={14} />} typed={values.typed.due} unset={!values.start}>
                {values.start ? dayAndTime(values.start, t) : t("When")}
              </Chip>
            }
          />
          <LengthMenu
            minutes={values.duration}
            typed={values.typed.duration}
            onChoose={(duration) => choose({ duration })}
          />
          <WeeklyToggle on={values.weekly} onChange={(weekly) => choose({ weekly })} />
        </div>
      )}
      <Summary>{summaryOf(mode, values, t)}</Summary>
    </EntryDialog>
  );
}

type Line = Pick<Draft, "line" | "typedAt" | "choices">;

const readLine = (parser: Parser, { line, typedAt, choices }: Line, projects: readonly Project[]) =>
  parser.parseQuickAdd(
    line,
    typedAt ? new Date(typedAt) : undefined,
    (word) => projectNamed(word, projects) !== undefined,
    takenBack(choices),
  );

/** A "tomorrow" that is typed behind last night's "at 8" counts from now, though both were read as the same day. */
const namesSameDay = (one: QuickAddResult, other: QuickAddResult) =>
  one.date !== null && one.timeOnly === other.timeOnly && dateOnly(one.date) === dateOnly(other.date ?? "");

const STATUSES: TaskStatus[] = ["backlog", "todo", "progress"];

type TaskChipsProps = Pick<QuickAddDialogProps, "projects" | "draft" | "change"> & {
  values: Values;
  choose: (choices: Choices, final?: boolean) => void;
};

function TaskChips({ projects, draft, values, change, choose }: TaskChipsProps) {
  const t = useTranslation();
  const { status, priority, due, planned, project, areaId, relatedProjectId, doneWhen, typed } = values;
  const related = projects.find(({ id }) => id === relatedProjectId);
  const offered = projects.filter((other) => !areaId || other.areaId === areaId);
  return (
    <div className="chips">
      <Menu
        trigger={<Chip icon={<StatusIcon status={status} />}>{t(STATUS_LABEL[status])}</Chip>}
        items={statusItems(STATUSES, t)}
        onSelect={(status) => choose({ status })}
      />
      <Menu
        trigger={
          <Chip icon={<PriorityIcon priority={priority} />} typed={typed.priority} unset={!priority}>
            {t(PRIORITY_LABEL[priority])}
          </Chip>
        }
        items={priorityItems(t)}
        onSelect={(priority) => choose({ priority: Number(priority) as Priority })}
      />
      <DateField
        value={due}
        onChange={(due, final) => choose({ due }, final)}
        trigger={
          <Chip icon={<Icon name="flag" size={14} />} typed={typed.due} unset={!due}>
            {due ? dayAndTime(due, t) : t("Due date")}
          </Chip>
        }
      />
      <DateField
        value={planned}
        withTime={false}
        onChange={(day, final) => choose({ planned: day && dateOnly(day) }, final)}
        trigger={
          <Chip icon={<Icon name="calendarCheck" size={14} />} unset={!planned}>
            {planned ? t("Planned {0}", [dayAndTime(planned, t)]) : t("Plan for a day")}
          </Chip>
        }
      />
      <Menu
        trigger={
          <Chip icon={<Icon name="layers" size={14} />} typed={typed.project} unset={!project}>
            {project?.name ?? t("Project")}
          </Chip>
        }
        items={projectItems(offered, t)}
        // The area may have come with the project that is left.
        onSelect={(id) => choose({ areaId, ...inProject(projects.find((chosen) => chosen.id === id)) })}
      />
      {!project && relatedProjectId && (
        <Chip
          icon={<Icon name="link" size={14} />}
          title={t("About this project, without being part of it. Click to remove")}
          aside={<Icon name="x" size={12} />}
          onClick={() => choose({ relatedProjectId: null })}
        >
          {t("About")} {related?.name ?? t("a project")}
        </Chip>
      )}
      {(values.weekly || draft.choices.weekly === false) && (
        <WeeklyToggle on={values.weekly} onChange={(weekly) => choose({ weekly })} />
      )}
      {values.labels.map((label) => (
        <span key={label} className="chip typed">
          <Icon name="tag" size={14} />
          <span className="truncate">{label}</span>
        </span>
      ))}
      <Chip
        icon={<Icon name="check" size={14} />}
        typed={doneWhen.length > 0}
        unset
        title={t("What must be true when it's done")}
        aria-pressed={draft.doneWhen !== null}
        onClick={() => {
          if (!draft.doneWhen?.trim()) change({ doneWhen: draft.doneWhen === null ? "" : null });
        }}
      >
        {doneWhen.length > 0 ? t("Done when · {0}", [doneWhen.length]) : t("Done when")}
      </Chip>
    </div>
  );
}
