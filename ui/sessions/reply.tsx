import { useEffect, useEffectEvent, useState } from "react";
import type { ActionResult } from "../../server/domain/types.ts";
import { actions } from "../actions.ts";
import { takeFromLastPage, takeTexts, useNextPage } from "../shell/kept-text.ts";
import { AnswerForm, RequestChangesForm, replyElsewhere, wordsTo } from "./answer-forms.tsx";
import { askForChangesOn, type SessionRef } from "./start.ts";

/** It keeps the questions that it answers, none for changes: the agent may report again. */
type Reply = { session: SessionRef; questions: string[]; sent?: true };

/**
 * What the user is writing to a session that handed its task back. `write` begins it. `via` is the other computer that
 * has to send it, if any: that one is asked in the run sheet.
 */
export function useReply(
  session: SessionRef,
  via: string | null,
  run: (operation: () => Promise<ActionResult>) => void,
  busy: boolean,
) {
  const [reply, setReply] = useState<Reply | null>(null);
  const key = `tavrenly:reply to ${session.id}`;
  useNextPage(key, () => !reply?.sent && reply);
  const takeBack = useEffectEvent(() => setReply(takeFromLastPage(key)));
  useEffect(() => takeBack(), []);

  function write(questions: string[]) {
    // Answers that were given and never sent wait in the sheet.
    const given = via && questions.length > 0 && takeTexts(replyElsewhere(session.id, "answers"))[0];
    if (via && (given || questions.length === 0)) askForChangesOn(session, via, given || undefined);
    else setReply({ session, questions });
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
    askForChangesOn(reply.session, deviceId, text);
    end(null);
  };
  const form = {
    name,
    agent,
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
