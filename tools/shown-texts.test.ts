import { globSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { polish } from "../server/domain/polish/index.ts";
import { shownTexts } from "./shown-texts.ts";

const root = join(import.meta.dirname, "..");

test("every shown text has its Polish entry", () => {
  const files = globSync("{server,ui,desktop}/**/*.{ts,tsx}", { cwd: root }).filter(
    (file) => !/\.next|^desktop\/here\/|\.test\.|^server\/mcp\//.test(file.replaceAll("\\", "/")),
  );
  const sources = new Map(
    files.map((file) => [file.replaceAll("\\", "/"), readFileSync(join(root, file), "utf8")]),
  );
  const missing = shownTexts(sources)
    .filter(({ text, fault }) => fault || !polish.texts.has(text))
    .map(
      ({ text, file, line, fault }) => `${file}:${line} ${JSON.stringify(text)}${fault ? `: ${fault}` : ""}`,
    );
  expect(
    [...new Set(missing)],
    "Texts without Polish. Add each to its room's file in server/domain/polish (index.ts there has the planner's words); the top of tools/shown-texts.ts says what counts as shown",
  ).toEqual([]);
});

test("texts are found where people see them, and only there", () => {
  const labels = `export const LABEL = { day: "every day", week: "Every week" };`;
  const view = `
    import { LABEL } from "../server/domain/tasks.ts";
    const GONE = "it's gone";
    const SIGNS = "? !";
    /* translated */ const WORDS = ["just now"];
    /* not translated */ const PROMPT = "Read the task";
    const tabs = [{ id: "plan", label: "Plan", kind: "Claude Code" }];
    function View({ late, name, tab }) {
      if (late === "Late") throw new TypeError("Wrong order");
      if (!name) return { error: GONE, message: \`\${name} is \${late ? "late" : \`due \${tab}\`}\` };
      t(LABEL[late]);
      send("Sent " + name + " with " + SIGNS);
      t(\`\${name} is here\`);
      return <b title="Close" className="Big">Bye<Row title={t(late ? "{0} late" : "on time", [1])} /></b>;
    }`;
  const found = shownTexts(
    new Map([
      ["server/domain/tasks.ts", labels],
      ["ui/view.tsx", view],
    ]),
  );
  const texts = (isFault: boolean) => [
    ...new Set(found.filter(({ fault }) => Boolean(fault) === isFault).map(({ text }) => text)),
  ];
  expect(texts(false)).toEqual([
    "Every week",
    "just now",
    "Plan",
    "it's gone",
    "{0} is late",
    "{0} is due {1}",
    "every day",
    "Sent {0} with ? !",
    "{0} late",
    "on time",
  ]);
  expect(texts(true)).toEqual(["{0} is here", "Close", "Bye"]);
  expect(found.find(({ text }) => text === "Plan")).toMatchObject({ file: "ui/view.tsx", line: 7 });
});
