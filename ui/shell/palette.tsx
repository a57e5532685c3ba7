"use client";

import { useRouter } from "next/navigation";
import { type KeyboardEvent, useEffect, useEffectEvent, useId, useMemo, useRef, useState } from "react";
import type { PaletteTask } from "../../server/app/data/shell.ts";
import type { Project } from "../../server/domain/types.ts";
import { Dialog } from "./dialog.tsx";
import { send, useKeyDown, useShellEvent } from "./events.ts";
import { Icon, StatusIcon } from "./icons.tsx";
import { useTranslation } from "./language.tsx";
import { isAsking, LAYER } from "./layers.ts";
import { type PaletteItem, paletteItems } from "./palette-items.ts";
import { cx, IconButton } from "./ui.tsx";

type Projects = readonly Pick<Project, "id" | "name">[];

/** The search over the whole planner: Ctrl+K, or the sidebar's search button. */
export function CommandPalette({ projects }: { projects: Projects }) {
  // Each opening is a new one, with nothing typed.
  const [opening, setOpening] = useState(0);
  const opened = useRef(0);
  const close = () => setOpening(0);
  const open = () => {
    if (!isAsking()) setOpening(++opened.current);
  };
  useShellEvent("ombrisk:palette", open);
  useKeyDown((event) => {
    if (event.key.toLowerCase() !== "k" || !(event.ctrlKey || event.metaKey)) return;
    event.preventDefault();
    if (opening) close();
    else open();
  });
  return opening ? <Palette key={opening} projects={projects} onClose={close} /> : null;
}

/** Read last, and shown until the current ones are there. */
let known: PaletteTask[] = [];

/** The tasks stay out of the page's data: with thousands of them every refresh would carry them. */
function useTasks(projects: Projects): PaletteTask[] {
  const [tasks, setTasks] = useState(known);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the page got new data, so the tasks may be others too
  useEffect(() => {
    const reading = new AbortController();
    fetch("/api/palette", { signal: reading.signal })
      .then((response) => (response.ok ? response.json() : Promise.reject()))
      .then((read: PaletteTask[]) => {
        known = read;
        setTasks(read);
      })
      // Commands, pages and the tasks known so far can be found all the same.
      .catch(() => {});
    return () => reading.abort();
  }, [projects]);
  return tasks;
}

function Palette({ projects, onClose }: { projects: Projects; onClose: () => void }) {
  const t = useTranslation();
  const router = useRouter();
  const tasks = useTasks(projects);
  const [query, setQuery] = useState("");
  const [chosen, setChosen] = useState(0);
  const items = useMemo(() => paletteItems(query, projects, tasks, t), [query, projects, tasks, t]);
  const active = Math.min(chosen, items.length - 1);
  const list = useId();
  const optionId = (index: number) => `${list}${index}`;

  const choose = ({ href }: PaletteItem) => {
    onClose();
    if (href) router.push(href);
    else send("ombrisk:new");
  };
  /** Enter may come before the tasks have. */
  const isEntered = useRef(false);
  const enter = useEffectEvent(() => isEntered.current && items[active] && choose(items[active]));
  // biome-ignore lint/correctness/useExhaustiveDependencies: by then there are others to find
  useEffect(() => void enter(), [tasks]);
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing) return;
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (step) {
      event.preventDefault();
      const next = Math.max(0, Math.min(active + step, items.length - 1));
      setChosen(next);
      document.getElementById(optionId(next))?.scrollIntoView({ block: "nearest" });
    }
    isEntered.current = event.key === "Enter";
    if (isEntered.current && items[active]) {
      event.preventDefault();
      choose(items[active]);
    }
  };

  return (
    <Dialog
      label={t("Command menu")}
      layer={LAYER.palette}
      width={600}
      className="max-h-[460px] max-md:max-h-[calc(100vh-24px)]"
      onClose={onClose}
    >
      <div className="flex h-12 flex-none items-center gap-3 border-line2 border-b px-4">
        <Icon name="search" className="text-mut" />
        <input
          className="min-w-0 flex-1 bg-transparent text-fg text-view outline-none"
          autoFocus
          autoComplete="off"
          spellCheck={false}
          role="combobox"
          aria-expanded
          aria-controls={list}
          aria-activedescendant={active >= 0 ? optionId(active) : undefined}
          aria-label={t("Search tasks, projects and pages")}
          placeholder={t("Search tasks, projects and pages…")}
          value={query}
          onChange={(event) => {
            setQuery(event.target.value);
            setChosen(0);
          }}
          onKeyDown={onKeyDown}
        />
        <IconButton className="md:hidden" label={t("Close")} onClick={onClose}>
          <Icon name="x" />
        </IconButton>
      </div>
      <div id={list} role="listbox" aria-label={t("Command menu")} className="min-h-0 overflow-y-auto p-1.5">
        {items.map((item, index) => (
          // biome-ignore lint/a11y/useKeyWithClickEvents: the search field has the keys
          <div
            key={item.id}
            id={optionId(index)}
            role="option"
            tabIndex={-1}
            aria-selected={index === active}
            className={cx("menu-item cursor-default gap-3 text-body", index === active && "active")}
            onMouseMove={() => setChosen(index)}
            onClick={() => choose(item)}
          >
            <span className="icon">
              {typeof item.icon === "string" ? <Icon name={item.icon} /> : <StatusIcon {...item.icon} />}
            </span>
            <span className="min-w-0 flex-1 truncate">{item.label}</span>
            {item.hint && <span className="key">{item.hint}</span>}
          </div>
        ))}
        {items.length === 0 && (
          <p className="px-2.5 py-6 text-center text-mut">{t("No matches. Try a task key like DEV-21.")}</p>
        )}
      </div>
      <div className="flex flex-none gap-4 border-line2 border-t px-4 py-2 text-caption text-mut2 max-md:hidden">
        <span>{t("↑↓ to move")}</span>
        <span>{t("↵ to open")}</span>
        <span>{t("Esc to close")}</span>
      </div>
    </Dialog>
  );
}
