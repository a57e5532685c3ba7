import { Fragment, type ReactNode } from "react";

/* The Markdown that people and agents write in descriptions and reports. Nothing but web addresses becomes markup. */

type Item = { at: number; text: string; depth: number };

export type Block =
  /** `at` is the line it starts on. */
  | { at: number; kind: "code" | "heading" | "quote"; text: string }
  | { at: number; kind: "bullets" | "numbers"; items: Item[] }
  | { at: number; kind: "paragraph"; lines: string[] };

// The dot takes all characters: other programs break lines with some that are no line ends here.
const FENCE = /^[ \t]*```/;
const HEADING = /^[ \t]*#{1,6}[ \t]+(.*)/s;
const TABLE = /^[ \t]*\|/;
const QUOTE = /^\s*>[ \t]?(.*)/s;
const BULLET = /^([ \t]*)[-*+][ \t]+(.*)/s;
const NUMBER = /^([ \t]*)\d+[.)][ \t]+(.*)/s;
const STARTS = [FENCE, HEADING, TABLE, QUOTE, BULLET, NUMBER];

const isBlank = (line: string) => line.trim() === "";
const startsBlock = (line: string) => STARTS.some((start) => start.test(line));

export function readBlocks(text: string): Block[] {
  const lines = text.replace(/\r\n?/g, "\n").split("\n");
  const blocks: Block[] = [];
  let at = 0;

  /** The lines from here on for which `goesOn` holds. */
  const take = (goesOn: (line: string) => boolean) => {
    const start = at;
    while (at < lines.length && goesOn(lines[at]!)) at++;
    return lines.slice(start, at);
  };

  while (at < lines.length) {
    const line = lines[at]!;
    const start = at;
    if (isBlank(line)) {
      at++;
    } else if (FENCE.test(line)) {
      at++;
      blocks.push({ at: start, kind: "code", text: take((inside) => !FENCE.test(inside)).join("\n") });
      at++;
    } else if (HEADING.test(line)) {
      at++;
      blocks.push({ at: start, kind: "heading", text: HEADING.exec(line)![1]! });
    } else if (TABLE.test(line)) {
      const rows = take((row) => TABLE.test(row)).map((row) => row.trim());
      blocks.push({ at: start, kind: "code", text: rows.join("\n") });
    } else if (QUOTE.test(line)) {
      const quoted = take((quote) => QUOTE.test(quote)).map((quote) => QUOTE.exec(quote)![1]!);
      blocks.push({ at: start, kind: "quote", text: quoted.join(" ") });
    } else if (BULLET.test(line) || NUMBER.test(line)) {
      const sign = BULLET.test(line) ? BULLET : NUMBER;
      const items: Item[] = [];
      take((row) => {
        const item = sign.exec(row);
        const goesOn = /^\s+\S/.test(row) && !startsBlock(row);
        if (item) items.push({ at, text: item[2]!, depth: depthOf(item[1]!) });
        else if (goesOn) items.at(-1)!.text += ` ${row.trim()}`;
        return item !== null || goesOn;
      });
      blocks.push({ at: start, kind: sign === BULLET ? "bullets" : "numbers", items });
    } else {
      at++;
      const rest = take((next) => !isBlank(next) && !startsBlock(next));
      blocks.push({ at: start, kind: "paragraph", lines: [line, ...rest].map((part) => part.trim()) });
    }
  }
  return blocks;
}

function depthOf(indent: string): number {
  return Math.min(3, Math.floor(indent.replaceAll("\t", "  ").length / 2));
}

/** The first that fits at the leftmost place wins, and nothing inside it is read again. */
const INLINE = new RegExp(
  [
    /`(?<code>[^`]+)`/,
    /\*\*(?<bold>[^*]+)\*\*/,
    /\[(?<label>[^\]]{1,300})\]\((?<address>https?:\/\/[^)\s]{1,2000})\)/,
    /(?<bare>https?:\/\/[^\s)<>]+[^\s)<>.,;:!?'"])/,
    /(?<![\w*])\*(?<starred>[^*\s][^*]*)\*(?![\w*])/,
    /(?<!\w)_(?<underscored>[^_\s][^_]*)_(?!\w)/,
  ]
    .map((pattern) => pattern.source)
    .join("|"),
  "g",
);

