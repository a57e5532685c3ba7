"use client";

import Link from "next/link";
import { usePathname, useRouter } from "next/navigation";
import { type ReactNode, useEffect, useId, useRef } from "react";
import type { SettingsGroup, SettingsSectionId } from "../../server/app/data/settings-menu.ts";
import type { ActionResult } from "../../server/domain/types.ts";
import { ViewHeader } from "../shell/heads.tsx";
import { Icon, type IconName } from "../shell/icons.tsx";
import { useTranslation } from "../shell/language.tsx";

const ICONS: Record<SettingsSectionId, IconName> = {
  account: "user",
  security: "shield",
  computers: "laptop",
  data: "database",
  appearance: "palette",
  notifications: "bell",
  planning: "calendar",
  preferences: "target",
  computer: "laptop",
  sessions: "terminal",
  projects: "folder",
  mcp: "plug",
};

/** Older names of sections: links to `/settings#name` are out there. */
const SECTION_ALIASES = new Map([
  ["devices", "computers"],
  ["this-computer", "computer"],
  ["connect", "mcp"],
  ["projects-and-folders", "projects"],
]);

/** The section that the hash of `/settings` names, or the first. */
export function sectionOf(hash: string, menu: readonly SettingsGroup[]): string {
  const name = hash.slice(1);
  const ids: string[] = menu.flatMap(({ pages }) => pages.map(({ id }) => id));
  const wanted = SECTION_ALIASES.get(name) ?? name;
  return ids.includes(wanted) ? wanted : ids[0]!;
}

/** The frame around every section: its name, the way to the others, and the section's page. */
export function SettingsShell({ menu, children }: { menu: SettingsGroup[]; children: ReactNode }) {
  const t = useTranslation();
  const { replace } = useRouter();
  const section = usePathname().split("/")[2];
  const current = useRef<HTMLAnchorElement>(null);

  useEffect(() => {
    if (!section) replace(`/settings/${sectionOf(location.hash, menu)}`);
  }, [section, menu, replace]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another section has another link
  useEffect(() => {
    current.current?.scrollIntoView({ block: "nearest", inline: "nearest" });
  }, [section]);

  return (
    <div className="view">
      <ViewHeader icon="settings" title={t("Settings")} />
      <div className="flex min-h-0 flex-1 max-lg:flex-col">
        <nav
          aria-label={t("Settings")}
          className="w-54 flex-none overflow-auto border-line border-r p-2 text-mut max-lg:flex max-lg:w-auto max-lg:scroll-px-2 max-lg:gap-0.5 max-lg:border-r-0 max-lg:border-b max-lg:[scrollbar-width:none]"
        >
          {menu.map(({ label, pages }) => (
            <div key={pages[0]!.id} className="max-lg:contents">
              {label && <p className="px-2 pt-4 pb-1 text-caption text-mut2 max-lg:hidden">{label}</p>}
              {pages.map(({ id, label }) => (
                <Link
                  key={id}
                  ref={id === section ? current : undefined}
                  href={`/settings/${id}`}
                  prefetch={false}
                  className="side-row"
                  aria-current={id === section ? "page" : undefined}
                >
                  <Icon name={ICONS[id]} size={15} />
                  {label}
                </Link>
              ))}
            </div>
          ))}
        </nav>
        {children}
      </div>
    </div>
  );
}

type ContentProps = { title: string; hint: string; children: ReactNode };

/** The page of one section. */
export function SettingsContent({ title, hint, children }: ContentProps) {
  return (
    <div className="scroll">
      <div className="mx-auto grid max-w-190 grid-cols-1 gap-8 px-6 pt-7 pb-12 max-sm:px-inset max-sm:pt-5">
        <header>
          <h2 className="font-medium text-fg text-title">{title}</h2>
          <p className="mt-1 text-mut">{hint}</p>
        </header>
        {children}
      </div>
    </div>
  );
}

type SectionProps = { title?: string; action?: ReactNode; note?: ReactNode; children: ReactNode };

export function SettingsSection({ title, action, note, children }: SectionProps) {
  return (
    <section>
      {(title || action) && (
        <div className="mb-2 flex items-center">
          {title && <h3 className="font-medium text-fg">{title}</h3>}
          {action && <div className="ml-auto">{action}</div>}
        </div>
      )}
      <div className="divide-y divide-line rounded-card border border-line2">{children}</div>
      {note && <p className="mt-2 text-pretty text-control text-mut">{note}</p>}
    </section>
  );
}

export function SettingsRow({ label, children }: { label: string; children: ReactNode }) {
  const id = useId();
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset can't lay out its legend
    <div
      role="group"
      aria-labelledby={id}
      className="flex min-h-12 items-center gap-4 px-4 py-2 max-sm:grid max-sm:gap-1.5 max-sm:py-3"
    >
      <span id={id} className="w-30 flex-none text-control text-mut">
        {label}
      </span>
      <div className="flex min-w-0 flex-1 flex-wrap items-center gap-2">{children}</div>
    </div>
  );
}

/** A text among the rows of a section. */
export function SettingsNote({ children }: { children: ReactNode }) {
  return <p className="text-pretty px-4 py-3 text-control text-mut">{children}</p>;
}

/** The way to the computers from a section that tells little of them. */
export function OpenComputersLink() {
  const t = useTranslation();
  return (
    <Link
      href="/settings/computers"
      prefetch={false}
      className="link inline-flex items-center gap-1 text-control"
    >
      {t("Open Computers")}
      <Icon name="chevronRight" size={11} />
    </Link>
  );
}

/** The answer with what it says when all went well. Where nothing is sent, nothing may be said. */
export async function saying(message: string, answer: Promise<ActionResult>): Promise<ActionResult> {
  return { message, ...(await answer) };
}
