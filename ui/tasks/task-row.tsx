import { usePathname } from "next/navigation";
import { memo } from "react";
import type { TaskContext } from "../../server/app/data/task-context.ts";
import { AGENT_LABEL } from "../../server/domain/agents.ts";
import { attentionOf, attentionWords } from "../../server/domain/attention.ts";
import { offText } from "../../server/domain/computers.ts";
import { isOpenTask } from "../../server/domain/counts.ts";
import { dueInfo } from "../../server/domain/date-words.ts";
import { parseLocal } from "../../server/domain/dates.ts";
import { REPEAT_LABEL } from "../../server/domain/repeat.ts";
import { isLiveSession } from "../../server/domain/sessions.ts";
import { PRIORITY_LABEL } from "../../server/domain/tasks.ts";
import type { ActionResult, Session, Task, TaskStatus } from "../../server/domain/types.ts";
import { useComputerOff } from "../sessions/execution.tsx";
import { useAction } from "../shell/action.ts";
import { desktop, useDesktopOffers } from "../shell/bridge.ts";
import { useNow } from "../shell/clock.tsx";
import { Icon, PriorityIcon, StatusIcon } from "../shell/icons.tsx";
import { useTranslation } from "../shell/language.tsx";
import { once } from "../shell/presses.ts";
import { cx, IconButton } from "../shell/ui.tsx";
import { changeTask } from "./kept-rows.ts";
import { lookUpWork } from "./task-work.ts";

type RowProps = {
  task: Task;
  ctx: TaskContext;
  selected: boolean;
  /** Called for a click on the title. Rows are drawn again when it is another function. */
  onSelect: (task: Task) => void;
};

/** One task as a line of a list. */
export const TaskRow = memo(function TaskRow({ task, ctx, selected, onSelect }: RowProps) {
  const t = useTranslation();
  const closed = !isOpenTask(task);
  const session = ctx.sessions[task.id];
  return (
    <div data-task={task.id} className={cx("task-row", closed && "closed", selected && "selected")}>
      <span title={t(PRIORITY_LABEL[task.priority])}>
        <PriorityIcon priority={task.priority} />
      </span>
      <span className={cx("key", task.key.length > 7 && "long")}>{task.key}</span>
      <Tick status={task.status} onToggle={() => changeTask(task.id, { status: closed ? "todo" : "done" })} />
      <button
        type="button"
        className="title"
        aria-pressed={selected}
        onPointerDown={() => lookUpWork(task.id, ctx.version)}
        onClick={once(() => onSelect(task))}
      >
        {task.title}
      </button>
      {session && <SessionSignal session={session} ctx={ctx} />}
      <RelatedProject task={task} ctx={ctx} />
      {task.repeat && (
        <span
          className="fact"
          role="img"
          title={t(REPEAT_LABEL[task.repeat])}
          aria-label={t(REPEAT_LABEL[task.repeat])}
        >
          <Icon name="repeat" size={13} />
        </span>
      )}
      {task.labels.length > 0 && (
        <span className="whole">
          {task.labels.slice(0, 2).map((label) => (
            <span key={label} className="label">
              <span className="truncate">{label}</span>
            </span>
          ))}
        </span>
      )}
      <span className="last-fact">
        <DueChip due={task.dueDate} done={closed} />
      </span>
      <span className="float">
        <FloatTaskButton task={task} scope={ctx.floatingScope} />
      </span>
    </div>
  );
});

type TickProps = { status: TaskStatus; title?: string; onToggle: () => Promise<ActionResult> };

/** Shows how a thing stands, and marks it as done or not. It stays pressed until the page shows the result. */
export function Tick({ status, title, onToggle }: TickProps) {
  const t = useTranslation();
  const { run, pending } = useAction();
  return (
    <button
      type="button"
      className="tick"
      aria-label={isOpenTask({ status }) ? t("Mark as done") : t("Mark as not done")}
      title={title}
      aria-busy={pending}
      onClick={once(() => run(onToggle))}
    >
      <StatusIcon status={status} />
    </button>
  );
}

/** What the task's latest agent session is doing, or that it waits. */
function SessionSignal({ session, ctx }: { session: Session; ctx: TaskContext }) {
  const t = useTranslation();
  const off = useComputerOff(session);
  const live = isLiveSession(session);
  const attention = attentionOf(ctx.sessionEvents[session.id] ?? []);
  let words = t("Session finished");
  if (attention) words = t(attentionWords(attention.kind));
  else if (off) words = offText(off, t);
  else if (live) words = `${t(AGENT_LABEL[session.agent])} ${t(session.status)}`;
  return (
    <span className={cx("signal", (attention || !live) && "needs")} title={attention?.text || words}>
      {words}
    </span>
  );
}

function RelatedProject({ task, ctx }: { task: Task; ctx: TaskContext }) {
  const t = useTranslation();
  const path = usePathname();
  const { relatedProjectId, projectId } = task;
  if (!relatedProjectId || projectId || path === `/project/${relatedProjectId}`) return null;
  const project = ctx.projects.find(({ id }) => id === relatedProjectId);
  if (!project) return null;
  return (
    <span className="whole">
      <span className="fact about" title={t("About this project, without being part of it")}>
        <Icon name="link" size={12} />
        <span className="truncate">{project.name}</span>
      </span>
    </span>
  );
}

/** A deadline in a word or two. */
export function DueChip({ due, done }: { due: string | null; done: boolean }) {
  const { language } = useTranslation();
  const info = dueInfo(due, parseLocal(useNow()), language);
  if (!info) return null;
  return (
    <span className={cx("due", done ? "closed" : info.tone)}>
      <Icon name="flag" size={12} />
      {info.text}
    </span>
  );
}

/** Opens a task as a note on the desktop: only in the desktop app's windows, and for who may have notes. */
export function FloatTaskButton({
  task,
  scope,
  size = 14,
}: {
  task: Pick<Task, "id" | "createdAt">;
  scope: string | null;
  size?: number;
}) {
  const t = useTranslation();
  const { run, pending } = useAction();
  const offered = useDesktopOffers("floatTask");
  if (!offered || !scope) return null;

  async function float() {
    const answer = await desktop()!.floatTask!(task.id, scope!, task.createdAt).catch(() => false as const);
    return answer || { ok: false, error: "Couldn't open the task note. Reopen the task and try again." };
  }
  return (
    <IconButton label={t("Float task")} disabled={pending} onClick={() => run(float)}>
      <Icon name="external" size={size} />
    </IconButton>
  );
}
