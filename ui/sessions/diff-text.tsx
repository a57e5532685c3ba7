import { memo } from "react";
import { useTranslation } from "../shell/language.tsx";
import { cx } from "../shell/ui.tsx";
import { SourceText } from "./source-text.tsx";

type Look = "file" | "meta" | "hunk" | "added" | "removed" | "context";

/** Lines that follow each other and look alike, or one long line. */
type Stretch = { at: number; look: Look; text: string; isLong: boolean };

const MOST_LINES = 5000;
const LONG = 1000;

const META = /^(?:\+\+\+|---|index |new file|deleted file|similarity |rename |old mode|new mode|Binary)/;

/** Inside a hunk only the first character counts: a removed comment may begin with two more dashes. */
function lookOf(line: string, inHunk: boolean): Look {
  if (line.startsWith("diff --git ")) return "file";
  if (!inHunk && META.test(line)) return "meta";
  if (line.startsWith("@@")) return "hunk";
  if (line.startsWith("+")) return "added";
  return line.startsWith("-") ? "removed" : "context";
}

function stretchesOf(lines: readonly string[]): Stretch[] {
  const stretches: Stretch[] = [];
  let inHunk = false;
  for (const [at, line] of lines.entries()) {
    const look = lookOf(line, inHunk);
    inHunk = look === "hunk" || (inHunk && look !== "file");
    const isLong = line.length > LONG;
    // An empty line keeps its height.
    const text = line || " ";
    const last = stretches.at(-1);
    if (last?.look === look && look !== "file" && !last.isLong && !isLong) last.text += `\n${text}`;
    else stretches.push({ at, look, text, isLong });
  }
  return stretches;
}

const LOOKS: Record<Look, string> = {
  file: "sticky top-0 border-line border-y bg-strip py-1 font-medium text-fg not-first:mt-3 first:border-t-0",
  meta: "text-dim",
  hunk: "mt-1 text-mut2",
  added: "bg-mark-tint text-fg shadow-[inset_2px_0_var(--mut)]",
  removed: "bg-hover text-dim shadow-[inset_2px_0_var(--faint)]",
  context: "text-mut",
};

/**
 * The browser works through the whole of a line at every step of scrolling, however little of it is in sight. In
 * pieces, it leaves out those that aren't.
 */
function LongLine({ text }: { text: string }) {
  return text.match(/.{1,1000}/gsu)!.map((piece, index) => (
    <span
      // biome-ignore lint/suspicious/noArrayIndexKey: the pieces have no other name and never move
      key={index}
      className="inline-block h-[18px] align-top [contain-intrinsic-size:auto_1000ch_18px] [content-visibility:auto]"
    >
      <SourceText text={piece} />
    </span>
  ));
}

const figure = (count: number, language: string) => count.toLocaleString(language);

/** A patch as git prints it. */
export const DiffText = memo(function DiffText({ text }: { text: string }) {
  const t = useTranslation();
  const lines = text.split(/\r?\n/);
  if (lines.at(-1) === "") lines.pop();
  return (
    <>
      <div className="mt-2 max-h-[420px] overflow-auto rounded-control border border-line">
        <div className="w-max min-w-full whitespace-pre pb-1 font-mono text-code leading-[18px] [tab-size:4]">
          {stretchesOf(lines.slice(0, MOST_LINES)).map(({ at, look, text, isLong }) => (
            <div key={at} className={cx("px-2.5", LOOKS[look])}>
              {isLong ? <LongLine text={text} /> : <SourceText text={text} />}
            </div>
          ))}
        </div>
      </div>
      {lines.length > MOST_LINES && (
        <p className="hint mt-2">
          {t("Showing the first {0} of {1} lines.", [
            figure(MOST_LINES, t.language),
            figure(lines.length, t.language),
          ])}
        </p>
      )}
    </>
  );
});
