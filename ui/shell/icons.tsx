import type { ReactNode } from "react";
import type { Agent, Area, Surface, TaskStatus, Verdict } from "../../server/domain/types.ts";
import areaGlyphs from "./area-glyphs.json" with { type: "json" };
import glyphs from "./glyphs.json" with { type: "json" };

/* All drawings are decoration: the words beside them say the same. */

type LineProps = { size?: number; className?: string; strokeWidth?: number };

function Line({
  path,
  size = 16,
  className,
  strokeWidth = 1.8,
  color,
}: LineProps & { path: string; color?: string }) {
  return (
    <svg
      aria-hidden="true"
      width={size}
      height={size}
      viewBox="0 0 24 24"
      className={className}
      fill="none"
      stroke={color ?? "currentColor"}
      strokeWidth={strokeWidth}
      strokeLinecap="round"
      strokeLinejoin="round"
    >
      <path d={path} />
    </svg>
  );
}

export type IconName = keyof typeof glyphs;

/** A line drawing in the colour of the text around it. */
export function Icon({ name, ...line }: LineProps & { name: IconName }) {
  return <Line path={glyphs[name]} {...line} />;
}

const SURFACES: Record<Surface, IconName> = { terminal: "terminal", desktop: "appWindow", cloud: "cloud" };

/** Where a session runs. */
export function SurfaceIcon({
  surface,
  size = 14,
  strokeWidth = 1.9,
  className,
}: LineProps & { surface: Surface }) {
  return <Icon name={SURFACES[surface]} size={size} strokeWidth={strokeWidth} className={className} />;
}

const AGENTS: Record<Agent, string> = {
  claude:
    "M11.45 1A.55.55 0 0 1 12.55 1L12.81 9.02 16.32 3.41A.55.55 0 0 1 17.28 3.96L14.18 9.81 21.25 6.02A.55.55 0 0 1 21.8 6.98L14.98 11.21 21.6 11.45A.55.55 0 0 1 21.6 12.55L14.98 12.79 21.8 17.02A.55.55 0 0 1 21.25 17.98L14.18 14.19 17.28 20.04A.55.55 0 0 1 16.32 20.59L12.81 14.98 12.55 23A.55.55 0 0 1 11.45 23L11.19 14.98 7.68 20.59A.55.55 0 0 1 6.72 20.04L9.82 14.19 2.75 17.98A.55.55 0 0 1 2.2 17.02L9.02 12.79 2.4 12.55A.55.55 0 0 1 2.4 11.45L9.02 11.21 2.2 6.98A.55.55 0 0 1 2.75 6.02L9.82 9.81 6.72 3.96A.55.55 0 0 1 7.68 3.41L11.19 9.02z",
  codex:
    "M10.2 1.96a3.6 3.6 0 0 1 3.6 0l6 3.46a3.6 3.6 0 0 1 1.8 3.12v6.92a3.6 3.6 0 0 1-1.8 3.12l-6 3.46a3.6 3.6 0 0 1-3.6 0l-6-3.46a3.6 3.6 0 0 1-1.8-3.12V8.54a3.6 3.6 0 0 1 1.8-3.12zM7.6 8.46a1 1 0 0 0-.3 1.4l1.9 2.6-1.9 2.6a1 1 0 1 0 1.6 1.2l2.4-3.2a1 1 0 0 0 0-1.2L8.9 8.66a1 1 0 0 0-1.3-.2zm5.2 6a1 1 0 0 0 0 2h3.4a1 1 0 0 0 0-2z",
};

export function AgentIcon({
  agent,
  size = 14,
  className,
}: Omit<LineProps, "strokeWidth"> & { agent: Agent }) {
  return (
    <svg
      aria-hidden="true"
      width={size}
      height={size}
      viewBox="0 0 24 24"
      className={className}
      fill={`var(--${agent})`}
      fillRule="evenodd"
    >
      <path d={AGENTS[agent]} />
    </svg>
  );
}

/** The glyph of an area's icon. */
export function AreaIconSvg({ icon, color, size }: { icon: string; color: string; size?: number }) {
  return <Line path={areaGlyphs[icon as keyof typeof areaGlyphs] ?? ""} color={color} size={size} />;
}

export function AreaPicture({ area, size = 14 }: { area: Pick<Area, "id" | "picture">; size?: number }) {
  return (
    <img
      // Its hash changes the address, so no old copy is shown.
      src={`/api/areas/${encodeURIComponent(area.id)}/picture?v=${area.picture}`}
      alt=""
      width={size}
      height={size}
      draggable={false}
      className="flex-none object-contain"
      style={{ width: size, height: size, borderRadius: 3 }}
    />
  );
}

/** What an area is known by: its picture, else its icon, else a dot of its colour. */
export function AreaMark({
  area,
  size = 14,
  dot = 7,
}: {
  area: Pick<Area, "id" | "color" | "icon" | "picture">;
  size?: number;
  dot?: number;
}) {
  if (area.picture) return <AreaPicture area={area} size={size} />;
  if (area.icon) return <AreaIconSvg icon={area.icon} color={area.color} size={size} />;
  return (
    <span
      aria-hidden="true"
      className="flex-none rounded-full"
      style={{ width: dot, height: dot, background: area.color }}
    />
  );
}

