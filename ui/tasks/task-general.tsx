import type { ComponentProps } from "react";
import { DOER_LABEL } from "../../server/domain/agents.ts";
import { dueInfo } from "../../server/domain/date-words.ts";
import { parseLocal } from "../../server/domain/dates.ts";
import { REPEAT_LABEL, REPEATS } from "../../server/domain/repeat.ts";
import { PRIORITY_LABEL, STATUS_LABEL } from "../../server/domain/tasks.ts";
import type { Priority, Repeat, Task, TaskStatus } from "../../server/domain/types.ts";
import { actions } from "../actions.ts";
import { DoerIcon } from "../sessions/doer.tsx";
import { useOptimisticValue } from "../shell/action.ts";
import { useNow } from "../shell/clock.tsx";
import { Choice, FieldRow, Value } from "../shell/fields.tsx";
import { AreaMark, Icon, PriorityIcon, StatusIcon } from "../shell/icons.tsx";
import { useAddition } from "../shell/kept-fields.ts";
import { useTranslation } from "../shell/language.tsx";
import { once } from "../shell/presses.ts";
import { AddField } from "../shell/text-fields.tsx";
import { cx } from "../shell/ui.tsx";
import { AgentFields } from "./agent-fields.tsx";
import { dayAndTime } from "./chips.tsx";
import { DateField } from "./date-picker.tsx";
import { changeTask } from "./kept-rows.ts";
import type { PartProps } from "./part-props.ts";
import {
  areaItems,
  type DoerProps,
  doerChoice,
  priorityItems,
  projectItems,
  statusItems,
} from "./task-choices.tsx";
import {
  ESTIMATE_CHOICES,
  finishChoices,
  finishOf,
  inProject,
  startOf,
  textsOf,
  withLabel,
  withStart,
} from "./task-fields.ts";

const STATUSES = Object.keys(STATUS_LABEL) as TaskStatus[];

/** What is chosen about a task, each field a line. */
export function GeneralFields(parts: PartProps) {
  const t = useTranslation();
  const { task, ctx, action } = parts;
  const { areas, projects } = ctx;
  const area = areas.find(({ id }) => id === task.areaId);
  const project = projects.find(({ id }) => id === task.projectId);
  const related = projects.find(({ id }) => id === task.relatedProjectId);
  const start = startOf(task);
  const finish = finishOf(task);
  const save = (changes: Partial<Task>, began?: Pick<Task, "needs">) =>
    action.run(() => changeTask(task.id, changes, true, began));

  return (
    <>
      <h3 className="section-head">{t("General")}</h3>
      <dl className="fields">
        <FieldRow label={t("Status")}>
          <Choice
            icon={<StatusIcon status={task.status} />}
            items={statusItems(STATUSES, t)}
            onChoose={(status) => save({ status })}
          >
            {t(STATUS_LABEL[task.status])}
          </Choice>
        </FieldRow>
        <FieldRow label={t("Priority")}>
          <Choice
            icon={<PriorityIcon priority={task.priority} />}
            items={priorityItems(t)}
            onChoose={(priority) => save({ priority: Number(priority) as Priority })}
          >
            {t(PRIORITY_LABEL[task.priority])}
          </Choice>
        </FieldRow>
        <FieldRow label={t("Due date")}>
          <DateField
            value={task.dueDate}
            onChange={(dueDate) => save({ dueDate })}
            trigger={<DueValue due={task.dueDate} />}
          />
        </FieldRow>
        <FieldRow label={t("Start")}>
          <DateField
            value={start}
            onChange={(chosen) => save(withStart(chosen))}
            trigger={
              <Value icon={<Icon name="calendarCheck" size={14} />} unset={!start}>
                {start ? dayAndTime(start, t) : t("Pick when to work on it")}
              </Value>
            }
          />
        </FieldRow>
        {finish ? (
          <FieldRow label={t("Finish")}>
            <Choice
              icon={<Icon name="clock" size={14} />}
              aside={finish.length}
              items={finishChoices(task).map(({ minutes, label }) => ({ value: String(minutes), label }))}
              onChoose={(minutes) => save({ estimateMin: Number(minutes) })}
            >
              {finish.time}
            </Choice>
          </FieldRow>
        ) : (
          <FieldRow label={t("Estimate")}>
            <Choice
              icon={<Icon name="hourglass" size={14} />}
              items={ESTIMATE_CHOICES.map((minutes) => ({ value: String(minutes), label: `${minutes} min` }))}
              onChoose={(minutes) => save({ estimateMin: Number(minutes) })}
            >
              {`${task.estimateMin} min`}
            </Choice>
          </FieldRow>
        )}
        <FieldRow label={t("Area")}>
          <Choice
            icon={area ? <AreaMark area={area} /> : <Icon name="inbox" size={14} />}
            items={areaItems(areas, { icon: "inbox", label: t("Inbox, no area") })}
            onChoose={(id) => save({ areaId: id || null })}
          >
            {area?.name ?? t("Inbox")}
          </Choice>
        </FieldRow>
        <FieldRow label={t("Project")}>
          <Choice
            icon={<Icon name="layers" size={14} />}
            unset={!project}
            items={projectItems(projects, t)}
            onChoose={(id) => {
              // Models are chosen for the project's agent and computer.
              save({ ...inProject(projects.find((chosen) => chosen.id === id)), modelSettings: null });
            }}
          >
            {project?.name ?? t("Add to project")}
          </Choice>
        </FieldRow>
        {!project && (
          <FieldRow label={t("About")}>
            <Choice
              icon={<Icon name="link" size={14} />}
              unset={!related}
              items={projectItems(
                projects.filter(({ areaId }) => !task.areaId || areaId === task.areaId),
                t,
              )}
              onChoose={(id) => save({ relatedProjectId: id || null })}
            >
              {related?.name ?? t("Link a project")}
            </Choice>
          </FieldRow>
        )}
        <FieldRow label={t("Repeat")}>
          <Choice
            icon={<Icon name="repeat" size={14} />}
            unset={!task.repeat}
            items={[
              { value: "", label: t("Doesn't repeat") },
              ...REPEATS.map((repeat) => ({ value: repeat, label: t(REPEAT_LABEL[repeat]) })),
            ]}
            onChoose={(repeat) => save({ repeat: (repeat || null) as Repeat | null })}
          >
            {task.repeat ? t(REPEAT_LABEL[task.repeat]) : t("Doesn't repeat")}
          </Choice>
        </FieldRow>
        <FieldRow label={t("Done by")}>
          <DoneBy task={task} project={project} pending={action.pending} save={save} />
        </FieldRow>
        <FieldRow label={t("Labels")}>
          <Labels task={task} action={action} />
        </FieldRow>
        <AgentFields {...parts} project={project} save={save} />
      </dl>
    </>
  );
}

