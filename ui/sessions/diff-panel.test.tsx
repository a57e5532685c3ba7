/*
 * Renders a path and a patch that hold direction-changing characters, and checks that none of them
 * reaches the HTML.
 */
import { renderToStaticMarkup } from "react-dom/server";
import { expect, test } from "vitest";
import type { SessionDiff } from "../../server/domain/types.ts";
import { DiffPanel } from "./diff-panel.tsx";
import { DiffText } from "./diff-text.tsx";

test("no hidden character reorders the code and the names under review", () => {
  const turned = "a\u202Eb\u2066c\u2069";
  const file = { path: `${turned}/${turned}`, status: "modified", added: 1, removed: 0 };
  const diff = { files: [file], commits: [], moreFiles: 0, moreCommits: 0, added: 1, removed: 0 };
  const html = renderToStaticMarkup(
    <>
      <DiffPanel diff={diff as unknown as SessionDiff} />
      <DiffText text={`+${turned}\n+${turned.repeat(300)}`} />
    </>,
  );
  // Looks at the whole markup, so attributes such as title count too. The next check strips the
  // tags first, because folder and file name stand in separate spans.
  expect(html).not.toMatch(/[\u202A-\u202E\u2066-\u2069]/);
  expect(html.replace(/<[^>]*>/g, "")).toContain("aU+202EbU+2066cU+2069/aU+202EbU+2066cU+2069");
});
