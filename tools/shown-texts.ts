import { posix } from "node:path";
import { parseSync, visitorKeys } from "oxc-parser";

// Finds the English texts that a person gets to see. Each needs a Polish entry. They are
//
// - what the translator is given: t("Today"), t(late ? "Late" : "On time"), t(STATUS_LABEL[status])
// - what fails or answers: error: "…", message: "…", new Error("…")
// - whatever else reads like a text, wherever it stands: { id: "week", label: "Week" }, `Started ${task.key}`
//
// A text that doesn't, since it starts with a small letter and goes to the translator by way of a variable,
// gets /* translated */ in front of it, or in front of the list or constant that holds several. What only an
// agent, a program or a developer reads gets /* not translated */ there; on the first line of a file it counts
// for all of it. Errors of the language's own kinds, such as TypeError, are for developers anyway.

export type ShownText = {
  /** As the catalogue has it, with `{0}` for a value. */
  text: string;
  file: string;
  line: number;
  /** What is wrong with it, where an entry wouldn't help. */
  fault?: string;
};

/** The parser has a type for each kind of node; a search over all of them can't use these. */
// biome-ignore lint/suspicious/noExplicitAny: see above
type Node = { type: string; start: number } & Record<string, any>;

type Module = {
  file: string;
  source: string;
  program: Node;
  /** Where marked code starts, and whether its texts are translated. */
  marks: Map<number, boolean>;
  constants: Map<string, Node>;
  imports: Map<string, { file: string; name: string }>;
};

export function shownTexts(sources: ReadonlyMap<string, string>): ShownText[] {
  const modules = new Map([...sources].map(([file, source]) => [file, readModule(file, source)]));
  return [...modules.values()].flatMap((module) => textsIn(module, modules));
}

function readModule(file: string, source: string): Module {
  const { program, comments } = parseSync(file, source);
  const module: Module = {
    file,
    source,
    program,
    marks: new Map(),
    constants: new Map(),
    imports: new Map(),
  };
  for (const { value, start, end } of comments) {
    const mark = /^\s*(not )?translated\s*$/.exec(value);
    if (mark) module.marks.set(start && end + source.slice(end).search(/\S/), !mark[1]);
  }
  for (const statement of program.body as Node[]) {
    const declaration = statement.type === "ExportNamedDeclaration" ? statement.declaration : statement;
    if (declaration?.type === "VariableDeclaration") {
      for (const { id, init } of declaration.declarations) if (init) module.constants.set(id.name, init);
    }
    if (statement.type === "ImportDeclaration" && statement.source.value.startsWith(".")) {
      const from = posix.join(file, "..", statement.source.value);
      for (const { local, imported } of statement.specifiers) {
        if (imported) module.imports.set(local.name, { file: from, name: imported.name });
      }
    }
  }
  return module;
}

/** Stands for a value that only the running program knows. */
const VALUE = "\0";

/** Written the same way in Polish. */
const NAMES =
  /^(Tavrenly|Claude|Claude Code|Codex|Codex CLI|Cursor|VS Code|Windows|macOS|Linux|GitHub|Markdown)$/;
const KEYS = /^(Enter|Escape|Esc|Tab|Delete|Backspace|Home|End|Shift|Control|Ctrl|Alt|Meta|Space)$/;

const hasWords = (text: string) => /\p{L}/u.test(text) && !NAMES.test(text);

