import { type RefObject, useLayoutEffect, useRef } from "react";
import type { FolderMatch, FoundFolder } from "../../server/domain/found-work.ts";
import { repoLink } from "../../server/domain/repo-form.ts";
import type { Translator } from "../../server/domain/translate.ts";
import type { ActionResult } from "../../server/domain/types.ts";
import { useAction, useOptimisticValue } from "../shell/action.ts";
import { Icon } from "../shell/icons.tsx";
import { useEntry } from "../shell/kept-fields.ts";
import { useTranslation } from "../shell/language.tsx";
import { isEnter, Remove } from "../shell/text-fields.tsx";
import { Button, cx, Menu, PlainButton } from "../shell/ui.tsx";
import { folderDialog, shortFolder, useTavrenlyFolder } from "./folders.ts";

/** On one line. The end of a path says the most, so the start gives way. */
function Path({ folder }: { folder: string }) {
  return (
    <span className="block min-w-0 truncate text-left font-mono text-code [direction:rtl]">
      <bdi dir="ltr">{folder}</bdi>
    </span>
  );
}

function reasonOf({ how, repo }: FoundFolder, t: Translator): string {
  if (how === "marker") return t("Its tavrenly.md names it");
  if (how === "repo") return t("It holds {0}", [repoLink(repo)?.label ?? repo ?? ""]);
  return how === "projects" ? t("Its projects are this area's") : t("It has the same name");
}

const HINTS: Record<FolderMatch, string> = {
  marker: "tavrenly.md",
  repo: "repository",
  projects: "its projects",
  name: "name",
};

type FoundProps = {
  /** The best first. */
  found: readonly FoundFolder[];
  /** The name of what they were found for. */
  foundFor?: string;
  onUse: (folder: string) => void;
  disabled?: boolean;
};

/** Offers folders on this computer that seem to be the right one. */
function Found({ found, foundFor, onUse, disabled }: FoundProps) {
  const t = useTranslation();
  const [best, ...others] = found;
  if (!best) return null;
  const whose = foundFor ? t(" for {0}", [foundFor]) : "";
  const reason = reasonOf(best, t);
  return (
    <div className="flex min-w-0 items-center gap-2 text-caption text-mut">
      <span className="flex-none">{t("Found here:")}</span>
      <span
        className="min-w-0"
        title={t("Found on this computer{0}: {1}\n{2}", [whose, best.folder, reason])}
      >
        <Path folder={shortFolder(best.folder)} />
      </span>
      {others.length > 0 && (
        <Menu
          align="right"
          width={320}
          trigger={
            <Button size="sm" variant="ghost" aria-label={t("More folders: {0}", [others.length])}>
              +{others.length}
            </Button>
          }
          items={found.map(({ folder, how }) => ({
            value: folder,
            label: <Path folder={folder} />,
            hint: t(HINTS[how]),
          }))}
          onSelect={onUse}
        />
      )}
      <Button size="sm" title={reason} disabled={disabled} onClick={() => onUse(best.folder)}>
        {t("Use")}
      </Button>
    </div>
  );
}

type FolderFieldProps = {
  /** What was typed and refused is kept under this name: the record's and the field's. */
  name: string;
  /** The accessible name. */
  label: string;
  /** The record's own folder. */
  value: string | null;
  /** What holds without one of its own, and whose it is. */
  inherited?: { folder: string; from: string } | null;
  /** Stands after an own folder. */
  own?: string;
  /** Stands in the field while no folder holds. */
  empty: string;
  emptyTitle?: string;
  /** What removing the own folder is called. */
  clear: string;
  found?: readonly FoundFolder[];
  foundFor?: string;
  /** Takes a found folder. Without it none is offered. */
  onUse?: (folder: string) => void;
  /** Saves the own folder. The field shows the answer, and the new folder until the page has it. */
  onChange: (folder: string | null) => Promise<ActionResult>;
  /** A row is for the fields of a panel. */
  variant?: "box" | "row";
  disabled?: boolean;
};

/** The folder on this computer in which agents work on something. */
export function FolderField(props: FolderFieldProps) {
  const { name, label, inherited, empty, found = [], onUse, variant = "box", disabled } = props;
  const t = useTranslation();
  const isTavrenlys = useTavrenlyFolder();
  const { run } = useAction();
  const [value, show] = useOptimisticValue(props.value);
  const save = (folder: string | null) => {
    show(folder);
    return props.onChange(folder);
  };
  const typed = useEntry(name, run, (text) => save(text || null));
  const isOpen = typed.text !== undefined;

  // Button and field take each other's place under the keyboard.
  const control = useRef<HTMLElement>(null);
  const hasFocus = useRef(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: whichever stands there now
  useLayoutEffect(() => {
    if (hasFocus.current) control.current?.focus();
  }, [isOpen]);

  const shown = value ?? inherited?.folder ?? null;
  let tag = value === null ? inherited?.from : (props.own ?? t("own"));
  if (isTavrenlys(shown)) tag = t("Tavrenly's");

  function choose() {
    const pick = folderDialog();
    if (!pick) return typed.write(value ?? "");
    run(async () => {
      const chosen = await pick(shown ?? found[0]?.folder ?? null);
      if (chosen && chosen !== value) run(() => save(chosen));
    });
  }

  function leave() {
    const folder = typed.text?.trim() ?? "";
    if (folder === (value ?? "")) typed.close();
    else typed.enter(folder);
  }

  const focus = {
    onFocus: () => {
      hasFocus.current = true;
    },
    onBlur: () => {
      hasFocus.current = false;
      if (isOpen) leave();
    },
  };
  const height = variant === "box" ? "h-8" : "h-control";
  return (
    <div className="min-w-0">
      <div className="flex min-w-0 items-center gap-1">
        {isOpen ? (
          <input
            ref={control as RefObject<HTMLInputElement>}
            className={cx("field font-mono text-code", height)}
            aria-label={label}
            placeholder={shown ?? t("Absolute folder path")}
            autoComplete="off"
            spellCheck={false}
            value={typed.text}
            onChange={(event) => typed.write(event.target.value)}
            {...focus}
            onKeyDown={(event) => {
              if (isEnter(event)) leave();
              else if (event.key !== "Escape") return;
              else typed.close();
              // A panel around it closes on Escape, too.
              event.preventDefault();
              event.stopPropagation();
            }}
          />
        ) : (
          <>
            <PlainButton
              ref={control as RefObject<HTMLButtonElement>}
              className={cx(
                "min-w-0",
                variant === "box" ? "field flex items-center gap-2 hover:bg-hover" : "value",
                height,
                !shown && "unset text-mut",
              )}
              aria-label={label}
              aria-description={shown ?? empty}
              title={t("{0}\nClick to choose a folder", [shown ?? props.emptyTitle ?? empty])}
              disabled={disabled}
              {...focus}
              onClick={choose}
            >
              <Icon name="folder" size={14} className="flex-none text-mut" />
              {shown ? <Path folder={shown} /> : <span className="truncate">{empty}</span>}
              {shown && tag && <span className="flex-none text-mut2">{tag}</span>}
              {variant === "box" && <span className="ml-auto flex-none text-mut">{t("Choose…")}</span>}
            </PlainButton>
            {value && !disabled && (
              <Remove
                label={props.clear}
                className="flex-none opacity-100"
                onClick={() => run(() => save(null))}
              />
            )}
          </>
        )}
      </div>
      {!value && !isOpen && onUse && found.length > 0 && (
        <div className="py-1">
          <Found found={found} foundFor={props.foundFor} onUse={onUse} disabled={disabled} />
        </div>
      )}
    </div>
  );
}
