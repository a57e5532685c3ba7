import Link from "next/link";
import type { MouseEvent, ReactNode } from "react";
import type { AreaCounts, ProjectCounts } from "../../../server/domain/counts.ts";
import { fmtShort } from "../../../server/domain/dates.ts";
import { DOER_LABEL } from "../../../server/domain/labels.ts";
import { projectColor } from "../../../server/domain/palette.ts";
import type { Area, Project } from "../../../server/domain/types.ts";
import { actions } from "../../actions.ts";
import { useAction } from "../../shell/action.ts";
import { AreaMark, Icon, ProgressRing } from "../../shell/icons.tsx";
import { useTranslation } from "../../shell/language.tsx";
import type { PopoverAnchor } from "../../shell/layers.ts";
import { InlineName, MoreButton } from "../../shell/row-controls.tsx";
import { cx, IconButton } from "../../shell/ui.tsx";
import { DateField } from "../../tasks/date-picker.tsx";

/** The table's rows share these columns: name, progress, open tasks, target, agent, folder, menu. */
export const COLUMNS = cx(
  "grid grid-cols-[minmax(160px,3fr)_104px_48px_84px_96px_minmax(0,2fr)_28px]",
  "@max-[768px]/view:grid-cols-[minmax(0,1fr)_104px_48px_84px_28px] max-sm:grid-cols-[minmax(0,1fr)_84px_28px]!",
  "items-center gap-x-4 border-line border-b px-inset text-left [&>th]:font-normal",
);

/* What a narrow view gives up. */
export const GOES_FIRST = "@max-[768px]/view:hidden";
export const GOES_NEXT = "max-sm:hidden";

export type RowEvents = {
  /** Whether its menu is open. */
  isOpen: boolean;
  isRenamed: boolean;
  /** Opens its menu there, or closes it. */
  onMenu: (at: PopoverAnchor | null) => void;
  /** With the new name, or without one when it keeps the old. */
  onRenamed: (name?: string) => void;
};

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

type AreaProps = RowEvents & {
  area: Area;
  counts: AreaCounts | undefined;
  folded: boolean;
  onFold: () => void;
  onAdd: () => void;
};

export function AreaRow({ area, counts, folded, onFold, onAdd, ...events }: AreaProps) {
  const t = useTranslation();
  const { id, key, name } = area;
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
        <AreaMark area={area} dot={8} />
        <Name
          name={name}
          href={`/area/${id}`}
          placeholder={t("Area name")}
          className="font-medium text-fg"
          {...events}
        />
      </th>
      <td className="key">{key}</td>
      <td className="flex-1 truncate pl-2">
        {t.count(counts?.projects ?? 0, "project")} · {t("Open tasks: {0}", [counts?.open ?? 0])}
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

type ProjectProps = RowEvents & {
  project: Project;
  areas: Area[];
  counts: ProjectCounts | undefined;
  today: string;
};

export function ProjectRow({ project, areas, counts, today, ...events }: ProjectProps) {
  const t = useTranslation();
  const { id, name, agent, folder } = project;
  const { open = 0, pct = 0 } = counts ?? {};
  const color = projectColor(project, areas);
  return (
    <tr
      onContextMenu={menuAtPointer(events.onMenu)}
      className={cx(COLUMNS, "h-row text-caption text-mut", events.isOpen ? "bg-hover" : "hover:bg-hover")}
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
      <td className={cx("flex items-center gap-2", GOES_NEXT)}>
        <span className="gauge w-14">
          <span style={{ width: `${pct}%`, background: color }} />
        </span>
        {pct}%
      </td>
      <td className={GOES_NEXT}>{open || NONE}</td>
      <td className="-ml-2">
        <TargetDate project={project} overdue={(project.targetDate ?? today) < today && open > 0} />
      </td>
      <td className={cx("truncate", GOES_FIRST)}>{agent ? t(DOER_LABEL[agent]) : NONE}</td>
      <td className={cx("truncate", GOES_FIRST)} title={folder ?? undefined}>
        {folder ?? NONE}
      </td>
      <td className="grid">
        <More name={name} {...events} />
      </td>
    </tr>
  );
}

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
