"use client";

import { useState } from "react";
import { fmtShort, fmtTime } from "../../server/domain/dates.ts";
import type { Translator } from "../../server/domain/translate.ts";
import type { ActionResult, DataCopy, DataSummary } from "../../server/domain/types.ts";
import { actions } from "../actions.ts";
import { useAction } from "../shell/action.ts";
import { ConfirmDialog } from "../shell/dialog.tsx";
import { useTranslation } from "../shell/language.tsx";
import { Button } from "../shell/ui.tsx";
import { SettingsRow, SettingsSection } from "./blocks.tsx";

const COPY_REASON_LABEL: Record<DataCopy["reason"], string> = {
  sample: "Before the sample data",
  empty: "Before starting empty",
  restore: "Before putting a copy back",
};

/** What is asked before a plan with data and before one without any. */
const START_OVER = {
  sample: {
    title: "Replace everything with the sample data?",
    confirmLabel: "Load sample data",
    replaces:
      "This deletes {0} from this computer's data, with their sessions and reports, and puts an example workspace in their place. A copy is kept first: the Copies section on this page puts it back.",
    begins:
      "There are no tasks, projects or activities yet. This replaces the areas with an example workspace.",
    done: "Sample data loaded",
  },
  empty: {
    title: "Start empty?",
    confirmLabel: "Start empty",
    replaces:
      "This deletes {0} from this computer's data, with their sessions and reports, and goes back to the five default areas. A copy is kept first: the Copies section on this page puts it back.",
    begins: "There are no tasks, projects or activities yet. This goes back to the five default areas.",
    done: "Workspace cleared",
  },
};

const COUNTED = [
  ["tasks", "task"],
  ["projects", "project"],
  ["events", "activity"],
] as const;

/** What a plan holds, in words. */
export function copyContents(counts: DataSummary, t: Translator): string {
  const parts = COUNTED.filter(([field]) => counts[field] > 0).map(([field, noun]) =>
    t.count(counts[field], noun),
  );
  const last = parts.pop();
  if (!last) return t.count(counts.areas, "area");
  return parts.length > 0 ? t("{0} and {1}", [parts.join(", "), last]) : last;
}

const copyTime = ({ at }: DataCopy, { language }: Translator) => `${fmtShort(at, language)}, ${fmtTime(at)}`;

/** A step that replaces or deletes data, with what the user is asked first. */
type Step = {
  title: string;
  text: string;
  confirmLabel: string;
  danger?: boolean;
  typed?: string;
  act: () => Promise<ActionResult>;
  /** Says that it's done, where the action's answer doesn't. */
  done?: string;
};

type Props = { sessionsCount: number; summary: DataSummary; copies: DataCopy[] };

export function DataSettings({ sessionsCount, summary, copies }: Props) {
  const t = useTranslation();
  const { pending, run } = useAction();
  const [step, setStep] = useState<Step | null>(null);
  const holdsData = summary.tasks + summary.projects + summary.events > 0;
  const held = copyContents(summary, t);

  const startOver = (kind: keyof typeof START_OVER): Step => {
    const { title, confirmLabel, replaces, begins, done } = START_OVER[kind];
    return {
      title: t(title),
      confirmLabel: t(confirmLabel),
      text: holdsData ? t(replaces, [held]) : t(begins),
      danger: true,
      typed: holdsData ? t("delete") : undefined,
      act: () => actions.resetDataAction(kind),
      done,
    };
  };
  const putBack = (copy: DataCopy): Step => ({
    title: t("Put this copy back?"),
    confirmLabel: t("Put back"),
    text: [
      t("It replaces what's in this computer's data now ({0}) with the copy from {1} ({2}).", [
        held,
        copyTime(copy, t),
        copyContents(copy, t),
      ]),
      holdsData && t("What's there now is kept as a copy first, so this can be undone the same way."),
    ]
      .filter(Boolean)
      .join(" "),
    act: () => actions.restoreCopyAction(copy.id),
  });
  const deleteCopy = (copy: DataCopy): Step => ({
    title: t("Delete this copy?"),
    confirmLabel: t("Delete copy"),
    danger: true,
    text: t("The copy from {0} ({1}) is deleted for good.", [copyTime(copy, t), copyContents(copy, t)]),
    act: () => actions.deleteCopyAction(copy.id),
  });

  return (
    <>
      <SettingsSection
        note={t("Stored on this computer, in Tavrenly's data folder. {0} sessions recorded so far.", [
          sessionsCount,
        ])}
      >
        <SettingsRow label={t("Reset")}>
          <Button disabled={pending} onClick={() => setStep(startOver("sample"))}>
            {t("Load sample data")}
          </Button>
          <Button disabled={pending} onClick={() => setStep(startOver("empty"))}>
            {t("Start empty")}
          </Button>
        </SettingsRow>
      </SettingsSection>
      {copies.length > 0 && (
        <SettingsSection
          title={t("Copies")}
          note={t(
            "Kept before starting over or putting a copy back, so that can be undone. The newest ten stay.",
          )}
        >
          {copies.map((copy) => (
            <SettingsRow key={copy.id} label={copyTime(copy, t)}>
              <span className="min-w-0 flex-1">
                {t(COPY_REASON_LABEL[copy.reason])}: {copyContents(copy, t)}
              </span>
              <Button disabled={pending} onClick={() => setStep(putBack(copy))}>
                {t("Put back")}
              </Button>
              <Button
                variant="ghost"
                disabled={pending}
                aria-label={t("Delete the copy from {0}", [copyTime(copy, t)])}
                onClick={() => setStep(deleteCopy(copy))}
              >
                {t("Delete")}
              </Button>
            </SettingsRow>
          ))}
        </SettingsSection>
      )}
      {step && (
        <ConfirmDialog
          title={step.title}
          confirmLabel={step.confirmLabel}
          danger={step.danger}
          typed={step.typed}
          onCancel={() => setStep(null)}
          onConfirm={() => {
            setStep(null);
            run(step.act, step.done);
          }}
        >
          {step.text}
        </ConfirmDialog>
      )}
    </>
  );
}
