// biome-ignore-all lint/suspicious/noArrayIndexKey: a report never changes, and an agent may repeat itself
import Link from "next/link";
import { useState } from "react";
import { ANSWERS_HEADING, isAnswers, OUTCOME_LABEL, VERDICT_LABEL } from "../../server/domain/sessions.ts";
import type { AgentPlan, Criterion, SessionReport as Report, ReportLink } from "../../server/domain/types.ts";
import { useNow } from "../shell/clock.tsx";
import { Icon, StatusIcon, VerdictIcon } from "../shell/icons.tsx";
import { useTranslation } from "../shell/language.tsx";
import { InlineMarkdown, Markdown } from "../shell/markdown.tsx";
import { cx } from "../shell/ui.tsx";
import { DiffPanel } from "./diff-panel.tsx";
import { Gallery } from "./gallery.tsx";
import { ReportSection } from "./report-section.tsx";
import { longWhen } from "./sentences.ts";

type ReportProps = { report: Report /** Those to show. */; criteria: Criterion[] };

/**
 * What an agent said when it handed its task back. While it works on the user's answer, that stands first and the
 * report is folded. Whoever shows several gives each its id as key.
 */
export function SessionReport({ report, criteria, working }: ReportProps & { working: boolean }) {
  const t = useTranslation();
  const [open, setOpen] = useState(false);
  if (!working) return <ReportBody report={report} criteria={criteria} />;
  return (
    <>
      <ChangesNote report={report} />
      <button type="button" className="fold" aria-expanded={open} onClick={() => setOpen(!open)}>
        <Icon name={open ? "chevronDown" : "chevronRight"} size={12} />
        {t("The report from {0}", [t.date(report.createdAt, "d MMM HH:mm")])}
      </button>
      {open && <ReportBody report={report} criteria={criteria} hideChanges />}
    </>
  );
}

function ReportBody({ report, criteria, hideChanges }: ReportProps & { hideChanges?: boolean }) {
  const t = useTranslation();
  const { outcome, summary, images, questions, verify, diff, details } = report;
  const met = criteria.filter(({ verdict }) => verdict === "met").length;
  return (
    <>
      <p className="mt-1.5 whitespace-pre-line wrap-break-word">
        {outcome !== "done" && <span className="tag mr-1.5">{t(OUTCOME_LABEL[outcome])}</span>}
        {summary}
      </p>
      {criteria.length > 0 && (
        <ReportSection title={t("Done when")} aside={t("{0} of {1} met", [met, criteria.length])}>
          <ul>
            {criteria.map((criterion, index) => (
              <CriterionRow key={index} criterion={criterion} />
            ))}
          </ul>
        </ReportSection>
      )}
      <Gallery images={images} />
      {questions.length > 0 && (
        <ReportSection title={questions.length === 1 ? t("Question for you") : t("Questions for you")}>
          <ul>
            {questions.map((question, index) => (
              <li key={index} className="check-item">
                <Icon name="help" size={14} />
                <p className="min-w-0 wrap-break-word">
                  <InlineMarkdown text={question} />
                </p>
              </li>
            ))}
          </ul>
        </ReportSection>
      )}
      {verify.length > 0 && (
        <ReportSection title={t("How to check it")}>
          <ol>
            {verify.map((step, index) => (
              <li key={index} className="grid grid-cols-[24px_minmax(0,1fr)] py-0.5 wrap-break-word">
                <span className="text-mut2">{index + 1}</span>
                <p>
                  <InlineMarkdown text={step} />
                </p>
              </li>
            ))}
          </ol>
        </ReportSection>
      )}
      {diff && <DiffPanel diff={diff} />}
      {details && <Details text={details} />}
      <Links report={report} />
      {!hideChanges && <ChangesNote report={report} />}
    </>
  );
}

