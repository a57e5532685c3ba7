import { readFileSync, rmSync } from "node:fs";
import { delimiter, join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { putStandInsFirst } from "../../platform/stand-ins.testing.ts";
import { cloudMcpUrl } from "../account/service.ts";
import { deviceConfig, updateDevice } from "../device/config.ts";
import type { McpLink } from "../domain/types.ts";
import { store } from "../store/facade.ts";
import { freshStart } from "../store/fresh-start.testing.ts";
import { agentFiles } from "./agent-files.testing.ts";
import { DRIVERS } from "./driver.ts";
import { mcpLinks } from "./mcp-links.ts";
import { noteAccountServers, thisDevice, toolsHere } from "./this-device.ts";
import {
  checkThisDevice,
  cliBinary,
  cliCommand,
  localTools,
  refreshAgentModels,
  saveTools,
  toolsCheckedAt,
} from "./tools.ts";

const MCP = "http://127.0.0.1:4319/api/mcp";

let files: ReturnType<typeof agentFiles>;

beforeEach(() => {
  files = agentFiles();
  freshStart({ folder: files.folder });
  vi.stubEnv("TAVRENLY_STAND_INS", files.folder);
  putStandInsFirst("windows");
});
afterEach(() => vi.unstubAllEnvs());

test("a check finds what each agent has, once for all who ask at the time", async () => {
  putStandInsFirst("agents");
  const saves = vi.spyOn(store, "saveDeviceTools");
  expect(await thisDevice()).toMatchObject({ id: "", createdAt: "", isDefault: true, checkedAt: null });
  expect((await refreshAgentModels("codex")).models).toHaveLength(2);
  expect(toolsCheckedAt()).toBeNull();
  expect(localTools().claude.cli).toBeNull();

  files.write("powershell.txt", "Claude|1.2.3|C:\\Apps\\Claude\r\nOpenAI.Codex||\r\n");
  files.write("claude/.claude.json", { mcpServers: { docs: {}, tavrenly: { url: MCP } } });
  updateDevice({
    deviceId: "here",
    fromAccount: { claude: { names: ["Gmail"], at: "2026-03-05T10:00:00Z" } },
  });
  const [report, same] = await Promise.all([checkThisDevice(MCP), checkThisDevice(MCP)]);
  expect(same).toBe(report);
  expect(report).toMatchObject({
    claude: {
      cli: { version: "2.1.84" },
      app: { version: "1.2.3" },
      mcp: "elsewhere",
      login: { state: "in", method: "claude.ai", plan: "max" },
      models: { available: true, models: [{ id: "default" }, { id: "haiku" }] },
      extras: { mcp: ["docs"], account: ["Gmail"] },
    },
    codex: {
      cli: { version: "0.150.0" },
      app: { version: null },
      mcp: "missing",
      login: { method: "chatgpt" },
    },
  });
  const versions = readFileSync(join(files.folder, "started.jsonl"), "utf8").match(
    /"claude","args":\["--version/g,
  );
  expect(versions).toHaveLength(1);
  expect(await thisDevice()).toMatchObject({ id: "here", agents: report, checkedAt: toolsCheckedAt() });

  // The account's other computers get to know a report once, and again when it has news.
  await saveTools();
  await noteAccountServers("claude", ["Gmail"]);
  expect(saves).toHaveBeenCalledTimes(1);
  await noteAccountServers("claude", ["Gmail", "Team Notes"]);
  expect(saves).toHaveBeenCalledTimes(2);
  expect(toolsHere("claude", null)).toEqual(["docs", "Gmail", "Team Notes"]);
  saves.mockRestore();
});

test("a tool is found where its installer put it, but never in place of the user's own command", async () => {
  const claude = files.program("home/.local/bin/claude.exe", "echo 2.0.1");
  const inApp = "app/resources/codex.exe";
  files.program(`old/${inApp}`, "echo codex-cli 0.9.0-beta.1");
  const listApp = (place: string) =>
    files.write("powershell.txt", `OpenAI.Codex|1.0|${files.folder}/${place}\n`);
  listApp("old");
  const found = await checkThisDevice(MCP);
  expect(found.claude.cli).toEqual({ version: "2.0.1", path: claude });
  expect(found.codex.cli).toEqual({ version: "0.9.0-beta.1", path: join(files.folder, "old", inApp) });
  expect([cliCommand("claude"), cliBinary("claude")]).toEqual([`"${claude}"`, `"${claude}"`]);

  // An update of the app has moved its tool.
  rmSync(join(files.folder, "old"), { recursive: true });
  const moved = files.program(`new/${inApp}`, "echo 0.9.1");
  listApp("new");
  await refreshAgentModels("codex");
  expect(localTools().codex.cli).toEqual({ version: "0.9.1", path: moved });

  const own = files.program("my tools/claude", 'echo "3.0 $1"');
  updateDevice({ claudeCommand: `"${own}" --model x`, codexCommand: "mine" });
  await checkThisDevice(MCP);
  expect([localTools().claude.cli, localTools().codex.cli]).toEqual([{ version: "3.0" }, null]);
  expect(cliCommand("claude")).toBe(`"${own}" --model x`);

  // By its full path: a session starts in a folder that may hold another program of that name.
  const onPath = files.program("bin/codex", "echo 0.9.2");
  vi.stubEnv("PATH", [join(files.folder, "bin"), process.env.PATH].join(delimiter));
  updateDevice({ codexCommand: "codex -c x=1" });
  expect(cliCommand("codex")).toBe(`"${onPath}" -c x=1`);
});

test("an agent's answer says whether it is signed in, in all the ways it has said so", () => {
  const logins: [output: object | string, expected: object][] = [
    [
      { loggedIn: true, authMethod: "OAuth", subscriptionType: "Pro" },
      { state: "in", method: "oauth", plan: "pro" },
    ],
    [
      { version: 1, account: { authenticated: true, plan: "max" } },
      { state: "in", plan: "max" },
    ],
    [{ loggedIn: false, plan: "max" }, { state: "out" }],
    [{ loggedIn: "yes" }, { state: "unknown" }],
    ["Please log in first", { state: "out" }],
    ["error: unknown command", { state: "unknown" }],
  ];
  const claudeLogin = (output: string) => DRIVERS.claude.tool.login.read(output, "");
  const codexLogin = (output: string) => DRIVERS.codex.tool.login.read(output, "");
  for (const [output, expected] of logins) {
    expect(claudeLogin(typeof output === "string" ? output : JSON.stringify(output))).toEqual(expected);
  }
  expect(codexLogin("Logged in using CHATGPT")).toEqual({ state: "in", method: "chatgpt" });
  for (const byKey of ["Logged in using an API key - sk-x", "API key configured - sk-x"]) {
    expect(codexLogin(byKey)).toEqual({ state: "in", method: "api-key" });
  }
  expect(codexLogin("Not logged in")).toEqual({ state: "out" });
  expect(codexLogin("")).toEqual({ state: "unknown" });
});

test("an agent's configuration says where its planner is", () => {
  updateDevice({});
  const token = deviceConfig().ownerToken;
  const cloud = cloudMcpUrl();
  type Entry = [url: string, token: string];
  const links: [current: Entry | null, old: Entry | null, signedIn: boolean, McpLink][] = [
    [null, null, true, "missing"],
    [[MCP, token], null, false, "connected"],
    [[MCP, "other"], [MCP, token], false, "elsewhere"],
    [null, [MCP, token], false, "old"],
    [null, [cloud, token], true, "elsewhere"],
    [[cloud, ""], null, true, "cloud"],
    [[cloud, ""], null, false, "elsewhere"],
  ];
  for (const [current, old, signedIn, link] of links) {
    const entries = Object.entries({ tavrenly: current, ombrisk: old }).filter(([, entry]) => entry);
    const claude = entries.map(([name, entry]) => {
      const [url, given] = entry!;
      return [name, { url, headers: { Authorization: `Bearer ${given}` } }];
    });
    files.write("claude/.claude.json", { mcpServers: Object.fromEntries(claude) });
    const codex = entries.map(
      ([name, entry]) =>
        `[mcp_servers.${name}]\nenabled = true\n  url = '${entry![0]}'\n[mcp_servers.${name}.http_headers]\nAuthorization = "Bearer ${entry![1]}"\n[other]\nkey = "${token}"\n`,
    );
    files.write("codex/config.toml", codex.join(""));
    expect([current, old, mcpLinks(MCP, signedIn)]).toEqual([current, old, { claude: link, codex: link }]);
  }
});
