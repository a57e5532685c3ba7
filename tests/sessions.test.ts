/*
 * Starts agents through one shared app and checks what they hear back, what the user is asked and
 * what the planner shows. Each test gives prepareAgents a scenario, a list of steps to be played,
 * and then polls `heard` for the replies an agent got and `state` for what a window would show.
 * Polling is needed because agents work at their own pace beside the test. The app is started
 * once, so what one test leaves behind is still there for the next.
 */
import { spawn } from "node:child_process";
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeAll, expect, test } from "vitest";
import type { Agent } from "../server/domain/types.ts";
import { prepareAgents } from "./agents-at-work.ts";
import { type App, startApp } from "./app.ts";

let app: App;
beforeAll(async () => {
  app = await startApp({ seed: "empty", agents: true, device: { remoteAnswers: true } });
});

/**
 * Prepares the scenario's task first, because its id is needed to start the session. The result is
 * checked here, so a start that fails is reported at once and not later as a poll that runs out.
 */
async function startAgent(scenario: object[], agent: Agent = "claude") {
  const prepared = await prepareAgents(app, scenario);
  const { id, key } = prepared;
  expect(await app.actions.startSessionAction(id, agent)).toMatchObject({
    ok: true,
    message: expect.stringContaining(`Started ${key} in a new terminal`),
  });
  return prepared;
}

test("a started agent reaches the planner with its own token until its session is closed", async () => {
  const { key, heard } = await startAgent([{ call: "get_task" }, { until: "closed" }, { call: "get_task" }]);
  const read = () => heard("get_task");
  await expect.poll(read).toEqual([expect.stringContaining(`${key} · Tidy up\nStatus: In progress`)]);
  // The session's id is read from the agent's own reply: "Latest session: ab12" gives "ab12".
  const [, session = ""] = /Latest session: (\w+)/.exec(read()[0]!) ?? [];
  expect(await app.actions.closeSessionAction(session)).toMatchObject({ ok: true });
  // Written only after the session is closed. This file ends the `until: "closed"` step, so the
  // second get_task is certain to meet a closed session.
  writeFileSync(join(app.folder, "stand-ins", "closed"), "");
  await expect
    .poll(read)
    .toEqual([expect.any(String), expect.stringContaining("takes no more calls from this session")]);
});

test.each(["claude", "codex"] as const)("%s asks, gets its answer and hands the task back", async (agent) => {
  const steps = [
    { call: "report_progress", with: { plan: [{ step: "Look" }] } },
    { call: "ask_user", with: { question: "Blue or red?" } },
    { call: "finish_task", with: { summary: "It is blue." } },
    { usage: { input: 6000, output: 300 } },
  ];
  const { key, heard, state } = await startAgent(steps, agent);
  await expect.poll(async () => (await state()).asks).toMatchObject([{ text: "Blue or red?", here: true }]);
  // Read once the poll has seen the ask, since the answer must name its id.
  const [ask] = (await state()).asks;
  expect(await app.actions.answerAskAction(ask.id, "Blue")).toMatchObject({ ok: true });
  await expect.poll(() => heard("ask_user")).toEqual(["The user answered:\nBlue"]);
  await expect
    .poll(async () => (await state()).waiting)
    .toContainEqual(expect.objectContaining({ key, outcome: "done" }));
  await expect.poll(() => heard("finish_task")).toEqual([expect.stringContaining("You can stop here.")]);
  // The usage step comes last in the scenario, so the total below is read only after it has been
  // reported.
  await expect.poll(() => heard("usage")).toHaveLength(1);
  const { content } = await (await app.connectAgent()).callTool({
    name: "get_task",
    arguments: { task: key },
  });
  // 6000 tokens in and 300 out make 6300, shown as 6.3k.
  expect(content).toMatchObject([{ text: expect.stringContaining("Agents used: 6.3k tokens") }]);
});

test("a permission that an agent stops waiting for is no longer asked here", async () => {
  const { heard, state } = await startAgent([{ until: "over" }]);
  await expect.poll(() => heard("start_task")).toHaveLength(1);
  const starts = readFileSync(join(app.folder, "stand-ins/started.jsonl"), "utf8").split("\n");
  // The agent before it may still be ending.
  const started = starts.find((start) => start.startsWith('{"program":"claude","args":["--mcp'))!;
  // Token and session id come from the recorded command line, so the request below speaks for the
  // very session that was just started.
  const token = /"OMBRISK_TOKEN":"(tns_[\w-]+)"/.exec(started)![1];
  const [, session] = /session ([0-9a-f]{16})/.exec(started)!;
  // A process of its own makes the request, because it has to be killed while it still waits for
  // the user's decision.
  const hook = spawn("curl", [
    ...["-s", "-H", `Authorization: Bearer ${token}`],
    ...["-d", '{"tool_name":"Bash","tool_input":{"command":"ls"}}'],
    `${app.url}/api/sessions/${session}/permission`,
  ]);
  const asks = async () => (await state()).asks;
  await expect.poll(asks).toMatchObject([{ tool: "Bash", text: "Bash: ls", here: true }]);
  // Ends curl without an answer, so the dropped connection is all that can tell the server nobody
  // waits any more.
  hook.kill("SIGKILL");
  await expect.poll(asks).toEqual([]);
});

test("what the user's own agent asks for happens once the user allows it", async () => {
  const { key, heard, state } = await prepareAgents(app, [{ call: "finish_task", with: { summary: "Red" } }]);
  const agent = await app.connectAgent();
  const ask = (name: string, given: object) => agent.callTool({ name, arguments: { task: key, ...given } });
  // Approves whatever is first in the list. Two calls in a row therefore allow the folder and then
  // the start, in the order they were asked for.
  const allowed = async () => {
    const [approval] = (await state()).approvals;
    return app.actions.approveLaunchAction(approval.id);
  };
  await agent.callTool({ name: "set_folder", arguments: { area: "Dev", folder: app.folder } });
  await ask("start_session", { agent: "codex" });
  // Both requests are still waiting here: asking over MCP has changed no folder and started no
  // session yet.
  expect((await state()).approvals).toMatchObject([
    { kind: "folder", title: "Dev's workspace", folder: app.folder, from: "an agent over MCP" },
    { kind: "start", key, title: "Tidy up", agent: "Codex · Terminal" },
  ]);
  expect(await allowed()).toMatchObject({ ok: true, message: `Dev's workspace uses ${app.folder} here now` });
  expect(await allowed()).toMatchObject({ ok: true, message: expect.stringContaining(`Started ${key}`) });
  await expect
    .poll(async () => (await state()).waiting)
    .toContainEqual(expect.objectContaining({ key, note: "Red" }));

  await ask("request_changes", { changes: "Blue" });
  // The two earlier approvals are used up, so the first one is now the request for "Blue".
  await app.actions.denyLaunchAction((await state()).approvals[0].id);
  await ask("request_changes", { changes: "Green" });
  expect(await allowed()).toMatchObject({ ok: true, message: "Sent to Codex in a new terminal" });
  // One start for the session and one for "Green". A denied "Blue" that ran all the same would
  // come second and fail the check below.
  await expect.poll(() => heard("start_task")).toHaveLength(2);
  expect(heard("start_task")[1]).toContain("Green");
  expect((await state()).approvals).toEqual([]);
});
