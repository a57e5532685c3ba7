import { type RefObject, useId, useState } from "react";
import type { Device } from "../../server/domain/types.ts";
import { CodeField } from "../shell/code-field.tsx";
import { Icon } from "../shell/icons.tsx";
import { useTranslation } from "../shell/language.tsx";
import { useLaunchState } from "../shell/live-state.ts";

/** One that runs out while the request is on its way isn't fresh. */
const MARGIN = 5_000;

/** The two-factor code that goes to another computer with a request. It is asked for unless the last one will do. */
export function useCode(isWanted: boolean, now: number) {
  const { codeFreshUntil } = useLaunchState();
  const [typed, type] = useState("");
  const [isForced, setForced] = useState(false);
  const isFresh = codeFreshUntil !== null && codeFreshUntil - now > MARGIN;
  const isAsked = isForced || (isWanted && !isFresh);
  return {
    typed,
    type,
    isWanted,
    isAsked,
    /** The server wants one, whatever the page thought. */
    isForced,
    force() {
      setForced(true);
      type("");
    },
    sent: isAsked ? typed : "",
    isComplete: !isAsked || typed.length === 6,
  };
}

type LineProps = {
  code: ReturnType<typeof useCode>;
  field: RefObject<HTMLInputElement | null>;
  computer: Device | null;
};

export function CodeLine({ code, field, computer }: LineProps) {
  const t = useTranslation();
  const id = useId();
  if (!code.isAsked) {
    return (
      <p className="flex gap-2 text-control text-mut">
        <Icon name="check" size={14} className="mt-0.75" />
        {code.isWanted
          ? t("No code needed: you entered one in the last few minutes.")
          : t("No code needed: {0} takes requests without one.", [computer?.name ?? ""])}
      </p>
    );
  }
  return (
    <div>
      <div className="flex items-center gap-3">
        <label htmlFor={`${id}-code`} className="text-control text-fg2">
          {t("Two-factor code")}
        </label>
        <CodeField
          ref={field}
          id={`${id}-code`}
          className="w-28"
          aria-describedby={`${id}-why`}
          value={code.typed}
          onChange={code.type}
        />
      </div>
      <p id={`${id}-why`} className="mt-1.5 text-caption text-mut">
        {t("Asking a computer to run an agent takes a current code from your authenticator app.")}
      </p>
    </div>
  );
}
