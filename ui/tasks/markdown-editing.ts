import { defaultKeymap, history, historyKeymap } from "@codemirror/commands";
import {
  deleteMarkupBackward,
  insertNewlineContinueMarkupCommand,
  markdown,
  markdownLanguage,
} from "@codemirror/lang-markdown";
import { HighlightStyle, syntaxHighlighting } from "@codemirror/language";
import {
  Annotation,
  Compartment,
  EditorSelection,
  Prec,
  type StateCommand,
  Transaction,
} from "@codemirror/state";
import { EditorView, keymap, placeholder } from "@codemirror/view";
import { tags } from "@lezer/highlight";
import { editsBetween } from "../../server/domain/text-changes.ts";
import { openLinks, showLiveMarks } from "./live-marks.ts";

/* The editor behind `MarkdownEditor`: large, so pages load it apart. */

export type Wording = { label: string; placeholder?: string; linkTitle: string };

type EditorOptions = {
  text: string;
  wording: Wording;
  onChange: (text: string) => void;
  onBlur: () => void;
};

const listKeys = [
  // Enter in an empty item ends the list. By itself the editor would first set a list of one item apart.
  { key: "Enter", run: insertNewlineContinueMarkupCommand({ nonTightLists: false }) },
  { key: "Backspace", run: deleteMarkupBackward },
];

export type Editor = ReturnType<typeof startEditor>;

/** The owner has this text already. */
const fromOwner = Annotation.define<boolean>();

export function startEditor(parent: HTMLElement, { text, wording, onChange, onBlur }: EditorOptions) {
  const worded = new Compartment();
  const view = new EditorView({
    parent,
    doc: text,
    extensions: [
      history(),
      keymap.of([
        { key: "Mod-b", run: wrapWith("**"), stopPropagation: true },
        { key: "Mod-i", run: wrapWith("*"), stopPropagation: true },
        ...historyKeymap,
        // The form around the editor is sent with it.
        ...defaultKeymap.filter(({ key }) => key !== "Mod-Enter"),
      ]),
      Prec.high(keymap.of(listKeys)),
      markdown({ base: markdownLanguage, completeHTMLTags: false, addKeymap: false }),
      syntaxHighlighting(highlights),
      worded.of(inWords(wording)),
      look,
      EditorView.lineWrapping,
      openLinks,
      EditorView.updateListener.of((update) => {
        const typed = update.transactions.some((part) => part.docChanged && !part.annotation(fromOwner));
        if (typed) onChange(update.state.doc.toString());
        if (update.focusChanged && !update.view.hasFocus) onBlur();
      }),
    ],
  });
  return {
    focusEnd() {
      view.focus();
      view.dispatch({ selection: EditorSelection.cursor(view.state.doc.length) });
    },
    setText(next: string) {
      const [old, text] = [view.state.doc.toString(), next.replace(/\r\n?/g, "\n")];
      if (old === text) return;
      const { selection } = view.state;
      const { to } = selection.main;
      const startsLine = to < old.length && (to === 0 || old[to - 1] === "\n");
      const changes = view.state.changes(editsBetween(old, text));
      view.dispatch({
        changes,
        // The cursor stays at its words: after a line that comes before them, before what follows the last.
        selection: selection.map(changes, startsLine ? 1 : -1),
        annotations: [fromOwner.of(true), Transaction.addToHistory.of(false)],
      });
    },
    setWording(next: Wording) {
      if (next !== wording) view.dispatch({ effects: worded.reconfigure(inWords(next)) });
      wording = next;
    },
    destroy: () => view.destroy(),
  };
}

const inWords = ({ label, placeholder: empty, linkTitle }: Wording) => [
  showLiveMarks(linkTitle),
  EditorView.contentAttributes.of({ "aria-label": label, "aria-multiline": "true" }),
  empty ? placeholder(empty) : [],
];

const wrapWith =
  (mark: string): StateCommand =>
  ({ state, dispatch }) => {
    const changes = state.changeByRange(({ from, to }) => ({
      changes: [
        { from, insert: mark },
        { from: to, insert: mark },
      ],
      range: EditorSelection.range(from + mark.length, to + mark.length),
    }));
    dispatch(state.update(changes, { userEvent: "input", scrollIntoView: true }));
    return true;
  };

const highlights = HighlightStyle.define([
  { tag: tags.heading, fontWeight: "500", color: "var(--fg2)" },
  { tag: tags.strong, fontWeight: "600", color: "var(--fg2)" },
  { tag: tags.emphasis, fontStyle: "italic" },
  { tag: tags.processingInstruction, color: "var(--dim)" },
]);

const mono = { fontFamily: "var(--font-mono)", fontSize: "var(--text-code)" };

const look = EditorView.theme({
  "&": { color: "inherit", background: "none" },
  "&.cm-focused": { outline: "none" },
  ".cm-scroller": { fontFamily: "inherit", lineHeight: "inherit", overflow: "visible" },
  ".cm-content": { padding: "0", caretColor: "var(--fg)" },
  ".cm-line": { padding: "0" },
  ".cm-placeholder": { color: "var(--dim)" },
  ".md-code": {
    ...mono,
    padding: "1px 4px",
    borderRadius: "var(--radius-mark)",
    background: "var(--mark-tint)",
  },
  ".md-code-line": { ...mono, paddingLeft: "12px", background: "var(--fill)" },
  ".md-quote-line": { paddingLeft: "12px", boxShadow: "inset 2px 0 var(--line2)", color: "var(--mut)" },
  ".md-bullet": { display: "inline-block", width: "0.6em", color: "var(--dim)" },
  ".md-link": {
    textDecoration: "underline",
    textDecorationColor: "var(--faint)",
    textUnderlineOffset: "3px",
    color: "var(--fg2)",
  },
});
