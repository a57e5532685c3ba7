import type { Agent } from "../../server/domain/types.ts";
import { actions } from "../actions.ts";
import { useAction } from "../shell/action.ts";
import { useDraft } from "../shell/kept-fields.ts";
import { isEnter } from "../shell/text-fields.tsx";

type TextProps = {
  name: "name" | `${Agent}Command`;
  /** The accessible name. */
  label: string;
  stored: string;
  maxLength?: number;
};

/** A text among this computer's settings, saved when its field is left. An emptied one gives way to the stored. */
export function DeviceText({ name, label, stored, maxLength }: TextProps) {
  const { run } = useAction();
  const save = (typed: string) => {
    const isNew = typed.trim() && typed.trim() !== stored;
    return isNew ? actions.updateDeviceSettingsAction({ [name]: typed }) : undefined;
  };
  const { text, write, leave } = useDraft(`this computer's ${name}`, stored, run, save, "setting");
  return (
    <input
      className="field max-w-90"
      aria-label={label}
      autoComplete="off"
      spellCheck={false}
      maxLength={maxLength}
      value={text}
      onChange={(event) => write(event.target.value)}
      onBlur={leave}
      onKeyDown={(event) => isEnter(event) && event.currentTarget.blur()}
    />
  );
}
