import { type RefObject, useEffect } from "react";
import type { TaskNoteSnapshot } from "../../server/app/notes/snapshot.ts";
import type { Theme } from "../../server/domain/types.ts";
import { desktop } from "../shell/bridge.ts";

/* What the desktop and the page in one of its note windows tell each other. */

const reducedMotion = () => matchMedia("(prefers-reduced-motion: reduce)");

/** Takes the note's size, emphasis and theme from the desktop. */
export function useDesktopStyle(surface: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const root = document.documentElement;
    const ends = [
      desktop()?.onTaskNoteStyle?.(({ size, emphasis }) => {
        root.dataset.noteSize = size;
        root.dataset.noteEmphasis = emphasis;
      }),
      desktop()?.onTaskNoteTheme?.(({ theme, duration }) => turnTheme(surface.current!, theme, duration)),
    ];
    return () => {
      for (const end of ends) end?.();
    };
  }, [surface]);
}

const COLORS = ["color", "backgroundColor", "borderColor"] as const;

function turnTheme(surface: HTMLElement, theme: Theme, duration: number): void {
  const elements = [surface, ...surface.querySelectorAll<HTMLElement>("*")];
  const read = () =>
    elements.map((element) => {
      const style = getComputedStyle(element);
      return Object.fromEntries(COLORS.map((name) => [name, style[name]]));
    });
  const before = read();
  document.documentElement.dataset.theme = theme;
  // Ends an earlier change, and what the buttons begin by themselves: they would tell their old colours as new.
  for (const animation of surface.getAnimations({ subtree: true })) animation.cancel();
  if (duration === 0 || reducedMotion().matches) return;
  const after = read();
  elements.forEach((element, index) => {
    element.animate([before[index]!, after[index]!], { duration, easing: "ease-in-out" });
  });
}

const MINUTE = 60_000;

/** Tells the desktop what it groups, orders and emphasizes the notes by; now and then again, as the day changes. */
export function useReports(data: TaskNoteSnapshot | null): void {
  useEffect(() => {
    if (!data) return;
    const { task, projectId, projectName, areaId, areaName } = data;
    const motion = reducedMotion();
    const report = () =>
      desktop()?.reportTaskNote?.({
        ...{ ...task, projectId, projectName, areaId, areaName },
        reducedMotion: motion.matches,
      });
    report();
    const timer = setInterval(report, MINUTE);
    motion.addEventListener("change", report);
    return () => {
      clearInterval(timer);
      motion.removeEventListener("change", report);
    };
  }, [data]);
}
