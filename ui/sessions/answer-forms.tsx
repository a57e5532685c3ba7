import type { KeyboardEvent, ReactNode } from "react";
import { AGENT_LABEL } from "../../server/domain/agents.ts";
import { answersText } from "../../server/domain/sessions.ts";
import type { Agent } from "../../server/domain/types.ts";
import { useUnsentTexts } from "../shell/kept-fields.ts";
import { useTranslation } from "../shell/language.tsx";
import { InlineMarkdown } from "../shell/markdown.tsx";
import { isEnter } from "../shell/text-fields.tsx";
import { Button, cx } from "../shell/ui.tsx";

/** How the names of all fields begin in which the user writes to a session's agent. */
export const wordsTo = (sessionId: string) => `words to ${sessionId}, `;

/** Of what another computer is asked to send. */
export const replyElsewhere = (sessionId: string, what: "answers" | "changes") =>
  `${wordsTo(sessionId)}${what} for elsewhere`;

type BoxProps = {
  label: string;
  placeholder: string;
  text: string;
  write: (text: string) => void;
  /** What Ctrl+Enter does. */
  send: () => void;
  cancel?: () => void;
  autoFocus?: boolean;
  maxLength?: number;
  className?: string;
};

/** Whoever comes back to a half written text goes on with it. */
export function goOnIn(field: HTMLTextAreaElement | null) {
  field?.focus();
  field?.setSelectionRange(field.value.length, field.value.length);
}

/** For words to an agent: as high as they need, as long as the buttons under it stay in sight. */
export function AnswerBox({ label, text, write, send, cancel, className, autoFocus, ...rest }: BoxProps) {
  function onKeyDown(event: KeyboardEvent) {
    const sends = isEnter(event) && (event.ctrlKey || event.metaKey);
    const cancels = event.key === "Escape" && !event.nativeEvent.isComposing && cancel;
    if (!sends && !cancels) return;
    event.preventDefault();
    if (sends) send();
    else cancel?.();
  }
  return (
    <textarea
      ref={autoFocus ? goOnIn : undefined}
      aria-label={label}
      className={cx("field field-sizing-content block max-h-[30dvh] resize-none", className)}
      value={text}
      onChange={(event) => write(event.target.value)}
      onKeyDown={onKeyDown}
      {...rest}
    />
  );
}

type FormProps = {
  /** Names what is typed. It is kept until whoever shows the form takes it. */
  name: string;
  agent: Agent;
  /** What the user wrote before, to go on with. */
  before?: string;
  /** While the text is on its way. */
  pending: boolean;
  onSend: (text: string) => void;
  onCancel: () => void;
};

/** Answers the questions of a report. */
export function AnswerForm({
  name,
  agent,
  before = "",
  questions,
  pending,
  onSend,
  onCancel,
}: FormProps & { questions: string[] }) {
  const t = useTranslation();
  const [texts, write] = useUnsentTexts(
    [...questions, "more"].map((field) => `${name}: ${field}`),
    [...questions.map(() => ""), before],
  );
  const answers = texts.slice(0, -1);
  const extra = texts.at(-1)!;
  const ready = !pending && answers.some((answer) => answer.trim());
  const send = () => {
    if (ready) onSend(answersText(questions, answers, extra));
  };
  const keys = { send, cancel: onCancel };
  return (
    <Form
      {...{ agent, ready, send, onCancel }}
      note={t("{0} starts again in a new terminal, with its last report and your answers.", [
        AGENT_LABEL[agent],
      ])}
    >
      {questions.map((question, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: two may be alike, and none moves
        <div key={index}>
          <p className="mb-1 text-control text-fg2 wrap-break-word">
            <InlineMarkdown text={question} />
          </p>
          <AnswerBox
            label={t("Answer to question {0}", [index + 1])}
            placeholder={t("Your answer")}
            text={answers[index]!}
            write={(text) => write(index, text)}
            autoFocus={index === 0}
            {...keys}
          />
        </div>
      ))}
      <AnswerBox
        label={t("Anything else")}
        placeholder={t("Anything else it should know (optional)")}
        text={extra}
        write={(text) => write(questions.length, text)}
        {...keys}
      />
    </Form>
  );
}

/** Says what should change in the work that an agent handed back. */
export function RequestChangesForm({ name, agent, before = "", pending, onSend, onCancel }: FormProps) {
  const t = useTranslation();
  const [[text = ""], write] = useUnsentTexts([`${name}: changes`], [before]);
  const ready = !pending && text.trim() !== "";
  const send = () => {
    if (ready) onSend(text.trim());
  };
  return (
    <Form
      {...{ agent, ready, send, onCancel }}
      note={t("{0} starts again in a new terminal, with its last report and your changes.", [
        AGENT_LABEL[agent],
      ])}
    >
      <AnswerBox
        label={t("What should change")}
        placeholder={t("What should change? Be as specific as you'd be with a colleague.")}
        text={text}
        write={(text) => write(0, text)}
        send={send}
        cancel={onCancel}
        autoFocus
      />
    </Form>
  );
}

type PartsProps = Pick<FormProps, "agent" | "onCancel"> & {
  /** What sending leads to. */
  note: string;
  ready: boolean;
  send: () => void;
  children: ReactNode;
};

function Form({ agent, note, ready, send, onCancel, children }: PartsProps) {
  const t = useTranslation();
  return (
    <div className="grid grid-cols-1 gap-3">
      {children}
      <p className="hint whitespace-normal">{note}</p>
      <div className="flex flex-wrap justify-end gap-2">
        <Button variant="ghost" onClick={onCancel}>
          {t("Cancel")}
        </Button>
        <Button variant="primary" disabled={!ready} onClick={send}>
          {t("Send to {0}", [AGENT_LABEL[agent]])}
          <span aria-hidden="true" className="hint max-md:hidden">
            {/* not translated */ "Ctrl ↵"}
          </span>
        </Button>
      </div>
    </div>
  );
}
