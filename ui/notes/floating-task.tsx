"use client";

import { useRef } from "react";
import type { TaskNoteSnapshot } from "../../server/app/notes/snapshot.ts";
import { AGENT_LABEL } from "../../server/domain/agents.ts";
import { isOpenTask } from "../../server/domain/counts.ts";
import { PRIORITY_LABEL, STATUS_LABEL } from "../../server/domain/tasks.ts";
import type { Agent } from "../../server/domain/types.ts";
import { actions } from "../actions.ts";
import { useAction } from "../shell/action.ts";
import { desktop } from "../shell/bridge.ts";
import { AgentIcon, Icon, StatusIcon } from "../shell/icons.tsx";
import { useTranslation } from "../shell/language.tsx";
import { LiveRefresh } from "../shell/live-refresh.tsx";
import { Button, cx, Dot, IconButton, Toaster } from "../shell/ui.tsx";
import { DueChip } from "../tasks/task-row.tsx";
import { type AgentWords, agentWords } from "./agent-words.ts";
import { useDesktopStyle, useReports } from "./note-window.ts";
import "./card.css";

type Props = {
  /** Null when the task is gone or the planner is another one by now. */
  data: TaskNoteSnapshot | null;
  /**
   * Not read here, only handed on to LiveRefresh.
   */
  version: string;
};

/** A task as a small card that floats on the desktop: the whole page of its window. */
export function FloatingTask({ data, version }: Props) {
  const t = useTranslation();
  // The article is drawn even when data is null. It has to be, because the theme listener in
  // useDesktopStyle reads this ref without a check.
  const surface = useRef<HTMLElement>(null);
  useDesktopStyle(surface);
  // Reports at once, again for each new data object, each minute, and when the reduced motion
  // preference changes. With null data it reports nothing.
  useReports(data);

  // A missing task doesn't count as closed. The flag sets the card's class, marks the due date as
  // done and decides whether the foot offers to finish or to reopen.
  const closed = data !== null && !isOpenTask(data.task);
  // Worked out for every task there is, but the progress section also needs a session, since the
  // agent's icon and name come from it.
  const agent = data && agentWords(data, t);
  // Without a task there is no href, so the button in the bar leads to "/today" and still works on
  // a card whose task is gone.
  const openInPlanner = () => desktop()?.showFloatingTask?.(data?.href ?? "/today");
  const close = () => desktop()?.closeTaskNote?.();
  // The compact row and the full card are both rendered whenever there is a task. No condition
  // here picks between them: the size from the desktop is only set as a data attribute on the root
  // element, which leaves the choice to the styles. Without a task the compact row is missing, and
  // the bar with its close button stays above the message.
  return (
    <>
      <article
        ref={surface}
        className={cx(
          "task-note",
          closed && "closed",
          agent?.needs && "needs",
          data?.session?.status === "finished" && "finished",
        )}
        aria-label={t("Floating task")}
      >
        {data && (
          <div className="compact">
            <span className="grip" title={t("Drag to move")}>
              <Icon name="layers" size={14} />
            </span>
            <button type="button" className="title" title={data.task.title} onClick={openInPlanner}>
              {data.task.title}
            </button>
            <span>
              <NoteButton icon="external" label={t("Open task details")} onClick={openInPlanner} />
              <NoteButton icon="x" label={t("Close compact note")} onClick={close} />
            </span>
          </div>
        )}
        <header className="bar">
          <span className="grip">
            <Icon name="layers" size={14} />
          </span>
          <span className="on-top" title={t("Drag to move this note. It stays above other windows.")}>
            {t("Always on top")}
          </span>
          <NoteButton icon="appWindow" label={t("Open in Tavrenly")} onClick={openInPlanner} />
          <NoteButton icon="x" label={t("Close note")} onClick={close} />
        </header>
        {data ? (
          <>
            <div className="body">
              <Facts data={data} closed={closed} />
              {data.session && agent && <AgentProgress agent={data.session.agent} {...agent} />}
              {data.subtasks.total > 0 && (
                <p className="count">
                  {data.subtasks.done} {t("of")} {data.subtasks.total} {t("subtasks done")}
                </p>
              )}
            </div>
            <footer className="foot">
              <span>{t("Live updates")}</span>
              <DoneButton data={data} closed={closed} />
            </footer>
          </>
        ) : (
          <p role="status" className="gone">
            {t("This task is no longer available. Reopen it in Tavrenly.")}
          </p>
        )}
      </article>
      {/* Over the foot it would hide the button that was just pressed. */}
      <div className="contents [&>*]:bottom-11">
        <Toaster />
      </div>
      <LiveRefresh refreshOnMount taskNoteVersion={version} />
    </>
  );
}

