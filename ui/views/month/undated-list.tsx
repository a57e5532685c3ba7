import type { Task } from "../../../server/domain/types.ts";
import { Icon, StatusIcon } from "../../shell/icons.tsx";
import { useTranslation } from "../../shell/language.tsx";
import { cx, Dot } from "../../shell/ui.tsx";
import { areaColor } from "../task-look.ts";
import { type ChipContext, MenuButton } from "./chip.tsx";

type ListProps = {
  tasks: readonly Task[];
  /** How many more there are than the page has. */
  heldBack: number;
  /** During a drag it neither comes nor goes: the days would slide away under the pointer. */
  open: boolean;
  ctx: ChipContext;
};

export function NoDateZone({ over, className }: { over: boolean; className: string }) {
  const t = useTranslation();
  return (
    <p
      className={cx(
        "flex items-center justify-center gap-2 rounded-control border border-dashed text-caption",
        over ? "border-accent text-accent" : "border-ctl text-mut",
        className,
      )}
    >
      <Icon name="x" size={14} />
      {t("Drop here to remove the date")}
    </p>
  );
}

/** Tasks that can be dragged onto a day. A date dropped on them goes. */
export function UndatedList({ tasks, heldBack, open, ctx }: ListProps) {
  const t = useTranslation();
  const { dragged, landing, source, list } = ctx.drag;
  const takesDates = open && dragged !== null && dragged.kind !== "none";
  const over = landing === "list";
  const count = tasks.length + heldBack;
  return (
    <aside
      aria-label={t("Tasks without a date")}
      inert={!open}
      className={cx(
        "flex-none overflow-hidden border-line bg-panel transition-[width] duration-200 max-md:hidden",
        open ? "w-70 border-l" : "w-0",
      )}
      {...list}
    >
      <div className={cx("flex h-full min-w-70 flex-col", over && "bg-accent-tint")}>
        <header className="panel-head px-4">
          <h2 className="font-medium text-fg">{t("No date")}</h2>
          {count > 0 && count}
        </header>
        <div className="panel-body px-4 pt-3">
          {takesDates ? (
            <NoDateZone over={over} className="h-16" />
          ) : (
            <p className="text-caption text-mut leading-4.5">
              {t(
                "Drag a task onto a day to plan it. Drop it on the deadline flag to set a due date instead.",
              )}
            </p>
          )}
          <div className="-mx-2 mt-3 grid grid-cols-1">
            {tasks.map((task) => (
              <MenuButton
                key={task.id}
                task={task}
                kind="none"
                ctx={ctx}
                {...source(task, "none")}
                className={cx(
                  "flex h-group min-w-0 cursor-grab items-center gap-2 rounded-control px-2 text-control hover:bg-hover",
                  dragged?.key === task.key &&
                    dragged.kind === "none" &&
                    "dragged border border-ctl border-dashed",
                )}
              >
                <Icon name="grip" size={12} className="text-faint" />
                <StatusIcon status={task.status} />
                <span className="min-w-0 flex-1 truncate">{task.title}</span>
                {task.areaId && <Dot color={areaColor(ctx.places.areas, task.areaId)} size={6} />}
              </MenuButton>
            ))}
          </div>
          {heldBack > 0 && (
            <p className="mt-2 text-caption text-mut">{`${t("and")} ${heldBack} ${t("more")}`}</p>
          )}
        </div>
      </div>
    </aside>
  );
}