function CriterionRow({ criterion: { text, verdict, note } }: { criterion: Criterion }) {
  const t = useTranslation();
  const label = verdict ? t(VERDICT_LABEL[verdict]) : t("Not answered");
  return (
    <li className="check-item" title={label}>
      <VerdictIcon verdict={verdict ?? "unanswered"} />
      <div className="min-w-0 wrap-break-word">
        <p className={verdict === "met" ? "text-fg2" : "text-fg3"}>{text}</p>
        {(note || !verdict) && <p className="note">{note ? <InlineMarkdown text={note} /> : label}</p>}
      </div>
    </li>
  );
}

const isLong = (text: string) => text.length > 600 || text.split("\n").length > 10;

/** More than a folded text shows. All of it can be a hundred times as long, and would hold up the pane. */
const FOLDED = 2_000;

function Details({ text }: { text: string }) {
  const t = useTranslation();
  const [expanded, setExpanded] = useState(false);
  const long = isLong(text);
  const folded = long && !expanded;
  return (
    <ReportSection title={t("Details")}>
      <div
        className={cx(
          folded && "max-h-[150px] overflow-hidden [mask-image:linear-gradient(black_90px,transparent)]",
        )}
      >
        <Markdown text={folded ? text.slice(0, FOLDED) : text} />
      </div>
      {long && (
        <button type="button" className="fold mt-0" onClick={() => setExpanded(!expanded)}>
          {expanded ? t("Show less") : t("Show all")}
        </button>
      )}
    </ReportSection>
  );
}

function Links({ report: { links, followUps } }: { report: Report }) {
  const t = useTranslation();
  if (links.length + followUps.length === 0) return null;
  return (
    <ul className="mt-4 flex flex-wrap gap-1.5">
      {links.map((link, index) => (
        <li key={index} className="max-w-full">
          <LinkChip link={link} />
        </li>
      ))}
      {followUps.map(({ key, title, href }) => (
        <li key={key} className="max-w-full">
          {href ? (
            <Link href={href} prefetch={false} className="chip" title={t("Follow-up task")}>
              <Icon name="plus" size={14} />
              <span className="key">{key}</span>
              <span className="truncate">{title}</span>
            </Link>
          ) : (
            <span className="chip key">{key}</span>
          )}
        </li>
      ))}
    </ul>
  );
}

/** Only a web address can be opened: an agent may name anything. */
function LinkChip({ link: { label, url } }: { link: ReportLink }) {
  if (/^https?:\/\//i.test(url)) {
    return (
      <a href={url} target="_blank" rel="noreferrer" className="chip" title={url}>
        <Icon name="external" size={14} />
        <span className="truncate">{label}</span>
      </a>
    );
  }
  return (
    <span className="chip" title={url}>
      <Icon name="link" size={14} />
      <span className="truncate">{label === url ? url : `${label} · ${url}`}</span>
    </span>
  );
}

/** What the user sent back. */
function ChangesNote({ report: { changes, changesAt } }: { report: Report }) {
  const t = useTranslation();
  if (!changes) return null;
  const answered = isAnswers(changes);
  return (
    <section className="quote">
      <p className="flex items-center gap-1.5 text-caption text-mut2">
        <Icon name="user" size={12} />
        {answered ? t("You answered its questions") : t("You asked for changes")}
        {changesAt && ` · ${t.date(changesAt, "d MMM HH:mm")}`}
      </p>
      <p className="whitespace-pre-wrap wrap-break-word">
        {answered ? changes.slice(ANSWERS_HEADING.length).trim() : changes}
      </p>
    </section>
  );
}

/** What a running session said it would do. */
export function SessionPlan({ plan: { steps, at } }: { plan: AgentPlan }) {
  const t = useTranslation();
  const now = useNow();
  const done = steps.filter((step) => step.done).length;
  return (
    <ReportSection
      title={t("Plan")}
      aside={t("{0} of {1} done · {2}", [done, steps.length, longWhen(at, now, t)])}
    >
      <ul>
        {steps.map((step, index) => (
          <li key={index} className={cx("check-item", step.done && "text-dim")}>
            <StatusIcon status={step.done ? "done" : "todo"} />
            <span className={cx("min-w-0 wrap-break-word", step.done && "line-through decoration-faint")}>
              {step.text}
            </span>
          </li>
        ))}
      </ul>
    </ReportSection>
  );
}