/**
 * The label and the handler pass through to IconButton untouched, so callers translate the label
 * first.
 */
function NoteButton({
  icon,
  ...rest
}: {
  icon: "external" | "appWindow" | "x";
  label: string;
  onClick: () => void;
}) {
  return (
    <IconButton {...rest}>
      <Icon name={icon} size={14} />
    </IconButton>
  );
}

/**
 * Status, due date and priority sit in a polite live region, so a screen reader can announce
 * changes that a refresh brings in. Priority 0 means that no priority is shown. The place is
 * translated only if the task has neither a project nor an area, because their names are the
 * user's own.
 */
function Facts({
  data: { task, projectId, areaId, place, color },
  closed,
}: {
  data: TaskNoteSnapshot;
  closed: boolean;
}) {
  const t = useTranslation();
  return (
    <>
      <p className="place">
        {color && <Dot color={color} size={7} />}
        {/* Only "Inbox" is the planner's own word. */}
        <span className="truncate">{projectId || areaId ? place : t(place)}</span>
        <span className="key">{task.key}</span>
      </p>
      <h1 className="title" title={task.title}>
        {task.title}
      </h1>
      <p className="facts" aria-live="polite">
        <span className="fact">
          <StatusIcon status={task.status} />
          {t(STATUS_LABEL[task.status])}
        </span>
        <DueChip due={task.dueDate} done={closed} />
        {task.priority > 0 && <span className="fact">{t(PRIORITY_LABEL[task.priority])}</span>}
      </p>
    </>
  );
}

/**
 * Detail and plan are optional, and each takes its part of the section with it when missing. The
 * gauge's colour is a CSS variable named after the agent, so a new Agent value needs a variable of
 * that name as well as its label.
 */
function AgentProgress({ agent, words, detail, plan }: AgentWords & { agent: Agent }) {
  const t = useTranslation();
  // Counts finished steps wherever they stand in the plan. With 2 of 5 done the head reads "2 / 5"
  // and the gauge is 40% wide.
  const done = plan?.steps.filter((step) => step.done).length ?? 0;
  // The first open step in plan order, even if later ones are done: for done, open, done it is the
  // second step, while the count says 2 / 3. Once all are done there is none, and the line goes.
  const next = plan?.steps.find((step) => !step.done);
  return (
    <section className="agent" aria-label={t("Agent progress")} aria-live="polite">
      <p className="who">
        <AgentIcon agent={agent} />
        <span className="truncate">
          <span className="name">{t(AGENT_LABEL[agent])} · </span>
          <span className="words">{words}</span>
        </span>
      </p>
      {detail && <p className="says">{detail}</p>}
      {plan && (
        <div className="plan">
          <p className="plan-head">
            <span>{t("Agent plan")}</span>
            <span>
              {done} / {plan.steps.length}
            </span>
          </p>
          <div
            className="gauge"
            role="progressbar"
            aria-label={t("Agent plan progress")}
            aria-valuemin={0}
            aria-valuemax={plan.steps.length}
            aria-valuenow={done}
          >
            <i style={{ width: `${(100 * done) / plan.steps.length}%`, background: `var(--${agent})` }} />
          </div>
          {next && <p className="next">{next.text}</p>}
        </div>
      )}
    </section>
  );
}

/**
 * Asks for a definite state instead of a toggle: !closed is true to finish an open task and false
 * to reopen a closed one, so a repeated press on the same data asks for the same result. The label
 * follows the data, so it changes when a snapshot with the new status arrives. Scope and creation
 * time go along with the id, both taken from the snapshot on display.
 */
function DoneButton({ data: { task, scope }, closed }: { data: TaskNoteSnapshot; closed: boolean }) {
  const t = useTranslation();
  // While the action runs, the button is disabled and says so, which prevents a second press.
  const { run, pending } = useAction();
  // The const assertions keep each pair a tuple and the icon a literal name; otherwise both
  // entries would widen to string.
  const [icon, label] = closed
    ? (["refresh", t("Reopen task")] as const)
    : (["check", t("Mark as done")] as const);
  return (
    <Button
      variant={closed ? "outline" : "primary"}
      size="sm"
      disabled={pending}
      onClick={() => run(() => actions.setFloatingTaskDone(task.id, scope, task.createdAt, !closed))}
    >
      {pending ? (
        t("Saving…")
      ) : (
        <>
          <Icon name={icon} size={13} />
          {label}
        </>
      )}
    </Button>
  );
}
