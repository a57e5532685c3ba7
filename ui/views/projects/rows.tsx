import Link from "next/link";
import { type MouseEvent, memo, type ReactNode } from "react";
import { DOER_LABEL } from "../../../server/domain/agents.ts";
import type { AreaCounts, ProjectCounts } from "../../../server/domain/counts.ts";
import { fmtShort } from "../../../server/domain/date-words.ts";
import type { Area, Project } from "../../../server/domain/types.ts";
import { actions } from "../../actions.ts";
import { useAction } from "../../shell/action.ts";
import { AreaMark, Icon, ProgressRing } from "../../shell/icons.tsx";
import { useTranslation } from "../../shell/language.tsx";
import type { PopoverAnchor } from "../../shell/layers.ts";
import { InlineName, MoreButton } from "../../shell/row-controls.tsx";
import { cx, IconButton } from "../../shell/ui.tsx";
import type { OpenMenu, Row } from "../../shell/use-area-rows.tsx";
import { DateField } from "../../tasks/date-picker.tsx";

/** Its columns: name, progress, open tasks, target, agent, folder, menu. */
export const TABLE = cx(
  "block text-left [&_th]:font-normal",
  "[--columns:minmax(160px,3fr)_104px_48px_84px_96px_minmax(0,2fr)_28px]",
  "@max-[768px]/view:[--columns:minmax(0,1fr)_104px_48px_84px_96px_28px]",
  "@max-2xl/view:[--columns:minmax(0,1fr)_104px_48px_84px_28px]",
  "max-sm:[--columns:minmax(0,1fr)_84px_28px]!",
);

export const COLUMNS = "grid grid-cols-(--columns) items-center gap-x-4 border-line border-b px-inset";

/* What a narrow view gives up. */
export const GOES_FIRST = "@max-[768px]/view:hidden";
export const GOES_NEXT = "@max-2xl/view:hidden";
export const GOES_LAST = "max-sm:hidden";

type RowProps = {
  /** Whether its menu is open. */
  isOpen: boolean;
  isRenamed: boolean;
  /** Opens the menu of a row, or closes the one that is open. */
  onMenu: (menu: OpenMenu | null) => void;
  /** With the new name, or without one when the row keeps the old. */
  onRenamed: (row: Row, name?: string) => void;
};

/** What all rows are given alike, for one of them. */
const eventsOf = (row: Row, { isOpen, isRenamed, onMenu, onRenamed }: RowProps) => ({
  isOpen,
  isRenamed,
  onMenu: (anchor: PopoverAnchor | null) => onMenu(anchor && { ...row, anchor }),
  onRenamed: (name?: string) => onRenamed(row, name),
});

type RowEvents = ReturnType<typeof eventsOf>;

const menuAtPointer =
  (onMenu: RowEvents["onMenu"]) =>
  (event: MouseEvent): void => {
    event.preventDefault();
    onMenu({ x: event.clientX, y: event.clientY });
  };

type NameProps = Pick<RowEvents, "isRenamed" | "onRenamed"> & {
  name: string;
  placeholder: string;
  href: string;
  className?: string;
};

function Name({ name, placeholder, href, className, isRenamed, onRenamed }: NameProps) {
  if (isRenamed) {
    return (
      <InlineName initial={name} placeholder={placeholder} onSave={onRenamed} onCancel={() => onRenamed()} />
    );
  }
  return (
    <Link
      prefetch={false}
      href={href}
      title={name}
      className={cx("truncate text-body hover:underline", className)}
    >
      {name}
    </Link>
  );
}

type MoreProps = Pick<RowEvents, "isOpen" | "onMenu"> & { name: string };

function More({ name, isOpen, onMenu }: MoreProps) {
  const t = useTranslation();
  return (
    <MoreButton
      label={t("{0} options", [name])}
      open={isOpen}
      onOpen={onMenu}
      onClose={() => onMenu(null)}
      className="justify-self-end"
    />
  );
}

type AreaProps = RowProps & {
  area: Area;
  counts: AreaCounts | undefined;
  folded: boolean;
  onFold: () => void;
  onAdd: () => void;
};

