import type { ReactNode } from "react";

/** The page's panel: a form, or what stands in its place. */
export const PANEL = "grid gap-4 rounded-card border border-line2 bg-panel p-5";

export const PANEL_TITLE = "font-medium text-fg text-view";

export function Panel({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className={PANEL}>
      <h1 className={PANEL_TITLE}>{title}</h1>
      {children}
    </section>
  );
}
