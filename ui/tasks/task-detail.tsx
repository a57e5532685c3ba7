import { type ReactNode, useEffect, useLayoutEffect, useRef, useState } from "react";
import type { TaskContext } from "../../server/app/data/task-context.ts";
import { eventLine } from "../../server/domain/attention.ts";
import type { Task } from "../../server/domain/types.ts";
import { actions } from "../actions.ts";
import { wordsTo } from "../sessions/answer-forms.tsx";
import { ReportPager } from "../sessions/report-pager.tsx";
import { useAction } from "../shell/action.ts";
import { userAgrees } from "../shell/agreement.ts";
import { AreaMark, Icon } from "../shell/icons.tsx";
import { useAddition } from "../shell/kept-fields.ts";
import { useTranslation } from "../shell/language.tsx";
import { isWriting, leaveField, useEscape } from "../shell/layers.ts";
import { AddField, Remove } from "../shell/text-fields.tsx";
import { cx, IconButton } from "../shell/ui.tsx";
import { DeletedTask, useLeftWords } from "./deleted-task.tsx";
import { deleteTask, letGo, updateKept } from "./kept-rows.ts";
import type { PartProps } from "./part-props.ts";
import { ReportCard, SessionCard } from "./session-card.tsx";
import { textsOf } from "./task-fields.ts";
import { GeneralFields } from "./task-general.tsx";
import { FloatTaskButton, Tick } from "./task-row.tsx";
import { Description, DoneWhen, Title } from "./task-texts.tsx";
import { type KnownWork, useSessionAction, useTaskWork } from "./task-work.ts";

type DetailProps = {
  /** As its page has it, or had it last. */
  task: Task;
  /** The page no longer lists it: it was moved or finished, or is deleted. */
  unlisted?: boolean;
  ctx: TaskContext;
  onClose: () => void;
};

/**
 * One task in full, every field open to change. Its host gives it the task's id as key: whatever changes the task
 * draws new values into the same panel.
 */
export function TaskDetail({ task: listed, unlisted, ctx, onClose }: DetailProps) {
  const t = useTranslation();
  const action = useAction();
  const found = useTaskWork(listed.id, ctx.version);
  const panel = usePanelFocus(listed.id);
  // Which saves it. The next one closes the panel.
  useEscape(({ target }) => {
    if (isWriting(target)) leaveField(panel);
  });
  const [first] = useState(listed);
  const now = unlisted ? found.task : listed;
  useKeptRow(listed.id, found.task, unlisted);
  // After a start over, another task may have the number of this one.
  const isDeleted = now === null || (now !== undefined && now.createdAt !== first.createdAt);
  const last = listed.createdAt === first.createdAt ? listed : first;
  const task = isDeleted ? last : (now ?? last);
  // What the user writes to its agent stands in the panel until the words are taken.
  const [known, setKnown] = useState(found);
  if (!isDeleted && known !== found) setKnown(found);
  const work = isDeleted ? known : found;
  const left = useLeftWords(panel, isDeleted, [`${textsOf(first)} `, ...sessionsOf(work).map(wordsTo)]);
  const sessionAction = useSessionAction(work);
  // By its id, so that a report that comes in takes nobody's place.
  const [opened, openReport] = useState<number | null>(null);
  const { reports } = work;
  const index = Math.max(
    0,
    reports.findIndex(({ id }) => id === opened),
  );
  const pager = (
    <ReportPager
      count={reports.length}
      index={index}
      onChange={(chosen) => openReport(chosen > 0 ? reports[chosen]!.id : null)}
    />
  );
  const parts = { task, ctx, work, report: reports[index], pager, action, sessionAction };
  const area = ctx.areas.find(({ id }) => id === task.areaId);
  const project = ctx.projects.find(({ id }) => id === task.projectId);

  async function remove() {
    const question = t(
      task.repeat ? "Delete {0}? It repeats, and once deleted it won't come back." : "Delete {0}?",
      [task.key],
    );
    if (!(await userAgrees(question))) return;
    action.run(() => deleteTask(task.id));
    onClose();
  }

  return (
    <aside ref={panel} tabIndex={-1} data-task={task.id} className="panel" aria-label={t("Task details")}>
      <header className="panel-head">
        {area ? <AreaMark area={area} size={16} /> : <Icon name="inbox" />}
        <span className="truncate">{area?.name ?? t("Inbox")}</span>
        <Step />
        <span className="truncate">{project?.name ?? t("No project")}</span>
        <Step />
        <span className="key">{task.key}</span>
        <span className="flex-1" />
        {!left && (
          <>
            <FloatTaskButton task={task} scope={ctx.floatingScope} size={16} />
            <IconButton label={t("Delete task")} onClick={remove}>
              <Icon name="trash" />
            </IconButton>
          </>
        )}
        <IconButton label={t("Close details (Esc)")} onClick={onClose}>
          <Icon name="x" />
        </IconButton>
      </header>
      {left ? (
        <DeletedTask title={task.title} {...left} />
      ) : (
        <div className="panel-body">
          <Title {...parts} />
          <Description {...parts} />
          <DoneWhen {...parts} />
          <SessionCard {...parts} />
          <ReportCard {...parts} />
          <GeneralFields {...parts} />
          <Subtasks {...parts} />
          <hr className="rule" />
          <History {...parts} />
        </div>
      )}
    </aside>
  );
}

