import { useState } from "react";
import { AGENT_LABEL } from "../../server/domain/agents.ts";
import type { Agent, AppState } from "../../server/domain/types.ts";
import { actions } from "../actions.ts";
import { useAction } from "../shell/action.ts";
import { takeTexts, useUnsentTexts } from "../shell/kept-text.ts";
import { useTranslation } from "../shell/language.tsx";
import { pollLaunchState, useClock, useLaunchState } from "../shell/launch-state.ts";
import { Button, Dot } from "../shell/ui.tsx";
import { AnswerBox } from "./answer-forms.tsx";

/** What the session's agent waits for the user to answer, if it does. */
export function AskCard({ sessionId, agent }: { sessionId: string; agent: Agent }) {
  const ask = useLaunchState().asks.find((asked) => asked.sessionId === sessionId);
  return ask && <Ask key={ask.id} ask={ask} agent={agent} />;
}

function Ask({ ask, agent }: { ask: AppState["asks"][number]; agent: Agent }) {
  const t = useTranslation();
  const now = useClock(5000);
  const { run, pending } = useAction();
  const field = `answer to ${ask.id}`;
  const [[text = ""], write] = useUnsentTexts([field]);
  const [done, setDone] = useState(false);
  if (done || ask.expiresAt <= now) return null;
  const { id, kind, here, remoteOk } = ask;
  const isQuestion = kind === "question";
  const name = AGENT_LABEL[agent];

  /** One answer at a time: a second would only hear that the agent has the first. */
  function answer(given: string) {
    if (pending) return;
    run(async () => {
      const result = await actions.answerAskAction(id, given);
      if (result.ok) {
        setDone(true);
        takeTexts(field);
        pollLaunchState();
      }
      return result;
    });
  }

  function leaveToTerminal() {
    run(async () => {
      const result = await actions.withdrawAskAction(id);
      if (result.ok) setDone(true);
      return result;
    });
  }

  return (
    <section className="card asks" aria-label={isQuestion ? t("{0} asks you", [name]) : undefined}>
      <p className="card-head">
        <Dot color="var(--accent)" size={6} />
        <span className="min-w-0 wrap-break-word">
          {isQuestion ? t("{0} asks you", [name]) : t("{0} wants to use {1}", [name, ask.tool ?? ""])}
        </span>
        <span className="hint">{t("waits until {0}", [t.date(ask.expiresAt, "HH:mm")])}</span>
      </p>
      {isQuestion ? (
        <p className="my-2.5 whitespace-pre-wrap wrap-break-word">{ask.text}</p>
      ) : (
        <pre className="code wrap-anywhere">{ask.text}</pre>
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
          <div className="buttons mt-2.5">
            <Button variant="primary" disabled={pending || !text.trim()} onClick={() => answer(text)}>
              {t("Send answer")}
            </Button>
          </div>
        </>
      ) : (
        <div className="buttons">
          <Button variant="primary" disabled={pending} onClick={() => answer("allow")}>
            {t("Allow")}
          </Button>
          <Button disabled={pending} onClick={() => answer("deny")}>
            {t("Refuse")}
          </Button>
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
