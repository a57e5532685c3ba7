import { AGENT_LABEL } from "../../server/domain/agents.ts";
import { isLiveSession, REOPEN_CONFIRM } from "../../server/domain/sessions.ts";
import type { Agent, Session } from "../../server/domain/types.ts";
import { actions } from "../actions.ts";
import { DoerIcon } from "../sessions/doer.tsx";
import { useReply } from "../sessions/reply.tsx";
import { resumeSessionOrAsk } from "../sessions/start.ts";
import { Icon } from "../shell/icons.tsx";
import { useTranslation } from "../shell/language.tsx";
import { Button } from "../shell/ui.tsx";
import type { PartProps } from "./part-props.ts";
import { reportOf } from "./session-words.ts";
import { StartSessionButton } from "./start-session.tsx";
import { useSessionAction } from "./task-work.ts";

type ActionsProps = Pick<PartProps, "task" | "work" | "sessionAction"> & {
  session: Session;
  /** Whoever would do the next session. */
  agent: Agent | null;
  /** The name of the one that the session belongs to. */
  computer: string;
};

/** What can be done with the task's latest session as it stands, or the reply that is being written. */
export function SessionActions(props: ActionsProps) {
  const { run, busy } = props.sessionAction;
  const { form, write } = useReply(props.session, run, busy);
  return form ?? <Buttons {...props} write={write} />;
}

type ButtonsProps = ActionsProps & {
  /** Begins a reply: answers to these questions, else changes. */
  write: (questions: string[]) => void;
};

function Buttons({ task, work, sessionAction, session, agent, computer, write }: ButtonsProps) {
  const t = useTranslation();
  const { busy, run } = sessionAction;
  // They can be pressed while an agent is being started, but each counts once.
  const { run: mark } = useSessionAction(work);
  const { elsewhere, changesOk, reports } = work;
  const { id, surface, status } = session;
  const live = isLiveSession(session);
  const failed = status === "failed";
  const inTerminal = surface === "terminal";
  const name = AGENT_LABEL[session.agent];
  const questions = (changesOk && reportOf(session, reports)?.questions) || [];

  const reopen = () => confirm(t(REOPEN_CONFIRM)) && run(() => actions.reopenSessionAction(id));
  const close = () => {
    const question = inTerminal
      ? t("Close this session in Tavrenly? The terminal stays open.")
      : t("Close this session in Tavrenly? It keeps running where it is.");
    if (confirm(question)) mark(() => actions.closeSessionAction(id));
  };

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
      {live && inTerminal && !elsewhere && (
        <Button
          disabled={busy}
          title={t("When its terminal is gone: the conversation goes on in a new one")}
          onClick={reopen}
        >
          <Icon name="terminal" size={14} />
          {t("Reopen in terminal")}
        </Button>
      )}
      {surface === "desktop" && !failed && !elsewhere && (
        <Button disabled={busy} onClick={() => run(() => resumeSessionOrAsk(session))}>
          <Icon name="appWindow" size={14} />
          {session.agent === "claude" ? t("Open the Claude app") : t("Open the Codex app")}
        </Button>
      )}
      {surface === "cloud" && session.url && (
        <a className="btn" href={session.url} target="_blank" rel="noreferrer">
          <Icon name="cloud" size={14} />
          {t("Open in the cloud")}
        </a>
      )}
      {questions.length > 0 && (
        <Button onClick={() => write(questions)}>
          <Icon name="help" size={14} />
          {questions.length === 1 ? t("Answer its question") : t("Answer its questions")}
        </Button>
      )}
      {changesOk && (
        <Button onClick={() => write([])}>
          <Icon name="pen" size={14} />
          {t("Request changes")}
        </Button>
      )}
      {live && !inTerminal && (
        <Button onClick={() => mark(() => actions.finishSessionAction(id))}>
          <Icon name="check" size={14} />
          {t("Mark finished")}
        </Button>
      )}
      {agent && !live && task.status !== "done" && (
        <StartSessionButton task={task} agent={agent} again action={sessionAction} />
      )}
      {status === "finished" && (
        <Button variant="primary" onClick={() => mark(() => actions.markSessionDoneAction(id))}>
          {t("Mark done")}
        </Button>
      )}
      {live && <Button onClick={close}>{t("Close session")}</Button>}
    </div>
  );
}