/* Marks: small filled drawings that say how something stands. */

const FG3 = "var(--fg3)";
const MUT = "var(--mut)";
const MUT2 = "var(--mut2)";
const DIM = "var(--dim)";
const PANEL = "var(--panel)";

function Mark({ size, grid = 14, children }: { size: number; grid?: number; children?: ReactNode }) {
  return (
    <svg
      aria-hidden="true"
      width={size}
      height={size}
      viewBox={`0 0 ${grid} ${grid}`}
      className="flex-none"
      fill="none"
    >
      {children}
    </svg>
  );
}

const round = { strokeLinecap: "round", strokeLinejoin: "round" } as const;
const CHECK = "M4.4 7.2 6.2 9l3.5-3.7";
const CROSS = "m5 5 4 4m0-4-4 4";
const HALF = "M7 3a4 4 0 0 1 0 8z";
const THREE_QUARTERS = "M7 3a4 4 0 1 1-4 4h4z";

function Ring({ color, dashed = false }: { color: string; dashed?: boolean }) {
  return (
    <circle
      cx="7"
      cy="7"
      r="6"
      stroke={color}
      strokeWidth="1.5"
      strokeDasharray={dashed ? "2 2" : undefined}
    />
  );
}

function Disc({ color, cut, radius = 6.75 }: { color: string; cut: string; radius?: number }) {
  return (
    <>
      <circle cx="7" cy="7" r={radius} fill={color} />
      <path d={cut} stroke={PANEL} strokeWidth="1.6" {...round} />
    </>
  );
}

const STATUSES: Record<TaskStatus, ReactNode> = {
  backlog: <Ring color={MUT2} dashed />,
  todo: <Ring color={FG3} />,
  progress: (
    <>
      <Ring color={MUT} />
      <path d={HALF} fill={MUT} />
    </>
  ),
  review: (
    <>
      <Ring color={FG3} />
      <path d={THREE_QUARTERS} fill={FG3} />
    </>
  ),
  done: <Disc color="var(--accent)" cut={CHECK} />,
  canceled: <Disc color={DIM} cut={CROSS} />,
};

/** Fills up as a task moves on. */
export function StatusIcon({ status, size = 14 }: { status: TaskStatus; size?: number }) {
  return <Mark size={size}>{STATUSES[status]}</Mark>;
}

const VERDICTS = {
  met: <Disc color={FG3} cut={CHECK} radius={6.25} />,
  partly: (
    <>
      <Ring color={FG3} />
      <path d={HALF} fill={FG3} />
    </>
  ),
  not_met: (
    <>
      <Ring color={MUT2} />
      <path d={CROSS} stroke={MUT2} strokeWidth="1.5" {...round} />
    </>
  ),
  unanswered: <Ring color={DIM} dashed />,
  none: <circle cx="7" cy="7" r="2.5" fill="var(--faint)" />,
} satisfies Record<Verdict | "unanswered" | "none", ReactNode>;

/** How a report judges one thing that must be true: "unanswered" when it didn't, "none" before any report. */
export function VerdictIcon({ verdict, size = 14 }: { verdict: keyof typeof VERDICTS; size?: number }) {
  return <Mark size={size}>{VERDICTS[verdict]}</Mark>;
}

export function PriorityIcon({ priority, size = 14 }: { priority: number; size?: number }) {
  if (priority === 1) {
    return (
      <Mark size={size}>
        <rect x=".5" y=".5" width="13" height="13" rx="3" fill={FG3} />
        <rect x="6.1" y="3" width="1.8" height="5" rx=".9" fill={PANEL} />
        <circle cx="7" cy="10.1" r=".9" fill={PANEL} />
      </Mark>
    );
  }
  const filled = { 2: 3, 3: 2, 4: 1 }[priority] ?? 0;
  return (
    <Mark size={size}>
      {[5, 8, 11].map((height, index) => (
        <rect
          key={height}
          x={1 + 4.5 * index}
          y={13 - height}
          width="3"
          height={height}
          rx="1"
          fill={index < filled ? FG3 : "var(--ctl)"}
        />
      ))}
    </Mark>
  );
}

/** The length of its circle. */
const AROUND = 34.56;

export function ProgressRing({ pct, color, size = 14 }: { pct: number; color: string; size?: number }) {
  const circle = { cx: 8, cy: 8, r: 5.5, strokeWidth: 2 };
  return (
    <Mark size={size} grid={16}>
      <circle {...circle} stroke="var(--track)" />
      <circle
        {...circle}
        stroke={color}
        strokeDasharray={`${(AROUND * pct) / 100} ${AROUND}`}
        transform="rotate(-90 8 8)"
      />
    </Mark>
  );
}

/** A target or deadline. */
export function Diamond({
  color,
  size = 11,
  hollow = false,
}: {
  color: string;
  size?: number;
  hollow?: boolean;
}) {
  return (
    <Mark size={size} grid={12}>
      <path
        d="M6 1l5 5-5 5-5-5z"
        fill={hollow ? PANEL : color}
        stroke={hollow ? color : undefined}
        strokeWidth={hollow ? 1.6 : undefined}
      />
    </Mark>
  );
}
