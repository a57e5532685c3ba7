import { chmodSync, lstatSync, readFileSync, renameSync, statSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Start } from "../../platform/record.ts";
import { putStandInsFirst } from "../../platform/stand-ins.testing.ts";
import { cloudMcpUrl } from "../account/service.ts";
import { deviceConfig, updateDevice } from "../device/config.ts";
import { mcpUrl } from "../process/address.ts";
import { freshStart } from "../store/fresh-start.testing.ts";
import { agentFiles } from "./agent-files.testing.ts";
import { configFile as codexConfigFile } from "./codex/settings.ts";
import { connectAgent } from "./connect.ts";
import { mcpLinks } from "./mcp-links.ts";

let files: ReturnType<typeof agentFiles>;

beforeEach(() => {
  files = agentFiles();
  freshStart({ folder: files.folder });
  putStandInsFirst("agents", "windows");
  vi.stubEnv("TAVRENLY_STAND_INS", files.folder);
});
afterEach(() => vi.unstubAllEnvs());

/** How Claude Code was started, in turn. */
const started = (): Start[] =>
  readFileSync(join(files.folder, "started.jsonl"), "utf8")
    .trim()
    .split("\n")
    .map((line) => JSON.parse(line))
    .filter(({ program }) => program === "claude");

const link = () => mcpLinks(mcpUrl(), false);

test("Claude Code gets the server in place of earlier ones, and nothing of this server's environment", async () => {
  vi.stubEnv("OMBRISK_UI_SECRET", "secret");
  vi.stubEnv("PORT", "4321");
  files.write("claude/.claude.json", { mcpServers: { ombrisk: { url: "old" }, other: { url: "kept" } } });

  expect(await connectAgent("claude")).toMatchObject({ ok: true });
  expect(link().claude).toBe("connected");
  const { ownerToken } = deviceConfig();
  expect(started().map(({ args }) => args)).toEqual([
    ["--version"],
    ["mcp", "remove", "tavrenly", "--scope", "user"],
    ["mcp", "remove", "ombrisk", "--scope", "user"],
    [
      ..."mcp add --transport http --scope user tavrenly http://127.0.0.1:4321/api/mcp --header".split(" "),
      `Authorization: Bearer ${ownerToken}`,
    ],
  ]);
  for (const { env } of started()) {
    expect(Object.keys(env).filter((name) => /^(OMBRISK_|SUPABASE_|PORT$)/i.test(name))).toEqual([]);
  }
  const { mcpServers } = JSON.parse(readFileSync(join(files.folder, "claude/.claude.json"), "utf8"));
  expect(Object.keys(mcpServers)).toEqual(["other", "tavrenly"]);

  files.write("claude.json", { refuses: "Can't run" });
  const refused = await connectAgent("claude");
  expect(refused.error).toMatch(/^Claude Code didn't take it: Can't run add .* Authorization: Bearer …$/);

  vi.stubEnv("PATH", "");
  const missing = "Claude Code isn't installed, or `claude` isn't on your PATH.";
  expect(await connectAgent("claude")).toEqual({ ok: false, error: missing });
});

test("Codex's configuration changes in the planner's own table only", async () => {
  const { ownerToken } = deviceConfig();
  const ours = `[mcp_servers.tavrenly]
url = "${mcpUrl()}"
http_headers = { Authorization = "Bearer ${ownerToken}" }
`;
  const cases: [before: string, after: string][] = [
    ["", ours],
    ['model = "x"', `model = "x"\n\n${ours}`],
    [
      `# Mine
[mcp_servers.ombrisk] # the old one
url = "x"

[mcp_servers.tavrenly.env]
A = "b"

# About other
[mcp_servers.tavrenly-other]
url = "y"
  [mcp_servers."tavrenly"]
  url = "z"
# Last
`,
      `# Mine


# About other
[mcp_servers.tavrenly-other]
url = "y"
# Last

${ours}`,
    ],
  ];
  for (const [before, after] of cases) {
    for (const lineBreak of ["\n", "\r\n"]) {
      const [old, wanted] = [before, after].map((text) => text.replaceAll("\n", lineBreak));
      if (lineBreak === "\r\n" && !old!.includes(lineBreak)) continue;
      const file = files.write("codex/config.toml", old);
      expect(await connectAgent("codex")).toMatchObject({ ok: true });
      expect(readFileSync(file, "utf8")).toBe(wanted);
      if (old) expect(readFileSync(`${file}.tavrenly-backup`, "utf8")).toBe(old);
      expect(link().codex).toBe("connected");
      await connectAgent("codex");
      expect(readFileSync(file, "utf8")).toBe(wanted);
    }
  }
});

test("Codex's configuration stays private and where the user keeps it, and one that can't take the table stays", async () => {
  const file = files.write("codex/config.toml", "a = 1\n");
  const kept = join(files.folder, "dotfiles.toml");
  renameSync(file, kept);
  symlinkSync(kept, file);
  chmodSync(kept, 0o600);
  files.write("codex/config.toml.tavrenly-backup", "earlier");
  await connectAgent("codex");
  expect(lstatSync(file).isSymbolicLink()).toBe(true);
  for (const path of [kept, `${codexConfigFile()}.tavrenly-backup`]) {
    expect(statSync(path).mode & 0o777).toBe(0o600);
  }

  const full = [
    "mcp_servers = { other = {} }\n",
    'mcp_servers.tavrenly.url = "x"\n',
    'a = 1\n[mcp_servers]\n# Mine\n"tavrenly" = { url = "x" }\n',
    '[mcp_servers]\nother.url = "y"\ntavrenly.url = "x"\n',
  ];
  for (const text of full) {
    files.write("codex/config.toml", text);
    expect(await connectAgent("codex")).toMatchObject({ ok: false });
    expect(readFileSync(file, "utf8")).toBe(text);
  }
  files.write("codex/config.toml", '[mcp_servers]\nother.url = "y"\n[tools]\ntavrenly = 1\n');
  expect(await connectAgent("codex")).toMatchObject({ ok: true });
  updateDevice({ ownerToken: 'a"b' });
  expect(await connectAgent("codex")).toMatchObject({ ok: false });
});

test("with an account agents get its address and no token, and are told how to sign in when no terminal opens", async () => {
  const file = files.write("codex/config.toml", '[mcp_servers.tavrenly]\nurl = "x"\nhttp_headers = {}\n');
  // It would do for no other agent.
  updateDevice({ ownerToken: 'a"b' });
  const opens = async () => null;
  expect(await connectAgent("codex", opens)).toMatchObject({ ok: true, opened: true });
  expect(readFileSync(file, "utf8")).toBe(`[mcp_servers.tavrenly]\nurl = "${cloudMcpUrl()}"\n`);
  expect(await connectAgent("claude", async () => "no terminal")).toEqual({
    ok: true,
    opened: false,
    message:
      "Claude Code uses Tavrenly Cloud for all your projects. Now run claude mcp login tavrenly in a terminal and allow it in the browser.",
  });
  expect(mcpLinks(mcpUrl(), true)).toEqual({ claude: "cloud", codex: "cloud" });
  const stored = JSON.parse(readFileSync(join(files.folder, "claude/.claude.json"), "utf8"));
  expect(stored.mcpServers.tavrenly).toEqual({ type: "http", url: cloudMcpUrl() });
});
