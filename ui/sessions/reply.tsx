import { useEffect, useEffectEvent, useState } from "react";
import type { ActionResult, Session } from "../../server/domain/types.ts";
import { actions } from "../actions.ts";
import { takeFromLastPage, takeTexts, useNextPage } from "../shell/kept-text.ts";
import { AnswerForm, RequestChangesForm, wordsTo } from "./answer-forms.tsx";

type Replied = Pick<Session, "id" | "agent">;

/** It keeps the questions that it answers, none for changes: the agent may report again. */
type Reply = { session: Replied; questions: string[]; sent?: true };

/** What the user is writing to a session that handed its task back. `write` begins it. */
export function useReply(
  session: Replied,
  run: (operation: () => Promise<ActionResult>) => void,
  busy: boolean,
) {
  const [reply, setReply] = useState<Reply | null>(null);
  const key = `tavrenly:reply to ${session.id}`;
  useNextPage(key, () => !reply?.sent && reply);
  const takeBack = useEffectEvent(() => setReply(takeFromLastPage(key)));
  useEffect(() => takeBack(), []);
  const write = (questions: string[]) => setReply({ session, questions });
  // Once it is sent, it stays until the agent is seen at work.
  if (!reply || (reply.sent && !busy)) return { form: null, write };

  const { id, agent } = reply.session;
  const name = `${wordsTo(id)}reply`;
  const end = (last: Reply | null) => {
    takeTexts(name);
    setReply(last);
  };
  const form = {
    name,
    agent,
    pending: busy,
    onCancel: () => end(null),
    onSend: (text: string) =>
      run(async () => {
        const answer = await actions.requestChangesAction(id, text);
        if (answer.ok) end({ ...reply, sent: true });
        return answer;
      }),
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
