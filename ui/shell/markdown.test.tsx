import { renderToStaticMarkup } from "react-dom/server";
import { expect, test } from "vitest";
import { InlineMarkdown, Markdown, readBlocks } from "./markdown.tsx";

/** Without the looks. */
const plain = (html: string) =>
  html.replace(/ (class|style|target|rel)="[^"]*"/g, "").replaceAll("&#x27;", "'");
const inline = (text: string) => plain(renderToStaticMarkup(<InlineMarkdown text={text} />));
const whole = (text: string, breaks = false) =>
  plain(renderToStaticMarkup(<Markdown text={text} breaks={breaks} />)).replace(/^<div>|<\/div>$/g, "");
const link = (address: string, text = address) => `<a href="${address}">${text}</a>`;

test.each([
  ["`a *b* https://a.pl`", "<code>a *b* https://a.pl</code>"],
  ["**all done** and **a*b**", "<strong>all done</strong> and **a*b**"],
  ["*now* _then_, 2*3*4 snake_case_name __x__", "<em>now</em> <em>then</em>, 2*3*4 snake_case_name __x__"],
  ["ż_tak_ ż*tak*", "ż<em>tak</em> ż<em>tak</em>"],
  ["*a `b* c`", "<em>a `b</em> c`"],
  ["[x](https://a.pl/b?c=d)", link("https://a.pl/b?c=d", "x")],
  ["[x](ftp://a.pl) [x](HTTPS://a.pl)", "[x](ftp://a.pl) [x](HTTPS://a.pl)"],
  ["(https://a.pl/b).", `(${link("https://a.pl/b")}).`],
  [
    'See "http://a.pl/b", or https://a.pl/(c)',
    `See &quot;${link("http://a.pl/b")}&quot;, or ${link("https://a.pl/(c")})`,
  ],
  [`[${"x".repeat(301)}](https://a.pl)`, `[${"x".repeat(301)}](${link("https://a.pl")})`],
  ["<b>5 < 6</b>", "&lt;b&gt;5 &lt; 6&lt;/b&gt;"],
])("%s", (text, html) => {
  expect(inline(text)).toBe(html);
});

test("only a text with a very long piece is shown without kerning", () => {
  const isKerned = (text: string) =>
    !renderToStaticMarkup(<Markdown text={text} />).includes("font-kerning:none");
  expect([isKerned(`- See ${"AV".repeat(500)}`), isKerned("AV ".repeat(1000))]).toEqual([false, true]);
});

test("a text is read block by block, whatever its line ends", () => {
  const text = [
    "# Plan ",
    "####### not one",
    "#nor this",
    "---",
    "",
    "> a",
    ">> b",
    "3. three",
    "   goes on",
    "4) four",
    "- dot",
    "\t- deeper",
    "       + deepest",
    " | a | b |",
    "|---|",
    "```ts",
    "  # raw",
    "",
    "```  ",
    "end",
    "```",
    "- open",
  ];
  const blocks = readBlocks(text.join("\n")).map(({ at, ...block }) => block);
  expect(blocks).toMatchObject([
    { kind: "heading", text: "Plan " },
    { kind: "paragraph", lines: ["####### not one", "#nor this", "---"] },
    { kind: "quote", text: "a > b" },
    { kind: "numbers", items: [{ text: "three goes on", depth: 0 }, { text: "four" }] },
    { kind: "bullets", items: [{ text: "dot", depth: 0 }, { text: "deeper", depth: 1 }, { depth: 3 }] },
    { kind: "code", text: "| a | b |\n|---|" },
    { kind: "code", text: "  # raw\n" },
    { kind: "paragraph", lines: ["end"] },
    { kind: "code", text: "- open" },
  ]);
  expect(readBlocks(text.join("\r\n"))).toEqual(readBlocks(text.join("\n")));
  expect(whole("")).toBe("");
});

test("lists count from one, and line breaks show where they are asked for", () => {
  expect(whole("3. a\n4. b\u2028c")).toBe("<ol><li>a</li><li>b\u2028c</li></ol>");
  expect(whole("**a\nb**")).toBe("<p><strong>a b</strong></p>");
  expect(whole("**a\nb**", true)).toBe("<p>**a<br/>b**</p>");
});