/** Those to which the user may be writing. */
const sessionsOf = ({ session, reports }: KnownWork) => [
  ...new Set([...(session ? [session.id] : []), ...reports.map(({ sessionId }) => sessionId)]),
];

/** Whoever opens the panel by key goes on in it. The focus of one that closes returns to its row or other opener. */
function usePanelFocus(taskId: number) {
  const panel = useRef<HTMLElement>(null);
  useLayoutEffect(() => {
    const element = panel.current!;
    let opener: HTMLElement | null = null;
    // Once the menu that it was opened from has given the focus back.
    queueMicrotask(() => {
      opener = document.activeElement as HTMLElement | null;
      if (opener?.matches(":is(a, button, [role='button']):focus-visible")) element.focus();
    });
    return () => {
      const { activeElement, body } = document;
      if (activeElement === body || element.contains(activeElement)) {
        // In another group by now, the row is another element.
        const row = document.querySelector<HTMLElement>(".task-row.selected > .title");
        (row ?? opener)?.focus({ preventScroll: true });
      }
      letGo(taskId);
    };
  }, [taskId]);
  return panel;
}

/** Beside the panel the row of a task that left the page may still stand, until the task is deleted. */
function useKeptRow(id: number, found: Task | null | undefined, unlisted = false) {
  const seen = useRef(found);
  useEffect(() => {
    // What was found before the task left is older than what the row shows.
    if (found && found !== seen.current && unlisted) updateKept(found);
    if (found === null && unlisted) letGo(id);
    seen.current = found;
  }, [id, found, unlisted]);
}

const Step = () => <span className="text-dim">›</span>;

function Subtasks({ task, action: { run } }: PartProps) {
  const t = useTranslation();
  const addition = useAddition(`${textsOf(task)} sub-task`, run, (title) =>
    actions.addSubtaskAction(task.id, title),
  );
  const done = task.subtasks.filter((step) => step.done).length;
  return (
    <>
      <h3 className="section-head">
        {t("Sub-tasks")}
        {task.subtasks.length > 0 && (
          <>
            <span className="aside">
              {done} / {task.subtasks.length}
            </span>
            <span className="gauge">
              <span style={{ width: `${(100 * done) / task.subtasks.length}%` }} />
            </span>
          </>
        )}
      </h3>
      <ul>
        {task.subtasks.map((step) => (
          <li key={step.id} className={cx("sub-task group", step.done && "closed")}>
            <Tick
              status={step.done ? "done" : "todo"}
              onToggle={() => actions.toggleSubtaskAction(step.id, !step.done)}
            />
            <span className="title min-w-0 flex-1 truncate" title={step.title}>
              {step.title}
            </span>
            <Remove
              label={t("Delete sub-task")}
              onClick={() => run(() => actions.deleteSubtaskAction(step.id))}
            />
          </li>
        ))}
      </ul>
      <AddField
        {...addition}
        className="add-line w-full"
        label={t("Add sub-task")}
        placeholder={t("+ Add sub-task")}
      />
    </>
  );
}

function History({ task, work }: PartProps) {
  const t = useTranslation();
  return (
    <ul className="log">
      <HistoryLine at={task.createdAt}>{t("Created")}</HistoryLine>
      {work.events.map((event) => (
        <HistoryLine key={event.id} at={event.at}>
          {eventLine(event, t.language)}
        </HistoryLine>
      ))}
      {task.completedAt && <HistoryLine at={task.completedAt}>{t("Marked done")}</HistoryLine>}
    </ul>
  );
}

function HistoryLine({ at, children }: { at: string; children: ReactNode }) {
  const t = useTranslation();
  return (
    <li>
      <span>{children}</span>
      <time className="time" dateTime={at}>
        {t.date(at, "d MMM HH:mm")}
      </time>
    </li>
  );
}
