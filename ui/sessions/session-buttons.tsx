import { REOPEN_CONFIRM } from "../../server/domain/sessions.ts";
import type { ActionResult, Agent } from "../../server/domain/types.ts";
import { actions } from "../actions.ts";
import { userAgrees } from "../shell/agreement.ts";
import { Icon } from "../shell/icons.tsx";
import { useTranslation } from "../shell/language.tsx";
import { Button } from "../shell/ui.tsx";
import { resumeSessionOrAsk, type SessionRef } from "./start.ts";

/* What can be done with a session wherever it is shown. Who shows them knows when. */

type ButtonProps = {
  session: SessionRef;
  run: (operation: () => Promise<ActionResult>) => void;
  disabled?: boolean;
};

export function ReopenButton({ session, run, disabled }: ButtonProps) {
  const t = useTranslation();
  return (
    <Button
      disabled={disabled}
      title={t("When its terminal is gone: the conversation goes on in a new one")}
      onClick={async () =>
        (await userAgrees(t(REOPEN_CONFIRM))) && run(() => actions.reopenSessionAction(session.id))
      }
    >
      <Icon name="terminal" size={14} />
      {t("Reopen in terminal")}
    </Button>
  );
}

const OPEN_APP: Record<Agent, string> = { claude: "Open the Claude app", codex: "Open the Codex app" };

export function OpenAppButton({ session, run, disabled }: ButtonProps) {
  const t = useTranslation();
  return (
    <Button disabled={disabled} onClick={() => run(() => resumeSessionOrAsk(session))}>
      <Icon name="appWindow" size={14} />
      {t(OPEN_APP[session.agent])}
    </Button>
  );
}

export function CloseButton({ session, run, disabled }: ButtonProps) {
  const t = useTranslation();
  async function close() {
    const question =
      session.surface === "terminal"
        ? t("Close this session in Tavrenly? The terminal stays open.")
        : t("Close this session in Tavrenly? It keeps running where it is.");
    if (await userAgrees(question)) run(() => actions.closeSessionAction(session.id));
  }
  return (
    <Button disabled={disabled} onClick={close}>
      {t("Close session")}
    </Button>
  );
}

type ReplyProps = {
  /** Of the newest report. */
  questions: string[];
  /** Begins a reply: answers to these questions, else changes. */
  write: (questions: string[]) => void;
  disabled?: boolean;
};

export function ReplyButtons({ questions, write, disabled }: ReplyProps) {
  const t = useTranslation();
  return (
    <>
      {questions.length > 0 && (
        <Button disabled={disabled} onClick={() => write(questions)}>
          <Icon name="help" size={14} />
          {questions.length === 1 ? t("Answer its question") : t("Answer its questions")}
        </Button>
      )}
      <Button disabled={disabled} onClick={() => write([])}>
        <Icon name="pen" size={14} />
        {t("Request changes")}
      </Button>
    </>
  );
}
