import { AGENT_LABEL } from "../../server/domain/agents.ts";
import { isLiveSession } from "../../server/domain/sessions.ts";
import type { Agent, Project, Session } from "../../server/domain/types.ts";
import { actions } from "../actions.ts";
import { DoerIcon } from "../sessions/doer.tsx";
import { useReply } from "../sessions/reply.tsx";
import { CloseButton, OpenAppButton, ReopenButton, ReplyButtons } from "../sessions/session-buttons.tsx";
import { resumeSessionOrAsk } from "../sessions/start.ts";
import { Icon } from "../shell/icons.tsx";
import { useTranslation } from "../shell/language.tsx";
import { Button } from "../shell/ui.tsx";
import type { PartProps } from "./part-props.ts";
import { reportOf } from "./session-words.ts";
import { StartSessionButton } from "./start-session.tsx";
import { useSessionAction } from "./task-work.ts";

type ActionsProps = Pick<PartProps, "task" | "work" | "sessionAction"> & {
  project: Project | undefined;
  session: Session;
  /** Whoever would do the next session. */
  agent: Agent | null;
  /** The name of the one that the session belongs to. */
  computer: string;
};

/** What can be done with the task's latest session as it stands, or the reply that is being written. */
export function SessionActions(props: ActionsProps) {
  const { session, work, sessionAction } = props;
  const { form, write } = useReply(session, work, sessionAction.run, sessionAction.busy);
  return form ?? <Buttons {...props} write={write} />;
}

type ButtonsProps = ActionsProps & {
  /** Begins a reply: answers to these questions, else changes. */
  write: (questions: string[]) => void;
};

function Buttons({ task, project, work, sessionAction, session, agent, computer, write }: ButtonsProps) {
  const t = useTranslation();
  const { busy, run } = sessionAction;
  // They can be pressed while an agent is being started, but each counts once.
  const { run: mark } = useSessionAction(work);
  const { elsewhere, changesOk, changesVia, reports } = work;
  const { id, surface, status } = session;
  const live = isLiveSession(session);
  const failed = status === "failed";
  const inTerminal = surface === "terminal";
  const name = AGENT_LABEL[session.agent];

  return (
    <div className="buttons mt-3">
      {!live && !failed && inTerminal && (!elsewhere || session.deviceId) && (
        <Button
          disabled={busy}
          title={t("Continue the same {0} conversation in a terminal{1}", [
            name,
            elsewhere ? t(" on {0}", [computer]) : "",
          ])}
          onClick={() => run(() => resumeSessionOrAsk(session))}
        >
          <DoerIcon doer={session.agent} />
          {t("Resume {0}", [name])}
        </Button>
      )}
      {live && inTerminal && !elsewhere && <ReopenButton session={session} run={run} disabled={busy} />}
      {surface === "desktop" && !failed && !elsewhere && (
        <OpenAppButton session={session} run={run} disabled={busy} />
      )}
      {surface === "cloud" && session.url && (
        <a className="btn" href={session.url} target="_blank" rel="noreferrer">
          <Icon name="cloud" size={14} />
          {t("Open in the cloud")}
        </a>
      )}
      {(changesOk || changesVia) && (
        <ReplyButtons questions={reportOf(session, reports)?.questions ?? []} write={write} />
      )}
      {live && !inTerminal && (
        <Button onClick={() => mark(() => actions.finishSessionAction(id))}>
          <Icon name="check" size={14} />
          {t("Mark finished")}
        </Button>
      )}
      {agent && !live && task.status !== "done" && (
        <StartSessionButton {...{ task, project, agent }} again action={sessionAction} />
      )}
      {status === "finished" && (
        <Button variant="primary" onClick={() => mark(() => actions.markSessionDoneAction(id))}>
          {t("Mark done")}
        </Button>
      )}
      {live && <CloseButton session={session} run={mark} />}
    </div>
  );
}
