import { markdown, markdownLanguage } from "@codemirror/lang-markdown";
import { ensureSyntaxTree } from "@codemirror/language";
import { EditorState } from "@codemirror/state";
import { expect, test } from "vitest";
import { addressAt, editedLines, liveMarks } from "./live-marks.ts";

function written(doc: string, cursor = 0) {
  const state = EditorState.create({
    doc,
    selection: { anchor: cursor },
    extensions: markdown({ base: markdownLanguage }),
  });
  // On a busy machine the first reading stops halfway.
  ensureSyntaxTree(state, doc.length, 10_000);
  return state.update({}).state;
}

/** The text without what is hidden, a dot for each widget. */
function shown(doc: string, cursor?: number) {
  const state = written(doc, cursor);
  const all = { from: 0, to: doc.length };
  let text = "";
  let end = 0;
  liveMarks(state, [all], editedLines(state, cursor !== undefined), "").between(
    0,
    doc.length,
    (from, to, mark) => {
      if (mark.spec.class || from === to) return;
      text += doc.slice(end, from) + (mark.spec.widget ? "•" : "");
      end = to;
    },
  );
  return text + doc.slice(end);
}

test("marks are hidden, and what only looks like one isn't", () => {
  const cases = {
    "## Plan": "Plan",
    "**Ship** _it_ `now`": "Ship it now",
    "> one\n> two": "one\ntwo",
    "- one\n* two": "• one\n• two",
    "1. one": "1. one",
    '[notes](https://example.com "all") here': "notes here",
    "[x] done, list[0] and [later]": "[x] done, list[0] and [later]",
    "Title\n---": "Title\n---",
    "```\n**code**\n```": "```\n**code**\n```",
  };
  for (const [doc, text] of Object.entries(cases)) expect(shown(doc), doc).toBe(text);
});

test("the line being written shows its marks", () => {
  expect(shown("# One\n# Two\n# Three", 7)).toBe("One\n# Two\nThree");
});

test("a link leads to its web address, also from its words", () => {
  const doc = "[notes](https://a.pl/b) https://c.pl, [mail](mailto:me@d.pl) and text";
  const at = (words: string) => addressAt(written(doc), doc.indexOf(words) + 1);
  expect([at("notes"), at("c.pl"), at("mail]"), at("text")]).toEqual([
    "https://a.pl/b",
    "https://c.pl",
    null,
    null,
  ]);
});
