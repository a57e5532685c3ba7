import type { KeyboardEvent, ReactNode, RefObject } from "react";
import type { Area } from "../../server/domain/types.ts";
import { Dialog } from "../shell/dialog.tsx";
import { AreaMark, Icon, type IconName } from "../shell/icons.tsx";
import { useTranslation } from "../shell/language.tsx";
import { Button, cx, IconButton, Menu } from "../shell/ui.tsx";
import { areaItems } from "./task-choices.tsx";

const FINISH_KEY = /* not translated */ "Ctrl ↵";

type AreaMenuProps = {
  areas: readonly Area[];
  areaId: string | null;
  onArea: (areaId: string | null) => void;
  /** What stands there without an area, and what its choice is called. */
  noArea: { icon: IconName; label: string; choice: string };
  chevron?: boolean;
};

type EntryDialogProps = AreaMenuProps & {
  label: string;
  /** What is being written, beside its area. */
  caption: string;
  width: number;
  /** At the right of the head. */
  tools?: ReactNode;
  /** What may need more room than the window has. */
  children: ReactNode;
  /** At the left of the foot. */
  aside: ReactNode;
  finish: { label: string; disabled: boolean };
  /** Also by key: Enter in the title, with Ctrl everywhere in the dialog. */
  onFinish: () => void;
  onClose: () => void;
  staysOpen: boolean;
};

/** Where a task or an activity is written. Its title is the one input in it. */
export function EntryDialog(props: EntryDialogProps) {
  const { label, width, finish, onFinish, onClose, staysOpen } = props;
  const t = useTranslation();

  function onKeyDown(event: KeyboardEvent<HTMLElement>) {
    const { key, target } = event;
    const withCtrl = event.ctrlKey || event.metaKey;
    if (key === "Enter" && (withCtrl || target instanceof HTMLInputElement)) {
      if (event.nativeEvent.isComposing) return;
      event.preventDefault();
      onFinish();
    } else if (key.length === 1 && !withCtrl && !event.altKey && !isTyped(key, target as Element)) {
      // Whoever types beside a field means the title: the letter lands in what has the focus by then.
      event.currentTarget.querySelector("input")?.focus();
    }
  }

  return (
    <Dialog {...{ label, width, onClose, staysOpen, onKeyDown }}>
      <div className="dialog-head">
        <AreaMenu {...props} />
        {/* On a phone the tools need its room, and say the same. */}
        <span className={cx("flex min-w-0 flex-1 gap-1.5", props.tools !== undefined && "max-sm:invisible")}>
          <span className="-ml-1.5 text-dim">›</span>
          <span className="truncate text-mut">{props.caption}</span>
        </span>
        {props.tools}
        <IconButton label={t("Close")} onClick={onClose}>
          <Icon name="x" />
        </IconButton>
      </div>
      <div className="min-h-0 overflow-y-auto">{props.children}</div>
      <div className="dialog-foot flex-wrap">
        {props.aside}
        <span className="ml-auto flex gap-2">
          <Button variant="ghost" onClick={onClose}>
            {t("Cancel")}
          </Button>
          <Button
            variant="primary"
            disabled={finish.disabled}
            // The press ends a date being typed, whose longer chip may push this button away from the pointer.
            onPointerDown={(event) => event.currentTarget.setPointerCapture(event.pointerId)}
            onClick={onFinish}
          >
            {finish.label}
            <span className="hint max-md:hidden">{FINISH_KEY}</span>
          </Button>
        </span>
      </div>
    </Dialog>
  );
}

/** After a choice the user goes on with the title: more words, or Enter. */
export function goOnWith(title: RefObject<HTMLInputElement | null>): void {
  // Once the menu is gone: a field in it that is left sends its text.
  queueMicrotask(() => title.current?.focus());
}

/** Whether what has the focus takes the letter itself, as a button does with a blank. With a menu open it means that. */
const isTyped = (key: string, target: Element) =>
  target.closest(
    `input, textarea, [contenteditable=true], [aria-expanded=true]${key === " " ? ", button" : ""}`,
  ) !== null;

function AreaMenu({ areas, areaId, onArea, noArea, chevron }: AreaMenuProps) {
  const area = areas.find(({ id }) => id === areaId);
  return (
    <Menu
      className="min-w-0"
      trigger={
        <Button variant="ghost" className="min-w-0 shrink">
          {area ? <AreaMark area={area} /> : <Icon name={noArea.icon} size={14} />}
          <span className="truncate">{area?.name ?? noArea.label}</span>
          {chevron && <Icon name="chevronDown" size={12} />}
        </Button>
      }
      items={areaItems(areas, { icon: noArea.icon, label: noArea.choice })}
      onSelect={(id) => onArea(id || null)}
    />
  );
}
