import { syntaxTree } from "@codemirror/language";
import type { EditorState, Range } from "@codemirror/state";
import {
  Decoration,
  type DecorationSet,
  EditorView,
  ViewPlugin,
  type ViewUpdate,
  WidgetType,
} from "@codemirror/view";

/* Markdown that shows its marks only where it is being written. */

type SyntaxNode = ReturnType<ReturnType<typeof syntaxTree>["resolveInner"]>;

class Bullet extends WidgetType {
  override toDOM() {
    const dot = document.createElement("span");
    dot.className = "md-bullet";
    dot.textContent = "•";
    return dot;
  }
  override eq() {
    return true;
  }
}

const hidden = Decoration.replace({});
const bullet = Decoration.replace({ widget: new Bullet() });
const code = Decoration.mark({ class: "md-code" });
const codeLine = Decoration.line({ class: "md-code-line" });
const quoteLine = Decoration.line({ class: "md-quote-line" });

const isWebAddress = (address: string) => /^https?:\/\//i.test(address);

/** Square brackets alone make no link. */
const addressOf = (node: SyntaxNode) => (node.name === "Link" ? node.getChild("URL") : null);

type Span = { from: number; to: number };

/** The lines being written. */
export function editedLines({ doc, selection }: EditorState, focused: boolean): Span[] {
  if (!focused) return [];
  return selection.ranges.map(({ from, to }) => ({ from: doc.lineAt(from).from, to: doc.lineAt(to).to }));
}

export function liveMarks(
  state: EditorState,
  ranges: readonly Span[],
  edited: readonly Span[],
  linkTitle: string,
): DecorationSet {
  const { doc } = state;
  const found: Range<Decoration>[] = [];
  const link = Decoration.mark({ class: "md-link", attributes: { title: linkTitle } });

  const hide = ({ from, to }: Span, how = hidden) => {
    if (!edited.some((lines) => lines.from <= from && from <= lines.to)) found.push(how.range(from, to));
  };
  const lines = (node: Span, within: Span, how: Decoration) => {
    const last = Math.min(node.to, within.to);
    for (let at = Math.max(node.from, within.from); at <= last; at = doc.lineAt(at).to + 1) {
      found.push(how.range(doc.lineAt(at).from));
    }
  };

  for (const range of ranges) {
    syntaxTree(state).iterate({
      ...range,
      enter({ name, from, to, node }) {
        const parent = node.parent;
        switch (name) {
          case "HeaderMark":
          case "QuoteMark":
            // The line under a heading of the other kind stays: it reads as a rule.
            if (!/[#>]/.test(doc.sliceString(from, from + 1))) return;
            return hide({ from, to: doc.sliceString(to, to + 1) === " " ? to + 1 : to });
          case "EmphasisMark":
            return hide(node);
          case "InlineCode":
            return void found.push(code.range(from, to));
          case "CodeMark":
            return parent?.name === "InlineCode" ? hide(node) : undefined;
          case "FencedCode":
            return lines(node, range, codeLine);
          case "Blockquote":
            return lines(node, range, quoteLine);
          case "ListMark":
            return parent?.parent?.name === "BulletList" ? hide(node, bullet) : undefined;
          case "Link":
            return addressOf(node) ? void found.push(link.range(from, to)) : undefined;
          case "LinkMark":
            return parent && addressOf(parent) ? hide(node) : undefined;
          case "LinkTitle":
            return hide({ from: doc.sliceString(from - 1, from) === " " ? from - 1 : from, to });
          case "URL":
            if (parent?.name === "Link") return hide(node);
            if (isWebAddress(doc.sliceString(from, to))) found.push(link.range(from, to));
        }
      },
    });
  }
  return Decoration.set(found, true);
}

export const showLiveMarks = (linkTitle: string) =>
  ViewPlugin.fromClass(
    class {
      decorations = Decoration.none;
      edited: Span[] = [];
      pressed = false;
      constructor(view: EditorView) {
        this.read(view);
      }
      read({ state, visibleRanges, hasFocus }: EditorView) {
        // Marks that appear under a held button would move the text, and the press would select some of it.
        if (!this.pressed) this.edited = editedLines(state, hasFocus);
        this.decorations = liveMarks(state, visibleRanges, this.edited, linkTitle);
      }
      update({
        view,
        docChanged,
        selectionSet,
        viewportChanged,
        focusChanged,
        startState,
        state,
      }: ViewUpdate) {
        // A long text is parsed in steps.
        const parsed = syntaxTree(startState) !== syntaxTree(state);
        if (docChanged || selectionSet || viewportChanged || focusChanged || parsed) this.read(view);
      }
    },
    {
      decorations: ({ decorations }) => decorations,
      eventObservers: {
        mousedown(_, view) {
          this.pressed = true;
          const release = () => {
            this.pressed = false;
            view.dispatch({ selection: view.state.selection });
          };
          window.addEventListener("mouseup", release, { once: true });
        },
        // The button may have been released over the window that a link opened.
        keydown() {
          this.pressed = false;
        },
      },
    },
  );

/** The web address that a position in the text leads to. */
export function addressAt(state: EditorState, position: number): string | null {
  for (const side of [1, -1] as const) {
    let node: SyntaxNode | null = syntaxTree(state).resolveInner(position, side);
    for (; node; node = node.parent) {
      const address = node.name === "URL" ? node : addressOf(node);
      if (!address) continue;
      const text = state.sliceDoc(address.from, address.to);
      return isWebAddress(text) ? text : null;
    }
  }
  return null;
}

export const openLinks = EditorView.domEventHandlers({
  mousedown(event, view) {
    if (!event.ctrlKey && !event.metaKey) return false;
    const position = view.posAtCoords({ x: event.clientX, y: event.clientY });
    const address = position === null ? null : addressAt(view.state, position);
    if (!address) return false;
    window.open(address, "_blank", "noopener,noreferrer");
    event.preventDefault();
    return true;
  },
});
