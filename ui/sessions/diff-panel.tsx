/*
 * Shows what a session changed in its folder: totals in the heading, then commits, then files, and
 * the patch on request. The lists in a SessionDiff may be cut short; moreFiles and moreCommits say
 * by how much, and the totals add them back. The patch text isn't part of that object: it is
 * fetched by patchId when the user opens it and kept in the state of the file list. Paths go
 * through SourceText and withTurnsNamed, so that characters which change the direction of text
 * show up by name.
 */
import { useState } from "react";
import type { Noun } from "../../server/domain/polish/index.ts";
import type { Translator } from "../../server/domain/translate.ts";
import type { DiffFile, SessionDiff } from "../../server/domain/types.ts";
import { useTranslation } from "../shell/language.tsx";
import { Button } from "../shell/ui.tsx";
import { DiffText } from "./diff-text.tsx";
import { ReportSection } from "./report-section.tsx";
import { SourceText, withTurnsNamed } from "./source-text.tsx";

/**
 * With 8 files all are shown and there is no button; with 9, the first 8 are shown and the button
 * offers all 9.
 */
const FEW_FILES = 8;

/**
 * Looked up by the value of diff.skipped, so a new reason for skipping needs its text here.
 */
const SKIPPED = /* translated */ {
  asks: "No diff: Tavrenly doesn't read folders in Desktop, Documents, Downloads or a cloud drive, where macOS asks first.",
  git: "No diff: git wasn't there to compare the folder with.",
};

/** As git writes them. */
const LETTER = /* not translated */ { added: "A", modified: "M", deleted: "D", renamed: "R", untracked: "N" };

/**
 * The Record type demands a text for each status: adding one to DiffFile without a text here
 * doesn't compile.
 */
const FILE_STATUS: Record<DiffFile["status"], string> = /* translated */ {
  added: "Added",
  modified: "Changed",
  deleted: "Deleted",
  renamed: "Renamed",
  untracked: "New, not tracked by git",
};

/** 1,234 files */
const counted = (count: number, noun: Noun, t: Translator) =>
  t.count(count, noun).replace(String(count), count.toLocaleString(t.language));

/**
 * With 8 files listed, 4 more left out, 1200 lines added, 30 removed and no commits, English reads
 * "12 files · +1,200 −30". The line counts come from the diff itself: a sum over the listed files
 * would miss those left out.
 */
function totalsOf(diff: SessionDiff, t: Translator): string {
  const files = diff.files.length + diff.moreFiles;
  const commits = diff.commits.length + diff.moreCommits;
  const [added, removed] = [diff.added, diff.removed].map((lines) => lines.toLocaleString(t.language));
  const parts = [counted(files, "file", t)];
  // Commits may leave no file changed in the end; line counts would then say nothing.
  if (files > 0) parts.push(`+${added} −${removed}`);
  if (commits > 0) parts.push(counted(commits, "commit", t));
  return parts.join(" · ");
}

/** What a session changed in its folder. */
export function DiffPanel({ diff }: { diff: SessionDiff }) {
  const t = useTranslation();
  const isEmpty = diff.files.length === 0 && diff.commits.length === 0;
  // False for a skipped or an empty diff, so the heading has no totals and the remark below speaks
  // alone.
  const totals = !diff.skipped && !isEmpty && t("since the session started · {0}", [totalsOf(diff, t)]);
  return (
    <ReportSection title={t("Files changed")} aside={totals}>
      {diff.skipped ? (
        <Remark>{t(SKIPPED[diff.skipped])}</Remark>
      ) : (
        <>
          {isEmpty && <Remark>{t("Nothing changed in git since the session started.")}</Remark>}
          {diff.dirtyAtStart && (
            <Remark>
              {t(
                "The folder already had changes that weren't committed when the session started: they count here too.",
              )}
            </Remark>
          )}
          <Commits diff={diff} />
          <Files diff={diff} />
        </>
      )}
    </ReportSection>
  );
}

const Remark = ({ children }: { children: string }) => (
  <p className="mb-1 text-control text-mut">{children}</p>
);

function Commits({ diff: { commits, moreCommits } }: { diff: SessionDiff }) {
  const t = useTranslation();
  // The line on older commits stands in the same list, so it too appears only if at least one
  // commit is listed.
  if (commits.length === 0) return null;
  return (
    <ul className="mb-1.5">
      {commits.map(({ sha, subject }) => (
        <li key={sha} className="flex h-small items-center gap-2.5">
          <span className="key">{sha}</span>
          <span className="truncate text-control" title={subject}>
            {subject}
          </span>
        </li>
      ))}
      {moreCommits > 0 && (
        <li className="hint leading-6">{t("and {0}", [counted(moreCommits, "older commit", t)])}</li>
      )}
    </ul>
  );
}

