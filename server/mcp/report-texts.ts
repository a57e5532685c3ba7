import { AGENT_LABEL } from "../domain/agents.ts";
import { isAnswers } from "../domain/sessions.ts";
import type { Attachment, DiffFile, Outcome, SessionDiff, SessionReport, Verdict } from "../domain/types.ts";
import { countOf, joined, onOneLine, stampText } from "./texts.ts";

// What agents handed back, for the next agent to read.

const OUTCOME_TEXT: Record<Outcome, string> = {
  done: "done",
  partial: "partly done",
  blocked: "blocked, needs the user",
};

const VERDICT_TEXT: Record<Verdict, string> = { met: "met", partly: "partly met", not_met: "not met" };

export const numbered = (items: readonly string[]) => items.map((item, index) => `${index + 1}. ${item}`);

export function reportText(report: SessionReport, heading = "Report"): string {
  const section = (title: string, lines: readonly string[]) => (lines.length > 0 ? [title, ...lines] : []);
  const bullets = (items: readonly string[]) => items.map((item) => `- ${item}`);
  const head = joined([
    heading,
    `session ${report.sessionId}`,
    AGENT_LABEL[report.agent],
    stampText(report.createdAt),
    OUTCOME_TEXT[report.outcome],
  ]);
  const criteria = report.criteria.map(({ text, verdict, note }) =>
    joined([`[${verdict ? VERDICT_TEXT[verdict] : "not answered"}] ${text}`, note]),
  );
  const links = report.links.map(({ label, url }) => (label === url ? url : `${label} (${url})`));
  const followUps = report.followUps.map(({ key, title }) => onOneLine(title ? `${key} ${title}` : key));
  const reply = isAnswers(report.changes ?? "")
    ? "The user answered your questions"
    : "The user asked for changes";
  return [
    head,
    `Summary: ${report.summary}`,
    ...section("Done when:", numbered(criteria)),
    ...section("Images:", bullets(report.images.map(imageText))),
    ...section("How to check:", numbered(report.verify)),
    ...(report.diff ? [diffText(report.diff)] : []),
    ...section("Questions for the user:", bullets(report.questions)),
    ...(links.length > 0 ? [`Links: ${links.join(", ")}`] : []),
    ...(followUps.length > 0 ? [`Follow-ups: ${followUps.join(", ")}`] : []),
    ...(report.details ? ["Details:", report.details] : []),
    ...(report.changes ? [`${reply} (${stampText(report.changesAt ?? "")}):`, report.changes] : []),
  ].join("\n");
}

const SHOWN_COMMITS = 10;
const SHOWN_FILES = 30;

export function diffText(diff: SessionDiff): string {
  if (diff.skipped) {
    const reason =
      diff.skipped === "asks" ? "Tavrenly doesn't read this folder on macOS" : "git wasn't there";
    return `Files changed: not known (${reason}).`;
  }
  const files = diff.files.length + diff.moreFiles;
  const commits = diff.commits.length + diff.moreCommits;
  const heading = "Files changed since the session started (from git):";
  if (files === 0 && commits === 0) return `${heading} none.`;

  const shown = diff.files.slice(0, SHOWN_FILES);
  const hidden = files - shown.length;
  const withCommits = commits > 0 ? `, ${countOf(commits, "commit")}` : "";
  const dirty = diff.dirtyAtStart ? " (the folder had uncommitted changes at the start, counted too)" : "";
  return [
    `${heading} ${countOf(files, "file")}, +${diff.added} −${diff.removed}${withCommits}${dirty}`,
    ...diff.commits.slice(0, SHOWN_COMMITS).map(({ sha, subject }) => `- commit ${sha} ${subject}`),
    ...shown.map(fileLine),
    ...(hidden > 0 ? [`- and ${countOf(hidden, "more file")}`] : []),
  ].join("\n");
}

function fileLine({ status, path, from, added, removed }: DiffFile): string {
  const lines = added === null ? "(binary)" : `+${added} −${removed ?? 0}`;
  return `- ${status} ${from ? `${from} → ` : ""}${path} ${lines}`;
}

export function reportCounts({ criteria, images, questions }: SessionReport): string {
  const met = criteria.filter(({ verdict }) => verdict === "met").length;
  const unanswered = criteria.filter(({ verdict }) => verdict === null).length;
  return joined([
    criteria.length > 0 && `${met} of ${countOf(criteria.length, "Done when item")} met`,
    unanswered > 0 && `${unanswered} not answered`,
    images.length > 0 && countOf(images.length, "image"),
    questions.length > 0 && countOf(questions.length, "question"),
  ]);
}

const MEGABYTE = 1024 * 1024;

/** "Login page", 1280×720 PNG, 245 KB */
export function imageText({ caption, width, height, mime, bytes }: Attachment): string {
  const size =
    bytes >= MEGABYTE ? `${(bytes / MEGABYTE).toFixed(1)} MB` : `${Math.max(1, Math.round(bytes / 1024))} KB`;
  const name = caption ? `"${caption}"` : "an image";
  const sides = width && height ? `${width}×${height} ` : "";
  return `${name}, ${sides}${mime.slice("image/".length).toUpperCase()}, ${size}`;
}