function DueValue({ due, ...rest }: ComponentProps<"button"> & { due: string | null }) {
  const t = useTranslation();
  const info = dueInfo(due, parseLocal(useNow()), t.language);
  const distance = info?.long.split("·")[1]?.trim();
  return (
    <Value
      {...rest}
      icon={<Icon name="flag" size={14} />}
      unset={!due}
      className={cx(info?.tone === "overdue" && "overdue")}
      aside={distance}
    >
      {due ? dayAndTime(due, t) : t("Add a deadline")}
    </Value>
  );
}

function DoneBy(props: DoerProps) {
  const t = useTranslation();
  const { task, project } = props;
  const usual = project?.agent;
  let shown = t("Not decided");
  if (task.agent) shown = t(DOER_LABEL[task.agent]);
  else if (usual) shown = t("{0}, the project's default", [t(DOER_LABEL[usual])]);
  return (
    <Choice
      icon={<DoerIcon doer={task.agent ?? usual} />}
      unset={!task.agent}
      aria-label={t("Change Done by")}
      {...doerChoice(props, t)}
    >
      {shown}
    </Choice>
  );
}

function Labels({ task, action: { run } }: Pick<PartProps, "task" | "action">) {
  const t = useTranslation();
  // A quick second change builds on the list as it was last sent.
  const [labels, show] = useOptimisticValue(task.labels);
  const save = (next: string[]) => {
    show(next);
    return actions.updateTaskAction(task.id, { labels: next }, { labels, createdAt: task.createdAt });
  };
  const remove = (label: string) => run(() => save(labels.filter((other) => other !== label)));
  const addition = useAddition(`${textsOf(task)} label`, run, (typed) => save(withLabel(labels, typed)));
  return (
    <div className="value h-auto min-h-control flex-wrap gap-y-1 py-1">
      {labels.map((label) => (
        <button
          key={label}
          type="button"
          className="label max-w-full hover:bg-hover"
          title={t("Remove label")}
          // The second of a double click hits the next label.
          onClick={once(() => remove(label))}
        >
          <span className="truncate">{label}</span>
        </button>
      ))}
      <AddField
        {...addition}
        className="w-0 min-w-14 flex-1 outline-none"
        label={t("Add label")}
        placeholder={t("+ Add")}
      />
    </div>
  );
}
