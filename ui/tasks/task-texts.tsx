import { useLayoutEffect, useRef, useState } from "react";
import { VERDICT_LABEL } from "../../server/domain/sessions.ts";
import { cleanDoneWhen } from "../../server/domain/tasks.ts";
import { withListChanges } from "../../server/domain/text-changes.ts";
import type { ActionResult, Criterion } from "../../server/domain/types.ts";
import { actions } from "../actions.ts";
import { orElse, useOptimisticValue } from "../shell/action.ts";
import { VerdictIcon } from "../shell/icons.tsx";
import { useAddition, useDraft } from "../shell/kept-fields.ts";
import { useTranslation } from "../shell/language.tsx";
import { InlineMarkdown } from "../shell/markdown.tsx";
import { AddField, GrowingText, Remove } from "../shell/text-fields.tsx";
import { cx } from "../shell/ui.tsx";
import { MarkdownEditor } from "./markdown-editor.tsx";
import type { PartProps } from "./part-props.ts";
import { answerTo, followItems, isLong, textsOf, withItem } from "./task-fields.ts";

/* The texts of a task: they are edited in place and saved when the user leaves them. */

export function Title({ task, action: { run } }: PartProps) {
  const t = useTranslation();
  const { createdAt } = task;
  const draft = useDraft(`${textsOf(task)} title`, task.title, run, (title, from) =>
    title.trim() ? actions.updateTaskAction(task.id, { title }, { title: from, createdAt }) : undefined,
  );
  return <GrowingText {...draft} label={t("Title")} className="panel-title" />;
}

export function Description({ task, action: { run } }: PartProps) {
  const t = useTranslation();
  const [expanded, setExpanded] = useState(false);
  const { text, write, leave } = useDraft(
    `${textsOf(task)} description`,
    task.description,
    run,
    (description, from) => {
      const began = { description: from, createdAt: task.createdAt };
      return actions.updateTaskAction(task.id, { description }, began);
    },
    "text",
  );
  const long = isLong(text);
  const folded = long && !expanded;
  return (
    <>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the editor in it is the control */}
      <div
        className={cx(
          "mt-1.5",
          folded && "max-h-[230px] overflow-hidden [mask-image:linear-gradient(black_170px,transparent)]",
        )}
        onFocus={() => setExpanded(true)}
      >
        <MarkdownEditor
          label={t("Description")}
          placeholder={t("Add description…")}
          value={text}
          onChange={write}
          onBlur={leave}
        />
      </div>
      {long && (
        <button type="button" className="fold mt-0" onClick={() => setExpanded(!expanded)}>
          {expanded ? t("Show less") : t("Show more")}
        </button>
      )}
    </>
  );
}

/** What must be true when the task is done, and what the shown report says about it. */
export function DoneWhen({ task, report, action: { run } }: PartProps) {
  const t = useTranslation();
  const criteria = report?.criteria;
  // A quick second change builds on the list as it was last sent.
  const [items, show] = useOptimisticValue(task.doneWhen);
  const [known, setKnown] = useState(() => followItems([], items));
  const followed = followItems(known, items);
  if (followed !== known) setKnown(followed);

  // Several may change at once, such as when the panel closes: each builds on the one before.
  const latest = useRef(items);
  useLayoutEffect(() => {
    latest.current = items;
  }, [items]);
  const save = (change: (items: string[]) => string[], replaced: string[] = []) => {
    const from = latest.current;
    const doneWhen = cleanDoneWhen(change(from));
    latest.current = doneWhen;
    show(doneWhen);
    // One that is still on its way isn't in the list yet.
    const began = { doneWhen: [...from, ...replaced], createdAt: task.createdAt };
    // It may be sent once more, when the panel is gone.
    return orElse(actions.updateTaskAction(task.id, { doneWhen }, began), () => {
      latest.current = withListChanges(from, doneWhen, latest.current);
    });
  };
  const addition = useAddition(`${textsOf(task)} done when`, run, (typed) =>
    save((before) => [...before, typed.trim()]),
  );
  const met = items.filter((item) => answerTo(item, criteria)?.verdict === "met").length;
  return (
    <>
      <h3 className="section-head">
        {t("Done when")}
        {criteria && items.length > 0 && (
          <span className="aside">{t("{0} of {1} met", [met, items.length])}</span>
        )}
      </h3>
      <ul>
        {followed.map(({ id, text }) => (
          <DoneWhenItem
            key={id}
            field={`${textsOf(task)} done when ${text}`}
            item={text}
            answer={criteria && (answerTo(text, criteria) ?? "none")}
            run={run}
            save={(typed, from) => save((before) => withItem(before, from, typed), [from])}
          />
        ))}
      </ul>
      <AddField
        {...addition}
        className="add-line w-full"
        label={t("Add a Done when item")}
        placeholder={t("+ Add what must be true when it's done")}
      />
    </>
  );
}

type ItemProps = {
  /** Names its typed text. */
  field: string;
  item: string;
  /** What the report says about it: "none" when it is silent. */
  answer: Criterion | "none" | undefined;
  run: PartProps["action"]["run"];
  /** Nothing takes the item out. */
  save: (typed: string, from: string) => Promise<ActionResult>;
};

function DoneWhenItem({ field, item, answer, run, save }: ItemProps) {
  const t = useTranslation();
  const draft = useDraft(field, item, run, (typed, from) =>
    typed.trim() === from.trim() ? undefined : save(typed, from.trim()),
  );
  const said = answer === "none" ? undefined : answer;
  const verdict = answer ? (said?.verdict ?? "unanswered") : "none";
  const label = said?.verdict ? VERDICT_LABEL[said.verdict] : "Not answered";
  return (
    <li className="check-item group" title={answer && t(label)}>
      <VerdictIcon verdict={verdict} />
      <div className="min-w-0 flex-1">
        <GrowingText {...draft} label={t("Done when item")} />
        {said?.note && (
          <p className="note">
            <InlineMarkdown text={said.note} />
          </p>
        )}
      </div>
      <Remove label={t("Remove this item")} onClick={() => run(() => save("", item))} />
    </li>
  );
}
