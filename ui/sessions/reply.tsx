import { useEffect, useEffectEvent, useState } from "react";
import { isAnswers } from "../../server/domain/sessions.ts";
import type { ActionResult } from "../../server/domain/types.ts";
import { actions } from "../actions.ts";
import { keepText, keptText, takeTexts } from "../shell/kept-text.ts";
import { takeFromLastPage, useNextPage } from "../shell/next-page.ts";
import { AnswerForm, RequestChangesForm, replyElsewhere, wordsTo } from "./answer-forms.tsx";
import { askForChangesOn, type SessionRef } from "./start.ts";

/** It keeps the questions that it answers, none for changes: the agent may report again. */
type Reply = {
  session: SessionRef;
  questions: string[];
  /** What it begins with. */
  before?: string;
  sent?: true;
};

type Ways = {
  /** The other computer that has to send it, if any: that one is asked in the run sheet. */
  changesVia: string | null;
  /** What the user wrote before, and the other computer hasn't taken: the next reply begins with it. */
  untaken: string | null;
};

/** What the user is writing to a session that handed its task back. `write` begins it. */
export function useReply(
  session: SessionRef,
  { changesVia: via, untaken }: Ways,
  run: (operation: () => Promise<ActionResult>) => void,
  busy: boolean,
) {
  const [reply, setReply] = useState<Reply | null>(null);
  const key = `tavrenly:reply to ${session.id}`;
  useNextPage(key, () => !reply?.sent && reply);
  const takeBack = useEffectEvent(() => setReply(takeFromLastPage(key)));
  useEffect(() => takeBack(), []);

  function write(questions: string[]) {
    // What was typed into the sheet and never sent waits there.
    const typed = keptText(replyElsewhere(session.id, questions.length > 0 ? "answers" : "changes"));
    // Answers come with their questions, in one text.
    const isWhole = questions.length === 0 || isAnswers(untaken ?? "");
    if (via && (typed || isWhole)) askForChangesOn(session, via, typed ?? untaken ?? undefined);
    else setReply({ session, questions: isWhole ? [] : questions, before: untaken ?? undefined });
  }

  // Once it is sent, it stays until the agent is seen at work. Kept any longer it would come back with the next work.
  const isOver = reply?.sent && !busy;
  if (isOver) setReply(null);
  if (!reply || isOver) return { form: null, write };

  const { id, agent } = reply.session;
  const name = `${wordsTo(id)}reply`;
  const end = (last: Reply | null) => {
    takeTexts(name);
    setReply(last);
  };
  const send = (text: string) =>
    run(async () => {
      const answer = await actions.requestChangesAction(id, text);
      if (answer.ok) end({ ...reply, sent: true });
      return answer;
    });
  const handOn = (text: string, deviceId: string) => {
    keepText(replyElsewhere(id, "answers"), text);
    askForChangesOn(reply.session, deviceId, text);
    end(null);
  };
  const form = {
    name,
    agent,
    before: reply.before,
    pending: busy,
    onCancel: () => end(null),
    onSend: (text: string) => (via ? handOn(text, via) : send(text)),
  };
  return {
    write,
    form:
      reply.questions.length > 0 ? (
        <AnswerForm {...form} questions={reply.questions} />
      ) : (
        <RequestChangesForm {...form} />
      ),
  };
}
