import type { Bounds, ShellWindow } from "../shell.ts";

const DURATION = 240;
const FRAME = 16;

type Moving = { window: ShellWindow; ready: boolean; reducedMotion: boolean };

type Motion = {
  bounds?: Partial<Bounds>;
  opacity?: number;
  /** In milliseconds. */
  delay?: number;
  immediate?: boolean;
  /** Not called when another motion of the same window replaces this one. */
  onEnd?: () => void;
};

type Job = Motion & { from: Bounds; fromOpacity: number; start: number };

export type NoteMotion = ReturnType<typeof createNoteMotion>;

/** Lets windows glide and fade. All of them share one timer, which runs only while something moves. */
export function createNoteMotion({ enabled }: { enabled: () => boolean }) {
  const jobs = new Map<Moving, Job>();
  let timer: NodeJS.Timeout | undefined;

  function rest(): void {
    if (jobs.size > 0) return;
    clearInterval(timer);
    timer = undefined;
  }

  function tick(): void {
    const now = performance.now();
    for (const [note, job] of [...jobs]) {
      // The end of another one may have taken it out.
      if (jobs.get(note) !== job) continue;
      if (note.window.isDestroyed()) {
        jobs.delete(note);
        continue;
      }
      if (now < job.start) continue;
      const progress = Math.min(1, (now - job.start) / DURATION);
      show(note, job, 1 - (1 - progress) ** 3);
      if (progress < 1) continue;
      jobs.delete(note);
      job.onEnd?.();
    }
    rest();
  }

  const glides = (note: Moving) => enabled() && !note.reducedMotion && note.ready;

  return {
    /** Whether the user wants to see it move. */
    glides,
    /** Starts from where the window stands now, also in the middle of another motion. */
    run(note: Moving, motion: Motion): void {
      const { window } = note;
      jobs.delete(note);
      if (!window.isDestroyed()) {
        const job = {
          ...motion,
          from: window.getBounds(),
          fromOpacity: window.getOpacity(),
          start: performance.now() + (motion.delay ?? 0),
        };
        if (motion.immediate || !glides(note)) {
          show(note, job, 1);
          motion.onEnd?.();
        } else {
          jobs.set(note, job);
          timer ??= setInterval(tick, FRAME).unref();
        }
      }
      rest();
    },
    cancel(note: Moving): void {
      jobs.delete(note);
      rest();
    },
    has: (note: Moving) => jobs.has(note),
  };
}

function show({ window }: Moving, { from, fromOpacity, bounds, opacity }: Job, share: number): void {
  const between = (start: number, end: number) => start + (end - start) * share;
  if (bounds) {
    const sides = Object.entries(bounds) as [keyof Bounds, number][];
    window.setBounds(
      Object.fromEntries(sides.map(([side, end]) => [side, Math.round(between(from[side], end))])),
    );
    // On its way to a display with another scaling a window takes its size from the one that it leaves.
    const now = share === 1 ? window.getBounds() : null;
    if (now && sides.some(([side, end]) => now[side] !== end)) window.setBounds(bounds);
  }
  if (opacity !== undefined) window.setOpacity(between(fromOpacity, opacity));
}
