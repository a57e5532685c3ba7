import { useEffect, useId, useState } from "react";
import { AGENT_LABEL } from "../../server/domain/agents.ts";
import { permissionThereText } from "../../server/domain/attention.ts";
import type { Agent, AppState, Session, SessionEvent } from "../../server/domain/types.ts";
import { actions } from "../actions.ts";
import { useAction } from "../shell/action.ts";
import { useClock } from "../shell/clock.tsx";
import { CodeField } from "../shell/code-field.tsx";
import { useUnsentTexts } from "../shell/kept-fields.ts";
import { useTranslation } from "../shell/language.tsx";
import { pollLaunchState, useLaunchState } from "../shell/live-state.ts";
import { Button, cx, Dot } from "../shell/ui.tsx";
import { AnswerBox, wordsTo } from "./answer-forms.tsx";
import { DecisionButton } from "./decision-button.tsx";
import { useCode } from "./run-code.tsx";
import { SourceText } from "./source-text.tsx";

type AskView = AppState["asks"][number];

type CardProps = {
  session: Pick<Session, "id" | "agent" | "surface">;
  /** The event for which it needs the user. */
  attention: Pick<SessionEvent, "kind" | "text"> | null;
};

/** What is asked stands in the card in full: the line on the session's state needn't say it again. */
export const useIsAsked = (id: string) => useLaunchState().asks.some(({ sessionId }) => sessionId === id);

/**
 * What the session's agent waits for the user to answer, if it does. An answer that is being written stays when the
 * agent stops waiting: the rest of the sentence would go to the page, where letters are commands.
 */
export function AskCard({ session, attention }: CardProps) {
  const open = useLaunchState().asks.filter(({ sessionId }) => sessionId === session.id);
  const [seen, setSeen] = useState<AskView[]>([]);
  // A newer request never takes the place of the permission that the user is about to give.
  const shown = open.find(({ id, kind }) => kind === "permission" && seen.some((ask) => ask.id === id));
  const asked = shown ?? open[0];
  // Until the page hears of the answer too, the session still counts as asking.
  const [answered, setAnswered] = useState("");
  if (asked && !seen.includes(asked)) setSeen(withAsked(seen, asked));
  const isAskedThere =
    session.surface === "terminal" &&
    (attention?.kind === "permission" || attention?.kind === "question") &&
    attention.text !== permissionThereText(AGENT_LABEL[session.agent]) &&
    !asked &&
    attention.text !== answered;
  return (
    <>
      {isAskedThere && <AskedThere />}
      {seen.map((ask) => (
        <Ask
          key={`${ask.kind} ${ask.text}`}
          ask={ask}
          agent={session.agent}
          isOpen={open.some(({ id }) => id === ask.id)}
          onAnswered={() => setAnswered(ask.text)}
        />
      ))}
    </>
  );
}

/** The page may have heard of a question that this window is yet to be told. */
function AskedThere() {
  const t = useTranslation();
  const [isSure, setSure] = useState(false);
  useEffect(() => {
    pollLaunchState();
    const timer = setTimeout(() => setSure(true), 1000);
    return () => clearTimeout(timer);
  }, []);
  return isSure && <p className="remark">{t("Answer it in the agent's terminal.")}</p>;
}

/** An agent that was interrupted puts its question again: it takes the place of the old one. */
function withAsked(seen: AskView[], asked: AskView): AskView[] {
  const isAsked = ({ kind, text }: AskView) => kind === asked.kind && text === asked.text;
  if (seen.some(isAsked)) return seen.map((ask) => (isAsked(ask) ? asked : ask));
  return [...seen.filter(({ kind }) => kind === "question"), asked];
}

type AskProps = { ask: AskView; agent: Agent; isOpen: boolean; onAnswered: () => void };

