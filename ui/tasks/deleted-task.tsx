import { type RefObject, useEffectEvent, useLayoutEffect, useState } from "react";
import { goOnIn } from "../sessions/answer-forms.tsx";
import { takeTexts } from "../shell/kept-text.ts";
import { useTranslation } from "../shell/language.tsx";

type LeftWords = {
  texts: string[];
  /** The rest of this one is still being typed: it joins it, or it would go to the page's shortcuts. */
  written: number | null;
};

/**
 * What was being written in a panel when its task was deleted, in the fields whose names begin like this. Null until
 * then: the panel has to stand as it was, so that the field that is written in is known.
 */
export function useLeftWords(
  panel: RefObject<HTMLElement | null>,
  isDeleted: boolean,
  fields: readonly string[],
) {
  const [left, setLeft] = useState<LeftWords | null>(null);
  const take = useEffectEvent(() => {
    const field = document.activeElement;
    const texts = fields.flatMap((name) => takeTexts(name));
    const typed = field instanceof HTMLTextAreaElement ? texts.indexOf(field.value) : 0;
    setLeft({ texts, written: panel.current!.contains(field) ? Math.max(0, typed) : null });
  });
  useLayoutEffect(() => {
    if (isDeleted) take();
  }, [isDeleted]);
  return left;
}

/** What stays of a task that was deleted while it was open: the words that were being written. */
export function DeletedTask({ title, texts, written }: { title: string } & LeftWords) {
  const t = useTranslation();
  return (
    <div className="panel-body">
      <h2 className="panel-title">{title}</h2>
      <p className="mt-2 text-mut">{t("This task was deleted.")}</p>
      {texts.length > 0 && (
        <>
          <h3 className="section-head">{t("What you were writing")}</h3>
          {texts.map((text, index) => (
            <textarea
              // biome-ignore lint/suspicious/noArrayIndexKey: two may be alike, and none moves
              key={index}
              ref={index === written ? goOnIn : undefined}
              className="field field-sizing-content mt-2 block w-full resize-none"
              aria-label={t("What you were writing")}
              defaultValue={text}
              onKeyDown={({ key, currentTarget }) => key === "Escape" && currentTarget.blur()}
            />
          ))}
        </>
      )}
    </div>
  );
}
