import { expect, test } from "vitest";
import glyphs from "./server-glyphs.json" with { type: "json" };
import { MCP_SERVER_ICONS, serverIcon } from "./server-names.ts";

test("a server is recognised by its name, whatever stands around it", () => {
  const cases = {
    "GitHub MCP": "github",
    "Google Drive": "googledrive",
    "claude.ai Google Calendar": "googlecalendar",
    claude_ai_Notion: "notion",
    supabase_prod: "supabase",
    "linear-mcp-server": "linear",
    "claude-in-chrome": "googlechrome",
    "my-postgres-server": "M",
    "mcp-server-k8s": "M",
    pgx: "P",
    "": "?",
  };
  const found = Object.keys(cases).map((name) => [name, Object.values(serverIcon(name))[0]]);
  expect(Object.fromEntries(found)).toEqual(cases);
  expect(Object.keys(glyphs)).toEqual(Object.keys(MCP_SERVER_ICONS));
});
