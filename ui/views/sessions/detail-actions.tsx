import Link from "next/link";
import type { SessionItem, SessionWork } from "../../../server/app/data/sessions.ts";
import { APP_LABEL, CLOUD_LABEL, CLOUD_PULL } from "../../../server/domain/agents.ts";
import { isLiveSession } from "../../../server/domain/sessions.ts";
import type { Agent } from "../../../server/domain/types.ts";
import { actions } from "../../actions.ts";
import { useExecution } from "../../sessions/execution.tsx";
import { useReply } from "../../sessions/reply.tsx";
import { RequestStatus } from "../../sessions/request-chip.tsx";
import { CloseButton, OpenAppButton, ReopenButton, ReplyButtons } from "../../sessions/session-buttons.tsx";
import { resumeSessionOrAsk, type SessionRef, startSessionOrAsk } from "../../sessions/start.ts";
import { useAction } from "../../shell/action.ts";
import { Icon } from "../../shell/icons.tsx";
import { useTranslation } from "../../shell/language.tsx";
import { Button } from "../../shell/ui.tsx";

type Action = ReturnType<typeof useAction>;

type ActionsProps = {
  item: SessionItem;
  /** Null until it was read. */
  work: SessionWork | null;
  agentFor: (taskId: number) => Agent | undefined;
};

/** What can be done with a session, or the reply that the user is writing to it, and what comes after it. */
export function DetailActions({ item, work, agentFor }: ActionsProps) {
  const action = useAction();
  const { next, changesVia } = item;
  const untaken = work?.untaken ?? null;
  const { form, write } = useReply(refOf(item), { changesVia, untaken }, action.run, action.pending);
  return (
    <footer className="panel-foot max-h-3/5 overflow-y-auto not-has-[:not(:empty)]:hidden">
      {form ?? <Buttons item={item} work={work} action={action} write={write} />}
      <RequestStatus
        match={({ targetSessionId }) => targetSessionId === item.id}
        link={false}
        className="mt-2"
      />
      {next && <Next next={next} agent={agentFor(next.id)} action={action} />}
    </footer>
  );
}

/** A deleted task has no number. */
const refOf = ({ id, agent, surface, task }: SessionItem): SessionRef => ({
  ...{ id, agent, surface },
  taskId: task?.id ?? 0,
});

/** What moves a conversation from a terminal into the agent's app; null where it stays there. */
const INTO_APP: Record<Agent, string | null> = {
  claude: "Moves this Claude Code conversation into the Claude app",
  codex: null,
};

type ButtonsProps = Pick<ActionsProps, "item" | "work"> & {
  action: Action;
  /** Begins a reply: answers to these questions, else changes. */
  write: (questions: string[]) => void;
};

function Buttons({ item, work, action: { run, pending }, write }: ButtonsProps) {
  const t = useTranslation();
  const { desktop, hereId } = useExecution();
  // The account knows its name, also once it is signed out.
  const elsewhere = item.device !== null && item.deviceId !== hereId;
  const { id, agent, surface, status, url, canRequestChanges, changesVia } = item;
  const computer = item.device ?? t("its computer");
  const live = isLiveSession(item);
  const failed = status === "failed";
  const inTerminal = surface === "terminal";
  const app = t(APP_LABEL[agent]);
  const [intoApp, pull] = [INTO_APP[agent], CLOUD_PULL[agent]];

  const session = refOf(item);
  const resume = () => run(() => resumeSessionOrAsk(session));
  const button = { session, run, disabled: pending };

  return (
    <div className="buttons">
      {inTerminal && !live && !failed && (
        <Button disabled={pending} onClick={resume}>
          <Icon name="terminal" size={14} />
          {elsewhere ? t("Resume on {0}", [computer]) : t("Resume in terminal")}
        </Button>
      )}
      {inTerminal && live && desktop && !elsewhere && <ReopenButton {...button} />}
      {inTerminal && intoApp && item.cliSessionId && !failed && (
        <Button
          disabled={pending}
          title={t(intoApp)}
          onClick={() => run(() => resumeSessionOrAsk(session, "desktop"))}
        >
          <Icon name="appWindow" size={14} />
          {elsewhere ? t("Continue in {0} on {1}", [app, computer]) : t("Continue in {0}", [app])}
        </Button>
      )}
      {surface === "desktop" && !failed && !elsewhere && <OpenAppButton {...button} />}
      {surface === "cloud" && url && (
        <a className="btn" href={url} target="_blank" rel="noreferrer">
          <Icon name="cloud" size={14} />
          {url.includes("/tasks/") ? t("Open the task") : t("Open {0}", [t(CLOUD_LABEL[agent])])}
        </a>
      )}
      {surface === "cloud" && pull && !failed && (
        <Button
          disabled={pending}
          title={t("Pulls the cloud session and its branch into a terminal ({0})", [`${agent} ${pull}`])}
          onClick={resume}
        >
          <Icon name="terminal" size={14} />
          {t("Pull into terminal")}
        </Button>
      )}
      {live && !inTerminal && (
        <Button
          disabled={pending}
          title={t("The session can't always tell Tavrenly itself. The task waits for your check.")}
          onClick={() => run(() => actions.finishSessionAction(id))}
        >
          <Icon name="check" size={14} />
          {t("Mark finished")}
        </Button>
      )}
      {(canRequestChanges || changesVia) && (
        // A reply may begin with what the other computer hasn't taken.
        <ReplyButtons
          questions={work?.reports[0]?.questions ?? []}
          write={write}
          disabled={pending || !work}
        />
      )}
      {live && <CloseButton {...button} />}
      {status === "finished" && (
        <Button
          variant="primary"
          className="ml-auto"
          disabled={pending}
          onClick={() => run(() => actions.markSessionDoneAction(id))}
        >
          {t("Mark done")}
        </Button>
      )}
    </div>
  );
}

type NextProps = { next: NonNullable<SessionItem["next"]>; agent: Agent | undefined; action: Action };

/** The task that waits for the session's own. */
function Next({ next, agent, action: { run, pending } }: NextProps) {
  const t = useTranslation();
  return (
    <>
      <div className="mt-3 flex items-center gap-2 text-control">
        <span className="flex-none text-mut">{t("Waits for it:")}</span>
        <Link
          href={next.href}
          prefetch={false}
          className="flex min-w-0 flex-1 items-center gap-2"
          title={next.title}
        >
          <span className="key">{next.key}</span>
          <span className="truncate hover:underline">{next.title}</span>
        </Link>
        {next.canStart && (
          <Button size="sm" disabled={pending} onClick={() => run(() => startSessionOrAsk(next.id, agent))}>
            {t("Start session")}
          </Button>
        )}
      </div>
      <RequestStatus match={({ kind, taskId }) => kind === "start" && taskId === next.id} className="mt-2" />
    </>
  );
}
