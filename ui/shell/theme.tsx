"use client";

import { useEffect, useLayoutEffect, useSyncExternalStore } from "react";
import type { Theme } from "../../server/domain/types.ts";
import { desktop } from "./bridge.ts";
import { listen, send } from "./events.ts";
import { Icon, type IconName } from "./icons.tsx";
import { useTranslation } from "./language.tsx";
import { IconButton, Segmented } from "./ui.tsx";

type Choice = Theme | "system";

const KEY = "tavrenly-theme";
const prefersDark = () => matchMedia("(prefers-color-scheme: dark)");
const root = () => document.documentElement;

function storedChoice(): Choice | null {
  try {
    return CHOICES.find(({ value }) => value === localStorage.getItem(KEY))?.value ?? null;
  } catch {
    return null;
  }
}

const readChoice = (): Choice => storedChoice() ?? "dark";

const inForce = (): Theme => (root().dataset.theme === "light" ? "light" : "dark");

function apply(choice: Choice) {
  root().dataset.theme = choice !== "system" ? choice : prefersDark().matches ? "dark" : "light";
}

function choose(choice: Choice) {
  apply(choice);
  try {
    localStorage.setItem(KEY, choice);
  } catch {
    // It holds in this window all the same.
  }
  send("tavrenly:theme");
}

/** The desktop gives task notes their theme. */
const inTaskNote = () => location.pathname.startsWith("/floating/task/");

function subscribe(changed: () => void): () => void {
  const onStorage = (event: StorageEvent) => {
    if (event.key !== KEY || (inTaskNote() && desktop()?.onTaskNoteTheme)) return;
    apply(readChoice());
    changed();
  };
  const onPreference = () => {
    if (readChoice() !== "system" || inTaskNote()) return;
    apply("system");
    changed();
  };
  const system = prefersDark();
  const stopListening = listen("tavrenly:theme", changed);
  window.addEventListener("storage", onStorage);
  system.addEventListener("change", onPreference);
  return () => {
    stopListening();
    window.removeEventListener("storage", onStorage);
    system.removeEventListener("change", onPreference);
  };
}

const dark = () => "dark" as const;
const useChoice = () => useSyncExternalStore<Choice>(subscribe, readChoice, dark);
const useTheme = () => useSyncExternalStore<Theme>(subscribe, inForce, dark);

const CHOICES: { value: Choice; icon: IconName; label: string }[] = [
  { value: "dark", icon: "moon", label: "Dark" },
  { value: "light", icon: "sun", label: "Light" },
  { value: "system", icon: "appWindow", label: "System" },
];

export function ThemeSelector() {
  const t = useTranslation();
  const options = CHOICES.map(({ value, icon, label }) => ({
    value,
    label: (
      <>
        <Icon name={icon} size={14} />
        {t(label)}
      </>
    ),
  }));
  return <Segmented value={useChoice()} options={options} onChange={choose} />;
}

/** Turns to the other theme, and away from following the system. */
export function ThemeToggle() {
  const t = useTranslation();
  const other = useTheme() === "dark" ? "light" : "dark";
  return (
    <IconButton
      className="size-side"
      label={t("Switch to {0} mode", [t(other)])}
      onClick={() => choose(other)}
    >
      <Icon name={other === "light" ? "sun" : "moon"} />
    </IconButton>
  );
}

/** Tells the desktop, which colours its window frame and the task notes. */
export function ThemeSync() {
  // A browser that was sent an error draws the whole document itself, and runs none of its scripts.
  useLayoutEffect(() => apply(storedChoice() ?? desktop()?.initialTheme ?? "dark"), []);
  useEffect(() => {
    if (inTaskNote()) return;
    const report = () => desktop()?.setTheme?.(inForce(), readChoice());
    report();
    return subscribe(report);
  }, []);
  return null;
}
