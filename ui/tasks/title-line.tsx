import { type ComponentProps, type RefObject, useLayoutEffect, useRef } from "react";
import type { QuickAddToken } from "../../server/domain/parse.ts";
import { piecesOf } from "./quick-add-values.ts";

type TitleLineProps = ComponentProps<"input"> & {
  value: string;
  tokens: readonly QuickAddToken[];
  field: RefObject<HTMLInputElement | null>;
};

/** The line that is read while it is typed: the field shows its caret, a copy under it the text with its marks. */
export function TitleLine({ value, tokens, field, ...rest }: TitleLineProps) {
  const copy = useRef<HTMLDivElement>(null);
  const follow = () => {
    copy.current!.style.translate = `${-field.current!.scrollLeft}px`;
  };
  useLayoutEffect(follow);
  return (
    <div className="quick-line">
      <div aria-hidden="true">
        <div ref={copy}>
          {piecesOf(value, tokens).map(({ at, text, kind }) =>
            kind ? (
              <mark key={at} className={kind === "duration" ? "plain" : undefined}>
                {text}
              </mark>
            ) : (
              <span key={at}>{text}</span>
            ),
          )}
        </div>
      </div>
      <input
        ref={field}
        value={value}
        autoComplete="off"
        onScroll={follow}
        onKeyUp={follow}
        onSelect={follow}
        {...rest}
      />
    </div>
  );
}
