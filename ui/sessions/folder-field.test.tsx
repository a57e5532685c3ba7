import { AppRouterContext } from "next/dist/shared/lib/app-router-context.shared-runtime.js";
import type { ReactNode } from "react";
import { renderToStaticMarkup } from "react-dom/server";
import { expect, test } from "vitest";
import type { Area } from "../../server/domain/types.ts";
import { AreaWorkspace } from "./area-workspace.tsx";
import { ExecutionProvider } from "./execution.tsx";
import { FolderField } from "./folder-field.tsx";

const found = { folder: "/code/clients/acme", repo: null, how: "name" as const };
const folders = { projects: {}, areas: { acme: [found] }, workspaces: "/data/workspaces" };

/** The words on the page, one after another. */
const wordsOf = (content: ReactNode) =>
  renderToStaticMarkup(
    <AppRouterContext value={{} as never}>
      <ExecutionProvider
        devices={[]}
        hereId=""
        desktop
        folders={folders}
        off={[]}
        isElsewhere={false}
        readAt={0}
      >
        {content}
      </ExecutionProvider>
    </AppRouterContext>,
  )
    .split(/<[^>]*>/)
    .map((text) => text.trim())
    .filter(Boolean)
    .join(" | ");

const fieldWith = (value: string | null, inherited: string | null) =>
  wordsOf(
    <FolderField
      name="folder"
      label="Folder"
      value={value}
      inherited={inherited ? { folder: inherited, from: "project's" } : null}
      empty="None"
      clear="Remove"
      variant="row"
      onChange={async () => ({ ok: true })}
    />,
  );

test("a folder says whose it is", () => {
  expect(fieldWith("/code/a", "/code/b")).toBe("/code/a | own");
  expect(fieldWith(null, "/code/b")).toBe("/code/b | project&#x27;s");
  expect(fieldWith("/data/workspaces/tsk-1", "/code/b")).toBe("/data/workspaces/tsk-1 | Tavrenly&#x27;s");
  expect(fieldWith(null, null)).toBe("None");
});

test("an area without a workspace is offered the folders that were found for it", () => {
  const area = { id: "acme", name: "Acme", folder: null, repo: "example.com/acme/all" } as Area;
  expect(wordsOf(<AreaWorkspace area={area} />)).toBe(
    "Workspace for | Acme | example.com/acme/all | Tavrenly&#x27;s folder per task | Choose… | Found here: | …/clients/acme | Use",
  );
});