function Address({
  href,
  className = "",
  children,
}: {
  href: string;
  className?: string;
  children: ReactNode;
}) {
  return (
    <a href={href} target="_blank" rel="noreferrer" className={`link text-fg2 ${className}`}>
      {children}
    </a>
  );
}

function piece({
  code,
  bold,
  label,
  address,
  bare,
  starred,
  underscored,
}: Record<string, string | undefined>) {
  if (code) {
    return (
      <code className="rounded-mark bg-mark-tint px-1 py-px font-mono text-code wrap-anywhere">{code}</code>
    );
  }
  if (bold) return <strong className="font-semibold text-fg2">{bold}</strong>;
  if (address) return <Address href={address}>{label}</Address>;
  if (bare) {
    return (
      <Address href={bare} className="break-all">
        {bare}
      </Address>
    );
  }
  return <em>{starred ?? underscored}</em>;
}

/** Browsers take many seconds to find where its lines end as long as each letter's place depends on the next one. */
const LONG_PIECE = /(?<!\S)\S{1000}/;

/** One run of text, without a box of its own. */
export function InlineMarkdown({ text }: { text: string }) {
  const shown: ReactNode[] = [];
  let end = 0;
  for (const match of text.matchAll(INLINE)) {
    shown.push(text.slice(end, match.index), <Fragment key={match.index}>{piece(match.groups!)}</Fragment>);
    end = match.index + match[0].length;
  }
  shown.push(text.slice(end));
  return LONG_PIECE.test(text) ? <span className="[font-kerning:none]">{shown}</span> : shown;
}

/** A whole text. `breaks` shows the line breaks inside its paragraphs. */
export function Markdown({
  text,
  className = "text-control text-mut",
  breaks = false,
}: {
  text: string;
  className?: string;
  breaks?: boolean;
}) {
  return (
    <div className={`grid grid-cols-[minmax(0,1fr)] gap-2 wrap-break-word leading-relaxed ${className}`}>
      {readBlocks(text).map((block) => (
        <Fragment key={block.at}>{shownBlock(block, breaks)}</Fragment>
      ))}
    </div>
  );
}

function shownBlock(block: Block, breaks: boolean): ReactNode {
  switch (block.kind) {
    case "heading":
      return (
        <p className="pt-1 font-medium text-fg2">
          <InlineMarkdown text={block.text} />
        </p>
      );
    case "quote":
      return (
        <p className="border-line2 border-l-2 pl-3 text-mut">
          <InlineMarkdown text={block.text} />
        </p>
      );
    case "code":
      return (
        <pre className="overflow-x-auto rounded-control border border-line bg-raised px-2.5 py-2 font-mono text-code leading-[1.55]">
          {block.text}
        </pre>
      );
    case "paragraph":
      if (!breaks) {
        return (
          <p>
            <InlineMarkdown text={block.lines.join(" ")} />
          </p>
        );
      }
      return (
        <p>
          {block.lines.map((line, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: the lines have no other name and never move
            <Fragment key={index}>
              {index > 0 && <br />}
              <InlineMarkdown text={line} />
            </Fragment>
          ))}
        </p>
      );
    default: {
      const List = block.kind === "bullets" ? "ul" : "ol";
      return (
        <List className={block.kind === "bullets" ? "list-disc pl-4" : "list-decimal pl-5"}>
          {block.items.map((item) => (
            <li key={item.at} style={{ marginLeft: 16 * item.depth }}>
              <InlineMarkdown text={item.text} />
            </li>
          ))}
        </List>
      );
    }
  }
}
