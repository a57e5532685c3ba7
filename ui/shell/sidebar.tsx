"use client";

import { usePathname } from "next/navigation";
import { useLayoutEffect, useRef, useState } from "react";
import type { ShellData, SidebarCounts } from "../../server/app/data/shell.ts";
import type { WorkspaceField } from "./area-menus.tsx";
import { send } from "./events.ts";
import { Icon } from "./icons.tsx";
import { useTranslation } from "./language.tsx";
import { PageLink } from "./page-link.tsx";
import { SIDEBAR_PAGES } from "./pages.ts";
import { SidebarAreas } from "./sidebar-areas.tsx";
import { SidebarColumn } from "./sidebar-column.tsx";
import type { Selection } from "./sidebar-order.ts";
import { ThemeToggle } from "./theme.tsx";
import { IconButton } from "./ui.tsx";

const COUNTS: Record<string, keyof SidebarCounts> = {
  "/inbox": "inbox",
  "/today": "today",
  "/sessions": "sessions",
};

/** The way to every page, to the search and to the areas with their projects. */
export function Sidebar({
  areas,
  projects,
  counts,
  usage,
  Workspace,
}: Omit<ShellData, "approvals"> & { Workspace?: WorkspaceField }) {
  const t = useTranslation();
  const path = usePathname();
  const [selection, setSelection] = useState<Selection | null>(null);
  const [busy, setBusy] = useState(false);
  const rows = useRef<HTMLDivElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: every new page has its own row
  useLayoutEffect(() => showCurrentRow(rows.current!), [path]);
  return (
    <SidebarColumn busy={busy} onLeave={() => setSelection(null)}>
      <div className="flex flex-none gap-1.5 p-2">
        <button
          type="button"
          className="side-row min-w-0 flex-1 border border-line2"
          aria-label={t("Search (Ctrl+K)")}
          title={t("Search (Ctrl+K)")}
          data-closes-drawer
          onClick={() => send("ombrisk:palette")}
        >
          <Icon name="search" size={14} />
          <span className="flex-1">{t("Search")}</span>
          <span className="hint max-md:hidden">{/* not translated */ "Ctrl K"}</span>
        </button>
        <IconButton
          className="size-side border border-line2"
          label={t("New task (C)")}
          data-closes-drawer
          onClick={() => send("ombrisk:new")}
        >
          <Icon name="pen" />
        </IconButton>
      </div>
      <div
        ref={rows}
        className="side-scroll"
        onScroll={({ currentTarget }) => {
          currentTarget.dataset.scrolls = "";
        }}
        onScrollEnd={({ currentTarget }) => {
          delete currentTarget.dataset.scrolls;
        }}
      >
        {SIDEBAR_PAGES.map(({ name, href, icon }) => (
          <PageLink key={href} {...{ path, href, icon }} count={COUNTS[href] && counts[COUNTS[href]]}>
            {t(name)}
          </PageLink>
        ))}
        <SidebarAreas
          {...{ areas, projects, usage, path, selection, Workspace }}
          onSelect={setSelection}
          onBusy={setBusy}
        />
      </div>
      <div className="flex flex-none items-center gap-1 p-2">
        <div className="min-w-0 flex-1">
          <PageLink path={path} href="/settings" icon="settings">
            {t("Settings")}
          </PageLink>
        </div>
        <ThemeToggle />
      </div>
    </SidebarColumn>
  );
}

/** A page may be opened from the search, and its row be far down the column. */
function showCurrentRow(rows: HTMLElement) {
  // Whoever opened it here sees the row, and may be scrolling on.
  if (rows.matches(":hover")) return;
  const row = rows.querySelector("[aria-current='page']")?.getBoundingClientRect();
  if (!row) return;
  const { top, bottom, height } = rows.getBoundingClientRect();
  if (row.top < top || row.bottom > bottom) rows.scrollTop += row.top - top - height / 2;
}
