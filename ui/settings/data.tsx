"use client";

import { useState } from "react";
import { fmtShort } from "../../server/domain/date-words.ts";
import { fmtTime } from "../../server/domain/dates.ts";
import { listOf, type Translator } from "../../server/domain/translate.ts";
import type { ActionResult, DataCopy, DataSummary, LegacySummary } from "../../server/domain/types.ts";
import { actions } from "../actions.ts";
import { useAction } from "../shell/action.ts";
import { userAgrees } from "../shell/agreement.ts";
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
    replacesInAccount:
      "This deletes {0} from your account, with their sessions and reports, and puts an example workspace in their place. A copy is kept first: the Copies section on this page puts it back.",
    begins:
      "There are no tasks, projects or activities yet. This replaces the areas with an example workspace.",
    done: "Sample data loaded",
  },
  empty: {
    title: "Start empty?",
    confirmLabel: "Start empty",
    replaces:
      "This deletes {0} from this computer's data, with their sessions and reports, and goes back to the five default areas. A copy is kept first: the Copies section on this page puts it back.",
    replacesInAccount:
      "This deletes {0} from your account, with their sessions and reports, and goes back to the five default areas. A copy is kept first: the Copies section on this page puts it back.",
    begins: "There are no tasks, projects or activities yet. This goes back to the five default areas.",
    done: "Workspace cleared",
  },
};

const TO_ACCOUNT =
  "Move them into your account? This works on an account without projects or tasks, and replaces its areas with the ones from this computer. A copy stays on this computer.";
const TO_COMPUTER =
  "Copy everything in your account to this computer and sign out? It replaces what this computer keeps without an account (a copy of that stays next to it). Images agents saved on your other computers stay there. Your account keeps its data until you delete it.";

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
  return listOf(parts, t) || t.count(counts.areas, "area");
}

const copyTime = ({ at }: DataCopy, { language }: Translator) => `${fmtShort(at, language)}, ${fmtTime(at)}`;

/** What the user is about to do. */
type Step = { kind: "sample" | "empty" } | { kind: "restore" | "delete"; copy: DataCopy };

type Question = {
  title: string;
  text: string;
  confirmLabel: string;
  danger?: boolean;
  typed?: string;
  act: () => Promise<ActionResult>;
  /** Says that it's done, where the action's answer doesn't. */
  done?: string;
};

/** What is asked first, with the plan as it is now: that of the account, or this computer's. */
function questionOf(step: Step, summary: DataSummary, account: boolean, t: Translator): Question {
  const holdsData = summary.tasks + summary.projects + summary.events > 0;
  const held = copyContents(summary, t);
  if (!("copy" in step)) {
    const { title, confirmLabel, replaces, replacesInAccount, begins, done } = START_OVER[step.kind];
    return {
      title: t(title),
      text: holdsData ? t(account ? replacesInAccount : replaces, [held]) : t(begins),
      confirmLabel: t(confirmLabel),
      danger: true,
      typed: holdsData ? t("delete") : undefined,
      act: () => actions.resetDataAction(step.kind),
      done,
    };
  }
  const { id } = step.copy;
  const copy = [copyTime(step.copy, t), copyContents(step.copy, t)];
  if (step.kind === "delete") {
    return {
      title: t("Delete this copy?"),
      text: t("The copy from {0} ({1}) is deleted for good.", copy),
      confirmLabel: t("Delete copy"),
      danger: true,
      act: () => actions.deleteCopyAction(id),
    };
  }
  const replaces = t(
    account
      ? "It replaces what's in your account now ({0}) with the copy from {1} ({2})."
      : "It replaces what's in this computer's data now ({0}) with the copy from {1} ({2}).",
    [held, ...copy],
  );
  const isKept = t("What's there now is kept as a copy first, so this can be undone the same way.");
  return {
    title: t("Put this copy back?"),
    text: holdsData ? `${replaces} ${isKept}` : replaces,
    confirmLabel: t("Put back"),
    act: () => actions.restoreCopyAction(id),
  };
}

type Props = {
  /** Whether somebody is signed in. */
  account: boolean;
  desktop: boolean;
  legacy: LegacySummary | null;
  sessionsCount: number;
  summary: DataSummary;
  copies: DataCopy[];
};

export function DataSettings({ account, desktop, legacy, sessionsCount, summary, copies }: Props) {
  const t = useTranslation();
  const { pending, run } = useAction();
  const [step, setStep] = useState<Step | null>(null);
  const question = step && questionOf(step, summary, account, t);

  return (
    <>
      <SettingsSection
        note={t(
          account
            ? "Stored in your account, not on this computer. Images agents attach stay on the computer they were saved on. {0} sessions recorded so far."
            : "Stored on this computer, in Tavrenly's data folder. {0} sessions recorded so far.",
          [sessionsCount],
        )}
      >
        {legacy && legacy.tasks + legacy.projects > 0 && (
          <SettingsRow label={t("This computer")}>
            <span className="min-w-0 flex-1" title={legacy.file}>
              {t("{0} tasks and {1} projects kept here without an account", [legacy.tasks, legacy.projects])}
            </span>
            <Button
              disabled={pending}
              onClick={async () =>
                (await userAgrees(t(TO_ACCOUNT))) && run(() => actions.importLegacyAction())
              }
            >
              {t("Move to account")}
            </Button>
          </SettingsRow>
        )}
        {account && desktop && (
          <SettingsRow label={t("Your account")}>
            <span className="min-w-0 flex-1">{t("Keep it on this computer, without an account")}</span>
            <Button
              disabled={pending}
              onClick={async () =>
                (await userAgrees(t(TO_COMPUTER))) && run(() => actions.moveToThisComputerAction())
              }
            >
              {t("Move to this computer")}
            </Button>
          </SettingsRow>
        )}
        <SettingsRow label={t("Reset")}>
          <Button disabled={pending} onClick={() => setStep({ kind: "sample" })}>
            {t("Load sample data")}
          </Button>
          <Button disabled={pending} onClick={() => setStep({ kind: "empty" })}>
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
              <Button disabled={pending} onClick={() => setStep({ kind: "restore", copy })}>
                {t("Put back")}
              </Button>
              <Button
                variant="ghost"
                disabled={pending}
                aria-label={t("Delete the copy from {0}", [copyTime(copy, t)])}
                onClick={() => setStep({ kind: "delete", copy })}
              >
                {t("Delete")}
              </Button>
            </SettingsRow>
          ))}
        </SettingsSection>
      )}
      {question && (
        <ConfirmDialog
          title={question.title}
          confirmLabel={question.confirmLabel}
          danger={question.danger}
          typed={question.typed}
          onCancel={() => setStep(null)}
          onConfirm={() => {
            setStep(null);
            run(question.act, question.done);
          }}
        >
          {question.text}
        </ConfirmDialog>
      )}
    </>
  );
}