export function AreaRow({ area, counts, folded, onFold, onAdd, ...row }: AreaProps) {
  const t = useTranslation();
  const { id, key, name } = area;
  const events = eventsOf({ kind: "area", id }, row);
  return (
    <tr
      onContextMenu={menuAtPointer(events.onMenu)}
      className={cx(
        "group/row flex h-row items-center gap-2 border-line border-b pr-inset pl-2 text-caption text-mut",
        events.isOpen ? "bg-hover" : "bg-strip",
      )}
    >
      <th scope="rowgroup" className="contents">
        <IconButton
          className="size-5 text-mut2"
          label={t(folded ? "Expand {0}" : "Collapse {0}", [name])}
          aria-expanded={!folded}
          onClick={onFold}
        >
          <Icon name={folded ? "chevronRight" : "chevronDown"} size={12} strokeWidth={2} />
        </IconButton>
        <span className="grid w-4 flex-none place-items-center">
          <AreaMark area={area} dot={8} />
        </span>
        <Name
          name={name}
          href={`/area/${id}`}
          placeholder={t("Area name")}
          className="font-medium text-fg"
          {...events}
        />
      </th>
      <td className="key">{key}</td>
      <td className="whole flex-1 pl-2">
        <span>{t.count(counts?.projects ?? 0, "project")}</span>
        <span>{` · ${t("Open tasks: {0}", [counts?.open ?? 0])}`}</span>
      </td>
      <td className="contents">
        <IconButton
          label={t("New project in {0}", [name])}
          className="size-small pointer-fine:opacity-0 focus-visible:opacity-100 group-hover/row:opacity-100"
          onClick={onAdd}
        >
          <Icon name="plus" size={14} />
        </IconButton>
        <More name={name} {...events} />
      </td>
    </tr>
  );
}

type ProjectProps = RowProps & {
  project: Project;
  color: string;
  counts: ProjectCounts | undefined;
  today: string;
};

/** There may be hundreds: one is drawn again only when it changes itself. */
export const ProjectRow = memo(function ProjectRow({ project, color, counts, today, ...row }: ProjectProps) {
  const t = useTranslation();
  const { id, name, agent, folder } = project;
  const { open = 0, pct = 0 } = counts ?? {};
  const events = eventsOf({ kind: "project", id }, row);
  return (
    <tr
      onContextMenu={menuAtPointer(events.onMenu)}
      // What is out of sight is neither laid out nor painted.
      className={cx(
        COLUMNS,
        "h-row text-caption text-mut [content-visibility:auto]",
        events.isOpen ? "bg-hover" : "hover:bg-hover",
      )}
    >
      <th scope="row" className="flex min-w-0 items-center gap-2 pl-5">
        <ProgressRing size={16} pct={pct} color={color} />
        <Name
          name={name}
          href={`/project/${id}`}
          placeholder={t("Project name")}
          className="text-fg2"
          {...events}
        />
      </th>
      <td className={cx("flex items-center gap-2", GOES_LAST)}>
        <span className="gauge w-14">
          <span style={{ width: `${pct}%`, background: color }} />
        </span>
        {pct}%
      </td>
      <td className={GOES_LAST}>{open || NONE}</td>
      <td className="-ml-2">
        <TargetDate project={project} overdue={(project.targetDate ?? today) < today && open > 0} />
      </td>
      <td className={cx("truncate", GOES_NEXT)}>{agent ? t(DOER_LABEL[agent]) : NONE}</td>
      <td className={cx("truncate", GOES_FIRST)} title={folder ?? undefined}>
        {folder ?? NONE}
      </td>
      <td className="grid">
        <More name={name} {...events} />
      </td>
    </tr>
  );
});

const NONE: ReactNode = <span className="text-dim">–</span>;

function TargetDate({ project: { id, name, targetDate }, overdue }: { project: Project; overdue: boolean }) {
  const t = useTranslation();
  const { run } = useAction();
  return (
    <DateField
      withTime={false}
      value={targetDate}
      onChange={(day) => run(() => actions.updateProjectAction(id, { targetDate: day }))}
      trigger={
        <button
          type="button"
          aria-label={t("Target date for {0}", [name])}
          className={cx(
            "h-small whitespace-nowrap rounded-control px-2 hover:bg-sel aria-expanded:bg-sel",
            overdue ? "text-danger" : targetDate ? "text-fg2" : "text-dim",
          )}
        >
          {targetDate ? fmtShort(targetDate, t.language) : t("Set date")}
        </button>
      }
    />
  );
}
