"use client";

import { parseTime } from "../../server/domain/dates.ts";
import type { Settings } from "../../server/domain/types.ts";
import { actions } from "../actions.ts";
import { useAction, useOptimisticValue } from "../shell/action.ts";
import { useDraft } from "../shell/kept-fields.ts";
import { useTranslation } from "../shell/language.tsx";
import { isEnter } from "../shell/text-fields.tsx";
import { SettingsRow, SettingsSection, saying } from "./blocks.tsx";

export function PlanningSettings({ settings }: { settings: Settings }) {
  const t = useTranslation();
  return (
    <SettingsSection
      title={t("Auto-plan")}
      note={t("The week view fills free focus time between these hours, around your fixed activities.")}
    >
      <SettingsRow label={t("Focus hours")}>
        <TimeField label={t("Start of focus time")} name="workStart" settings={settings} />
        <span className="text-mut">{t("to")}</span>
        <TimeField label={t("End of focus time")} name="workEnd" settings={settings} />
      </SettingsRow>
      <SettingsRow label={t("Keep free")}>
        <TimeField label={t("Break start")} name="lunchStart" settings={settings} />
        <span className="text-mut">{t("to")}</span>
        <TimeField label={t("Break end")} name="lunchEnd" settings={settings} />
      </SettingsRow>
      <SettingsRow label={t("Work days")}>
        <WorkDays stored={settings.workDays} />
      </SettingsRow>
    </SettingsSection>
  );
}

type TimeFieldProps = { label: string; name: Exclude<keyof Settings, "workDays">; settings: Settings };

/** Saves the time when it is left. What is no time gives way to the stored one. */
function TimeField({ label, name, settings }: TimeFieldProps) {
  const { run } = useAction();
  const stored = settings[name];
  const save = (typed: string) => {
    const time = parseTime(typed);
    return time ? saying("Saved", actions.updateSettingsAction({ [name]: time })) : undefined;
  };
  const { text, write, leave } = useDraft(name, stored, run, save, "setting");
  return (
    <input
      className="field w-18 text-center tabular-nums"
      aria-label={label}
      autoComplete="off"
      maxLength={8}
      value={text}
      onFocus={(event) => event.target.select()}
      onChange={(event) => write(event.target.value)}
      onBlur={() => {
        if (text === stored) run(() => save(stored));
        leave();
      }}
      onKeyDown={(event) => isEnter(event) && event.currentTarget.blur()}
    />
  );
}

/** From Monday, which counts as 1. */
const DAYS = ["Mon", "Tue", "Wed", "Thu", "Fri", "Sat", "Sun"];

const withDay = (days: readonly number[], day: number) =>
  days.includes(day) ? days.filter((other) => other !== day) : [...days, day].sort();

function WorkDays({ stored }: { stored: number[] }) {
  const t = useTranslation();
  const { run } = useAction();
  // A quick second press builds on the days as they were last sent.
  const [days, show] = useOptimisticValue(stored);

  function press(day: number) {
    const workDays = withDay(days, day);
    run(() => {
      show(workDays);
      return actions.updateSettingsAction({ workDays }, { workDays: days });
    }, "Saved");
  }

  return (
    <div className="segmented max-sm:flex-1 *:max-sm:flex-1 *:max-sm:justify-center *:max-sm:px-0">
      {DAYS.map((name, index) => (
        <button
          key={name}
          type="button"
          aria-pressed={days.includes(index + 1)}
          onClick={() => press(index + 1)}
        >
          {t(name)}
        </button>
      ))}
    </div>
  );
}
