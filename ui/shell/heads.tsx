import type { ReactNode } from "react";
import { Icon, type IconName } from "./icons.tsx";
import { cx, IconButton } from "./ui.tsx";

type HeaderProps = {
  icon: IconName;
  /** Stands in place of the icon. */
  mark?: ReactNode;
  title: string;
  subtitle?: ReactNode;
  /** In a view as narrow as a phone the subtitle stands in place of the title. */
  phoneSubtitleOnly?: boolean;
  /** For one that changes: room for the longest, so that the buttons behind it stay under the pointer. */
  subtitleRoom?: string;
  children?: ReactNode;
};

export function ViewHeader({
  icon,
  mark,
  title,
  subtitle,
  phoneSubtitleOnly = false,
  subtitleRoom,
  children,
}: HeaderProps) {
  const leads = phoneSubtitleOnly && Boolean(subtitle);
  return (
    <header className="view-head @max-[340px]/view:px-2">
      {mark ?? <Icon name={icon} className="max-sm:hidden" />}
      <h1 className={cx(leads && "max-sm:sr-only @max-md/view:sr-only")}>{title}</h1>
      {subtitle && (
        <span
          className={cx(
            "subtitle",
            subtitleRoom,
            leads && "max-sm:font-medium max-sm:text-fg max-sm:text-view",
          )}
        >
          {subtitle}
        </span>
      )}
      {children}
    </header>
  );
}

type GroupHeadProps = {
  title: ReactNode;
  count: ReactNode;
  danger?: boolean;
  folded?: boolean;
  /** Without it the group can't be folded. */
  onFold?: () => void;
  /** The button that adds to the group, if it has one. */
  add?: { label: string; onAdd: () => void };
  children?: ReactNode;
};

/** Stands above a group of rows. */
export function GroupHead({ title, count, danger, folded, onFold, add, children }: GroupHeadProps) {
  const name = (
    <>
      <span className="truncate">{title}</span>
      <span className="num">{count}</span>
    </>
  );
  return (
    <header className={cx("group-head", danger && "danger")}>
      {onFold ? (
        <button type="button" aria-expanded={!folded} onClick={onFold}>
          <Icon name={folded ? "chevronRight" : "chevronDown"} size={12} strokeWidth={2} />
          {name}
        </button>
      ) : (
        <span>{name}</span>
      )}
      {children}
      {add && (
        <IconButton label={add.label} onClick={add.onAdd}>
          <Icon name="plus" size={14} />
        </IconButton>
      )}
    </header>
  );
}