function Ask({ ask, agent, isOpen, onAnswered }: AskProps) {
  const t = useTranslation();
  const now = useClock(5000);
  const { run, pending } = useAction();
  const { id, sessionId, kind, here, remoteOk } = ask;
  const [[text = ""], write] = useUnsentTexts([`${wordsTo(sessionId)}answer: ${ask.text}`]);
  const [settled, setSettled] = useState("");
  // On this computer none is needed.
  const code = useCode(!here, now);
  const codeId = useId();
  // The agent may have the answer before this window hears that it does.
  const waits = pending || (isOpen && ask.expiresAt > now);
  if (settled === id || !(waits || text.trim())) return null;
  const isQuestion = kind === "question";
  const name = AGENT_LABEL[agent];
  const canSend = !pending && code.isComplete;

  /** One answer at a time: a second would only hear that the agent has the first. */
  function answer(given: string) {
    if (pending) return;
    run(async () => {
      const result = await actions.answerAskAction(id, given, code.sent);
      if (result.ok) {
        setSettled(id);
        onAnswered();
        write(0, "");
        pollLaunchState();
      } else if (result.needCode) code.force();
      return result;
    });
  }

  function leaveToTerminal() {
    run(async () => {
      const result = await actions.withdrawAskAction(id);
      if (result.ok) {
        setSettled(id);
        pollLaunchState();
      }
      return result;
    });
  }

  const codeField = code.isAsked && (
    <span className="flex items-center gap-3 text-control text-fg2">
      <label htmlFor={codeId}>{t("Two-factor code")}</label>
      <CodeField
        id={codeId}
        className="w-28"
        value={code.typed}
        onChange={code.type}
        // A permission is given or refused by a press alone.
        onKeyDown={({ key }) => key === "Enter" && isQuestion && canSend && text.trim() && answer(text)}
      />
    </span>
  );

  return (
    <section
      className={cx("card", waits && "asks")}
      aria-label={isQuestion ? t("{0} asks you", [name]) : undefined}
    >
      <p className="card-head">
        <Dot color={waits ? "var(--accent)" : "var(--faint)"} size={6} />
        <span className="min-w-0 wrap-break-word">
          {isQuestion ? t("{0} asks you", [name]) : t("{0} wants to use {1}", [name, ask.tool ?? ""])}
        </span>
        {waits && <span className="hint">{t("waits until {0}", [t.date(ask.expiresAt, "HH:mm")])}</span>}
      </p>
      {isQuestion ? (
        <p className="my-2.5 whitespace-pre-wrap wrap-break-word">{ask.text}</p>
      ) : (
        <pre className="code wrap-anywhere">
          <SourceText text={ask.text} />
        </pre>
      )}
      {!here && !remoteOk ? (
        <p className="text-control text-mut">
          {t(
            "Answer it on the computer the session runs on: that computer takes answers only there (Answer from elsewhere, in its Settings).",
          )}
        </p>
      ) : isQuestion ? (
        <>
          <AnswerBox
            label={t("Your answer")}
            placeholder={t("Your answer")}
            className="min-h-13.5"
            text={text}
            write={(text) => write(0, text)}
            send={() => text.trim() && answer(text)}
          />
          {waits ? (
            <div className="buttons mt-2.5">
              {codeField}
              <Button variant="primary" disabled={!canSend || !text.trim()} onClick={() => answer(text)}>
                {t("Send answer")}
              </Button>
            </div>
          ) : (
            <div className="mt-2.5 flex items-center justify-between gap-3">
              <p className="text-control text-mut" role="status">
                {t("The agent isn't waiting for this answer any more.")}
              </p>
              <Button variant="ghost" onClick={() => write(0, "")}>
                {t("Cancel")}
              </Button>
            </div>
          )}
        </>
      ) : (
        <div className="buttons">
          {codeField}
          <DecisionButton variant="primary" disabled={!canSend} onClick={() => answer("allow")}>
            {t("Allow")}
          </DecisionButton>
          <DecisionButton disabled={!canSend} onClick={() => answer("deny")}>
            {t("Refuse")}
          </DecisionButton>
          {here && (
            <Button
              variant="ghost"
              disabled={pending}
              title={t("Its terminal asks too: Tavrenly stops asking")}
              onClick={leaveToTerminal}
            >
              {t("Answer in the terminal")}
            </Button>
          )}
        </div>
      )}
    </section>
  );
}
