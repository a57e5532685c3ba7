import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { refreshAgentModels } from "../agents/tools.ts";
import { setProjectServers } from "../device/bindings.ts";
import { updateDevice } from "../device/config.ts";
import { SESSION_TOOLS } from "../domain/session-tools.ts";
import type { Agent } from "../domain/types.ts";
import { answerAgent } from "../mcp/endpoint.ts";
import { store } from "../store/facade.ts";
import { agentsComputer } from "./agents-computer.testing.ts";
import { startSession } from "./launch.ts";
import { resumeSession } from "./resume.ts";

let computer: ReturnType<typeof agentsComputer>;

/** What agents sent to their session's routes, here by the end of the address. */
let heard: { route: string; token: string; body: string }[];

/** Stands where the planner answers: the real MCP endpoint, and ears for everything else. */
const planner = createServer(async (request, response) => {
  const { url = "", method, headers } = request;
  const body = await text(request);
  const authorization = headers.authorization ?? "";
  if (url !== "/api/mcp") {
    heard.push({ route: url.split("/").slice(4).join("/"), token: authorization.slice(7), body });
    response.end(url.includes("permission") ? "allowed" : "");
    return;
  }
  const answer = await answerAgent(
    new Request(`http://127.0.0.1${url}`, {
      method,
      headers: headers as Record<string, string>,
      ...(body && { body }),
    }),
  );
  response.writeHead(answer.status, Object.fromEntries(answer.headers)).end(await answer.text());
});

beforeEach(async () => {
  computer = agentsComputer();
  heard = [];
  await new Promise<void>((listening) => planner.listen(0, "127.0.0.1", listening));
  vi.stubEnv("PORT", String((planner.address() as AddressInfo).port));
});
afterEach(async () => {
  planner.closeAllConnections();
  await new Promise((closed) => planner.close(closed));
});

async function start(agent: Agent, projectId: string | null = null) {
  const task = await store.createTask({ title: "Tidy up", projectId });
  const result = await startSession(task.id, { agent, reason: "you" });
  if (!result.ok) throw new Error(result.error);
  return { task, session: result.session };
}

const routes = () => heard.map(({ route }) => route.replace(/cli=[0-9a-f-]{36}$/, "cli"));

test("Claude Code works through the planner's server and tells it what it does", async () => {
  updateDevice({ remoteAnswers: true });
  computer.write("scenario.json", [
    { call: "get_task" },
    { hook: "PermissionRequest", with: { tool_name: "Bash" } },
    { hook: "Notification", with: { notification_type: "auth_success" } },
    { hook: "Notification", with: { notification_type: "idle_prompt" } },
    { usage: { input: 5 } },
  ]);
  const { session } = await start("claude");
  await expect
    .poll(routes)
    .toEqual([
      "signal?kind=prompt&cli",
      "signal?kind=tool&cli",
      "signal?kind=tool&cli",
      "permission?cli",
      "signal?kind=notify&cli",
      "usage?cli",
      "signal?kind=stop&cli",
      "ended?cli",
    ]);
  const { env } = await computer.start("claude");
  expect(new Set(heard.map(({ token }) => token))).toEqual(new Set([env.OMBRISK_TOKEN]));
  expect(computer.heard("get_task")).toEqual([expect.stringContaining(`Latest session: ${session.id}`)]);
  expect(computer.heard("PermissionRequest")).toEqual(["allowed"]);

  // It goes on in the folder and the conversation that it had.
  await store.updateSession(session.id, { status: "closed" });
  computer.write("scenario.json", []);
  expect(await resumeSession(session.id)).toMatchObject({ ok: true, message: "Reopened in a terminal" });
  const { args } = await computer.start("claude", 2);
  expect(args.slice(-2)).toEqual(["--resume", session.cliSessionId]);
  await expect.poll(routes).toHaveLength(10);
  expect((await computer.events(session.id)).at(-1)).toBe(
    "waiting: Claude Code is waiting for you in its terminal",
  );
});

test("Codex does the same by its own settings", async () => {
  await refreshAgentModels("codex");
  // Whoever works in a folder may put programs there.
  computer.program("workspaces/inb-1/curl.exe", "exit 1");
  computer.write("scenario.json", [
    { call: "get_task" },
    { hook: "PermissionRequest", with: { tool_name: "shell" } },
    { usage: { output: 5 } },
  ]);
  const { session } = await start("codex");
  await expect.poll(routes).toEqual([
    // Of the conversation in which this one gets its name.
    "signal?kind=turn",
    "signal?kind=start",
    "signal?kind=prompt",
    "signal?kind=tool",
    "signal?kind=tool",
    "permission",
    "usage",
    "signal?kind=turn",
    "signal?kind=stop",
    // Only the start script knows that.
    "ended",
  ]);
  const { env, args } = await computer.start("codex", 2);
  expect(args.find((arg) => arg.startsWith("hooks.PermissionRequest"))).toContain(
    "statusMessage='Waiting for your answer in Tavrenly'",
  );
  expect(new Set(heard.map(({ token }) => token))).toEqual(new Set([env.OMBRISK_TOKEN]));
  expect(computer.heard("get_task")).toEqual([expect.stringContaining(`Latest session: ${session.id}`)]);
  expect(computer.heard("PermissionRequest")).toEqual(["allowed"]);
});

test("a project's choice of servers leaves an agent with those and the planner", async () => {
  computer.write("claude/.claude.json", {
    mcpServers: { docs: { command: "docs" }, mail: {}, ombrisk: { url: "http://127.0.0.1:1" } },
  });
  computer.write("codex/config.toml", "[mcp_servers.docs]\n[mcp_servers.mail]\n[mcp_servers.ombrisk]\n");
  const { id } = await store.createProject({ name: "Home", areaId: (await store.listAreas())[0]!.id });
  const claude = async () => {
    const { session } = await start("claude", id);
    const { mcpServers } = computer.read(join("sessions", session.id, "mcp.json"));
    return Object.keys(mcpServers);
  };
  expect(await claude()).toEqual(["ombrisk", "tavrenly"]);
  await computer.start("claude");
  setProjectServers(id, ["docs"]);
  expect(await claude()).toEqual(["docs", "tavrenly"]);
  const { args } = await computer.start("claude", 2);
  expect(args).toContain("--strict-mcp-config");
  const tools = args[args.indexOf("--allowedTools") + 1];
  expect(tools).toBe(SESSION_TOOLS.map((tool) => `mcp__tavrenly__${tool}`).join(","));

  await start("codex", id);
  const off = (await computer.start("codex")).args.filter((arg) => arg.endsWith("enabled=false"));
  expect(off).toEqual(["mcp_servers.ombrisk.enabled=false", "mcp_servers.mail.enabled=false"]);
});