function readsLikeText(text: string, file: string): boolean {
  if (!hasWords(text) || KEYS.test(text)) return false;
  // Where files, programs and requests are handled, a single word is often the name of one.
  const isWorded = text.includes(" ") || /^(ui|desktop|server\/domain)\/|x$/.test(file);
  const isSentence = /^\0( [a-z'’]+){2}.*[.…?!]$/s.test(text);
  return isSentence || (isWorded && /^[A-Z]([a-z'’]+|(?= ))([\s.,:;…?!]|$)/.test(text));
}

function textsIn(module: Module, modules: ReadonlyMap<string, Module>): ShownText[] {
  const found: ShownText[] = [];

  function add(text: string, { start }: Node, fault?: string): void {
    if (!hasWords(text)) return;
    let values = 0;
    found.push({
      text: text.replaceAll(VALUE, () => `{${values++}}`),
      file: module.file,
      line: module.source.slice(0, start).split("\n").length,
      fault,
    });
  }

  /** What a name stands for, here or in the module that it comes from. */
  function constant(name: string, from: Module): { node: Node; from: Module } | null {
    const node = from.constants.get(name);
    if (node) return { node, from };
    const source = from.imports.get(name);
    const origin = source && modules.get(source.file);
    return origin ? constant(source.name, origin) : null;
  }

  /** The texts that an expression may give. Words chosen for a gap in a sentence go into `pieces`. */
  function given(node: Node, pieces: string[], from = module): string[] {
    switch (node.type) {
      case "Literal":
        return typeof node.value === "string" ? [node.value] : [VALUE];
      case "ParenthesizedExpression":
      case "TSAsExpression":
      case "TSSatisfiesExpression":
      case "TSNonNullExpression":
        return given(node.expression, pieces, from);
      case "ConditionalExpression":
        return [...given(node.consequent, pieces, from), ...given(node.alternate, pieces, from)];
      case "LogicalExpression": {
        const right = given(node.right, pieces, from);
        return node.operator === "&&" ? right : [...given(node.left, pieces, from), ...right];
      }
      case "BinaryExpression":
        return node.operator === "+" ? joined([node.left, node.right], pieces, from) : [VALUE];
      case "TemplateLiteral":
        return joined(partsOf(node), pieces, from);
      case "Identifier": {
        const known = constant(node.name, from);
        return known ? given(known.node, pieces, known.from) : [VALUE];
      }
      case "MemberExpression": {
        const table = node.object.type === "Identifier" && constant(node.object.name, from);
        const name = node.computed ? null : node.property.name;
        return table ? valuesOf(table.node, name, pieces, table.from) : [VALUE];
      }
      default:
        return [VALUE];
    }
  }

  /** The texts of a table, or the one called `name`. */
  function valuesOf(table: Node, name: string | null, pieces: string[], from: Module): string[] {
    if (table.type.startsWith("TS")) return valuesOf(table.expression, name, pieces, from);
    if (table.type !== "ObjectExpression") return [VALUE];
    return table.properties.flatMap((property: Node) => {
      if (property.type === "SpreadElement") {
        const spread = constant(property.argument.name, from);
        return spread ? valuesOf(spread.node, name, pieces, spread.from) : [];
      }
      return name === null || property.key.name === name ? given(property.value, pieces, from) : [];
    });
  }

  function joined(parts: Node[], pieces: string[], from: Module): string[] {
    return parts.reduce<string[]>(
      (starts, part) => {
        let ends = given(part, pieces, from);
        const isSign =
          part.type === "Identifier" && !ends.some((end) => end.includes(VALUE) || hasWords(end));
        const isWritten = part.type === "Literal" || part.type === "BinaryExpression" || isSign;
        // Words chosen for a gap are translated by themselves; a choice with values of its own is not.
        if (!isWritten && !ends.some((end) => end.includes(VALUE) && end !== VALUE)) {
          pieces.push(...ends.filter((end) => end !== VALUE));
          ends = [VALUE];
        }
        return starts.flatMap((start) => ends.map((end) => start + end));
      },
      [""],
    );
  }

  function addGiven(node: Node | undefined, isShown = (_text: string) => true): void {
    if (!node) return;
    const pieces: string[] = [];
    const texts = given(node, pieces).filter(isShown);
    for (const text of texts.length ? [...texts, ...pieces] : []) add(text, node);
  }

  function addAll(node: Node): void {
    if (node.type === "Literal" || node.type === "TemplateLiteral") addGiven(node);
    else for (const child of childrenOf(node)) addAll(child);
  }

  function visit(node: Node): void {
    const isTranslated = module.marks.get(node.start);
    if (isTranslated) addAll(node);
    if (isTranslated !== undefined) return;

    switch (node.type) {
      case "ImportDeclaration":
        return;
      case "CallExpression": {
        const name = node.callee.name ?? node.callee.property?.name;
        // Logs and the parts of a path.
        if (node.callee.object?.name === "console" || /^(join|resolve)$/.test(node.callee.name)) return;
        if (/^(t|desktopText)$/.test(name) && node.arguments[0]) {
          for (const text of given(node.arguments[0], [])) {
            add(text, node, text.includes(VALUE) ? "give its values in a list: t(text, [value])" : undefined);
          }
        }
        break;
      }
      case "NewExpression":
        if (/^(Type|Range|Syntax|Reference)Error$/.test(node.callee.name)) return;
        if (/Error$/.test(node.callee.name)) addGiven(node.arguments[0]);
        break;
      case "Property":
        if (/^(error|message)$/.test(node.key.name)) addGiven(node.value);
        break;
      case "SwitchCase":
        for (const statement of node.consequent) visit(statement);
        return;
      case "JSXText":
        if (/\p{L}{2}/u.test(node.value) && !KEYS.test(node.value.trim())) {
          add(node.value.trim(), node, "give it to the translator");
        }
        return;
      case "JSXOpeningElement":
        if (!/^[a-z]/.test(node.name.name)) break;
        for (const attribute of node.attributes as Node[]) {
          const { name, value } = attribute;
          if (value?.type !== "Literal") visit(attribute);
          else if (/^(title|alt|placeholder|aria-label|aria-description)$/.test(name.name)) {
            add(value.value, value, "give it to the translator");
          }
        }
        return;
      case "BinaryExpression":
        if (node.operator !== "+") return;
        addGiven(node, (text) => readsLikeText(text, module.file));
        return;
      case "TemplateLiteral":
      case "Literal":
        addGiven(node, (text) => readsLikeText(text, module.file));
        break;
    }
    for (const child of childrenOf(node)) visit(child);
  }

  visit(module.program);
  return found;
}

/** A template's texts and expressions in turn. */
function partsOf({ quasis, expressions }: Node): Node[] {
  return quasis.flatMap(({ value, start }: Node, at: number) => [
    { type: "Literal", value: value.cooked, start },
    ...expressions.slice(at, at + 1),
  ]);
}

/** The code inside a node, without names and types. */
function childrenOf(node: Node): Node[] {
  return (visitorKeys[node.type] ?? [])
    .filter((key) => (key !== "key" || node.computed) && !/^(type|returnType|superType)/.test(key))
    .flatMap((key) => node[key])
    .filter((child) => child && !/^TS(?!As|Satisfies|NonNull)/.test(child.type));
}
