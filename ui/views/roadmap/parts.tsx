import Link from "next/link";
import type { ComponentProps, CSSProperties } from "react";
import { SHORT_AGENT } from "../../../server/domain/agents.ts";
import { fmtDay, fmtShort } from "../../../server/domain/date-words.ts";
import { projectColor } from "../../../server/domain/palette.ts";
import type { Agent, Area, Doer, Project } from "../../../server/domain/types.ts";
import { AreaMark, Diamond } from "../../shell/icons.tsx";
import { useTranslation } from "../../shell/language.tsx";
import { cx, Dot } from "../../shell/ui.tsx";
import { fill, tint } from "../task-look.ts";
import { doneShare, type Placement } from "./placement.ts";

/* What the roadmap shows of a project in more than one place. */

type LinkProps = Omit<ComponentProps<typeof Link>, "href"> & { projectId: string };

export const roadmapOf = (projectId: string) => `/roadmap?p=${encodeURIComponent(projectId)}`;

/** Selects a project. What the user has scrolled to stays in sight. */
export function ProjectLink({ projectId, ...rest }: LinkProps) {
  return <Link href={roadmapOf(projectId)} prefetch={false} scroll={false} {...rest} />;
}

export function ProjectMark({ project, areas }: { project: Project; areas: Area[] }) {
  const area = areas.find(({ id }) => id === project.areaId);
  return (
    <span className="grid size-4 flex-none place-items-center">
      {area ? <AreaMark area={area} /> : <Dot color={projectColor(project, areas)} size={7} />}
    </span>
  );
}

export const AGENT_TONE: Record<Agent, string> = { claude: "var(--mut)", codex: "var(--fg3)" };

/** The agent that a project's tasks are for, if they are for one. */
export function AgentBadge({ agent }: { agent: Doer | null }) {
  if (!agent || agent === "human") return null;
  return (
    <span className="tag flex items-center gap-1.25">
      <Dot color={AGENT_TONE[agent]} size={6} />
      {SHORT_AGENT[agent]}
    </span>
  );
}

/** The ground of a row, which its bars and the words beside them share: no line may strike them through. */
export const rowGround = (selected: boolean) =>
  cx("bg-(--row)", selected ? "[--row:var(--sel)]" : "[--row:var(--panel)] hover:[--row:var(--hover)]");

type BarProps = {
  placement: Pick<Placement, "color" | "waiting" | "stats">;
  className: string;
  style: CSSProperties;
};

/** From a project's start to its target, filled as far as it is done; an outline while it is still to begin. */
export function ProjectBar({ placement, className, style }: BarProps) {
  const { color, waiting, stats } = placement;
  return (
    <span
      className={cx("absolute overflow-hidden border bg-(--row)", waiting && "border-dashed", className)}
      style={{
        ...style,
        borderColor: tint(color, waiting ? 45 : 36),
        backgroundImage: waiting ? undefined : fill(tint(color, 14)),
      }}
    >
      {!waiting && (
        <span
          className="absolute inset-y-0 left-0"
          style={{ width: `${doneShare(stats)}%`, background: tint(color, 40) }}
        />
      )}
    </span>
  );
}

type TargetProps = { project: Project; color: string; size: number; className: string; style: CSSProperties };

export function TargetMark({ project, color, size, className, style }: TargetProps) {
  const t = useTranslation();
  return (
    <span
      className={cx("absolute", className)}
      style={style}
      title={t("Target date · {0}", [fmtDay(project.targetDate!, t.language)])}
    >
      <Diamond color={color} size={size} hollow />
    </span>
  );
}

/** Today's date over the axis, with its middle at `left`. */
export function TodayLabel({ now, left }: { now: string; left: number | string }) {
  const { language } = useTranslation();
  return (
    <span
      className="absolute top-1.5 h-5 -translate-x-1/2 whitespace-nowrap rounded-full bg-accent px-1.25 text-on-accent text-tiny leading-5"
      style={{ left }}
    >
      {fmtShort(now, language)}
    </span>
  );
}