/**
 * Only a loaded patch is an object, so its type alone tells that the diff is open, even if its
 * text is empty.
 */
type Patch = "closed" | "loading" | "elsewhere" | { text: string };

/** Whatever else is answered, the patch isn't on this computer. */
async function fetchPatch(id: string): Promise<Patch> {
  // A refused request doesn't make fetch throw, so response.ok has to be checked as well. The body
  // is awaited inside the try, so a connection that breaks off halfway also ends in "elsewhere".
  try {
    const response = await fetch(`/api/diffs/${id}`);
    return response.ok ? { text: await response.text() } : "elsewhere";
  } catch {
    return "elsewhere";
  }
}

function Files({ diff: { files, moreFiles, patchId, truncated } }: { diff: SessionDiff }) {
  const t = useTranslation();
  const [expanded, setExpanded] = useState(false);
  const [patch, setPatch] = useState<Patch>("closed");
  const isOpen = typeof patch === "object";

  async function togglePatch() {
    // Closing drops the text, and opening again fetches it anew.
    if (isOpen || !patchId) return setPatch("closed");
    // Disables the button, so no second request starts while one is under way. If the result is
    // "elsewhere", the button goes away and a remark takes its place.
    setPatch("loading");
    setPatch(await fetchPatch(patchId));
  }

  return (
    <>
      <ul>
        {files.slice(0, expanded ? files.length : FEW_FILES).map((file) => (
          <FileRow key={file.path} file={file} />
        ))}
      </ul>
      <div className="mt-2 flex flex-wrap items-center gap-2 empty:hidden">
        {files.length > FEW_FILES && (
          <Button size="sm" aria-expanded={expanded} onClick={() => setExpanded(!expanded)}>
            {expanded ? t("Show fewer") : t("Show all {0} files", [files.length])}
          </Button>
        )}
        {expanded && moreFiles > 0 && (
          <span className="hint">{t("and {0}", [counted(moreFiles, "more file", t)])}</span>
        )}
        {patchId && patch !== "elsewhere" && (
          <Button size="sm" disabled={patch === "loading"} onClick={togglePatch}>
            {isOpen ? t("Hide the diff") : patch === "loading" ? t("Loading the diff…") : t("Show the diff")}
          </Button>
        )}
      </div>
      {patch === "elsewhere" && (
        <p className="mt-2 text-control text-mut">
          {t("The diff itself stays on the computer the session ran on. Open Tavrenly there to see it.")}
        </p>
      )}
      {isOpen && (
        <>
          <DiffText text={patch.text} />
          {truncated && (
            <p className="hint mt-2 whitespace-normal">
              {t("The diff was longer than Tavrenly keeps (1 MB), so it's cut short.")}
            </p>
          )}
        </>
      )}
    </>
  );
}

/** Of a path that is too long for its row, the file's name stays. */
function FileRow({ file: { path, from, status, added, removed } }: { file: DiffFile }) {
  const t = useTranslation();
  const shown = from ? `${from} → ${path}` : path;
  // Splits the path after its last slash: "src/ui/a.ts" gives 7, so "src/ui/" and "a.ts". Without
  // a slash, -1 + 1 gives 0 and the first part is empty. A renamed file isn't split, since two
  // paths stand in its row.
  const nameAt = from ? 0 : path.lastIndexOf("/") + 1;
  // The folder part has a huge shrink factor, so it gives up its width long before the file's name
  // is cut. Null in added marks a binary file; null in removed alone is shown as 0.
  return (
    <li className="flex h-small items-center gap-2.5 font-mono text-code text-fg3">
      <span className="w-2 flex-none text-mut2" title={t(FILE_STATUS[status])}>
        {LETTER[status]}
      </span>
      <span className="flex min-w-0 flex-1" title={withTurnsNamed(shown)}>
        <span className="shrink-[9999] truncate text-mut2">
          <SourceText text={shown.slice(0, nameAt)} />
        </span>
        <span className="truncate">
          <SourceText text={shown.slice(nameAt)} />
        </span>
      </span>
      <span className="flex-none text-mut2 tabular-nums">
        {added === null ? t("binary") : `+${added} −${removed ?? 0}`}
      </span>
    </li>
  );
}
