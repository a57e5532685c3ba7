"use client";

import { useEffect, useRef, useState } from "react";
import { timeOf } from "../../server/domain/dates.ts";
import type { Area, EventOccurrence } from "../../server/domain/types.ts";
import { actions } from "../actions.ts";
import { useAction } from "../shell/action.ts";
import { ConfirmDialog } from "../shell/dialog.tsx";
import { useShellEvent } from "../shell/events.ts";
import { Icon } from "../shell/icons.tsx";
import { useTranslation } from "../shell/language.tsx";
import { takeFromLastPage, useNextPage } from "../shell/next-page.ts";
import { Button, toast } from "../shell/ui.tsx";
import { type ActivityValues, activityValues, endToSave, isChanged, summaryOf } from "./activity-values.ts";
import { Chip, dayAndTime, LengthMenu, Summary, WeeklyToggle } from "./chips.tsx";
import { DateField } from "./date-picker.tsx";
import { withTimeOfDay } from "./date-values.ts";
import { EntryDialog, goOnWith } from "./entry-dialog.tsx";

type ActivityEditorProps = {
  areas: readonly Area[];
  /** The one that the page shows now. */
  plan: string;
};

type Opened = {
  occurrence: EventOccurrence;
  /** As the last page left it. */
  values?: ActivityValues;
  plan: string;
  time: number;
};

const KEY = "tavrenly:activity";

/** The dialog for an activity that is in the calendar: one in the planner's layout. */
export function ActivityEditor({ areas, plan }: ActivityEditorProps) {
  const [opened, setOpened] = useState<Opened | null>(null);
  useShellEvent("ombrisk:activity", (occurrence) => setOpened({ occurrence, plan, time: Date.now() }));
  useEffect(() => setOpened(takeFromLastPage(KEY)), []);
  if (!opened) return null;
  return (
    <Editor
      key={opened.time}
      areas={areas}
      opened={opened}
      isGone={opened.plan !== plan}
      // An activity opened meanwhile stays.
      onClose={() => setOpened((current) => (current === opened ? null : current))}
    />
  );
}

type EditorProps = {
  areas: readonly Area[];
  opened: Opened;
  /** Its plan was replaced: another activity may have its number. */
  isGone: boolean;
  onClose: () => void;
};

function Editor({ areas, opened, isGone, onClose }: EditorProps) {
  const { occurrence } = opened;
  const t = useTranslation();
  const { run, pending } = useAction();
  const [values, setValues] = useState(() => opened.values ?? activityValues(occurrence));
  const [deleting, setDeleting] = useState(false);
  const titleField = useRef<HTMLInputElement>(null);
  const title = values.title.trim();
  const changed = isChanged(values, occurrence);
  // What is being saved arrives after the page, too.
  useNextPage(KEY, () => changed && !pending && { ...opened, values });

  function choose(changes: Partial<ActivityValues>, final = true) {
    setValues((now) => ({ ...now, ...changes }));
    if (final) goOnWith(titleField);
  }

  function save() {
    if (pending) return;
    if (isGone) return toast(t("That activity is no longer in the calendar"), "error");
    const end = endToSave(values, occurrence);
    if (!title) return toast(t("Give it a title first"), "error");
    if (!end) {
      return toast(t("That runs past midnight. An activity starts and ends on the same day."), "error");
    }
    if (!changed) return onClose();
    const { areaId, start, weekly } = values;
    run(
      async () => {
        const edit = { title, areaId, start, end, weekly };
        const answer = await actions.updateEventAction(
          occurrence.eventId,
          occurrence.start,
          edit,
          occurrence,
        );
        if (answer.ok) onClose();
        return answer;
      },
      t("Saved {0}", [title]),
    );
  }

  function remove() {
    setDeleting(false);
    if (isGone) return onClose();
    run(
      async () => {
        const answer = await actions.deleteEventAction(occurrence.eventId);
        if (answer.ok) onClose();
        return answer;
      },
      t("Deleted {0}", [occurrence.title]),
    );
  }

  return (
    <EntryDialog
      label={t("Activity")}
      caption={occurrence.weekly ? t("Weekly activity") : t("Activity")}
      width={560}
      areas={areas}
      areaId={values.areaId}
      onArea={(areaId) => choose({ areaId })}
      noArea={{ icon: "calendar", label: t("No area"), choice: t("No area") }}
      chevron
      aside={
        <Button variant="ghost" disabled={pending} onClick={() => setDeleting(true)}>
          <Icon name="trash" size={14} />
          {t("Delete")}
        </Button>
      }
      finish={{ label: t("Save"), disabled: pending || !changed || !title }}
      onFinish={save}
      onClose={onClose}
      staysOpen={values.title !== occurrence.title}
    >
      <input
        ref={titleField}
        className="w-full px-4 pt-3 pb-4 text-fg text-view outline-none"
        // biome-ignore lint/a11y/noAutofocus: it was opened to be written in
        autoFocus
        maxLength={200}
        autoComplete="off"
        aria-label={t("Activity title")}
        placeholder={t("Activity title")}
        value={values.title}
        onChange={(event) => setValues({ ...values, title: event.target.value })}
      />
      <div className="chips">
        <DateField
          clearable={false}
          value={values.start}
          onChange={(start, final) => {
            if (!start) return;
            choose(
              { start: timeOf(start) ? start : withTimeOfDay(start, timeOf(values.start) ?? "") },
              final,
            );
          }}
          trigger={<Chip icon={<Icon name="calendar" size={14} />}>{dayAndTime(values.start, t)}</Chip>}
        />
        <LengthMenu minutes={values.minutes} onChoose={(minutes) => choose({ minutes })} />
        <WeeklyToggle on={values.weekly} onChange={(weekly) => choose({ weekly })} />
      </div>
      <Summary>{summaryOf(values, occurrence.weekly, t)}</Summary>
      {deleting && (
        <ConfirmDialog
          danger
          title={t("Delete {0}?", [occurrence.title])}
          confirmLabel={t("Delete activity")}
          onConfirm={remove}
          onCancel={() => setDeleting(false)}
        >
          {occurrence.weekly
            ? t("It repeats every week. Every week's occurrence is removed from the calendar.")
            : t("It's removed from the calendar.")}
        </ConfirmDialog>
      )}
    </EntryDialog>
  );
}
