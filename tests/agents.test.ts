import { join } from "node:path";
import { Worker } from "node:worker_threads";
import { expect, test } from "vitest";
import { startApp } from "./app.ts";

test("an agent with the owner's token plans, any other is turned away", async () => {
  const app = await startApp({ seed: "empty" });
  const agent = await app.connectAgent();
  const call = async (name: string, given: Record<string, unknown> = {}) => {
    const { content } = await agent.callTool({ name, arguments: given });
    return content.map((item) => (item.type === "text" ? item.text : "")).join();
  };
  expect(agent.getInstructions()).toContain("Call get_overview first");
  expect(await call("create_task", { title: "Call the printer", area: "work" })).toContain("Created WRK-1");
  expect(await call("get_overview")).toContain("Work (id work, key WRK, Blue) · 1 open task");
  expect(await call("get_settings")).toContain(`MCP address: ${app.url}/api/mcp`);
  await expect(app.connectAgent("tn_foreign")).rejects.toThrow();
});

test("an agent that waits or calls while the planner is updated is told to wait, and pages hear nothing", async () => {
  const app = await startApp({ seed: "empty" });
  const agent = await app.connectAgent();
  const { key: task } = await app.actions.createTaskAction({ title: "Paint" });
  await agent.callTool({ name: "start_task", arguments: { task } });
  const answer = agent.callTool({ name: "ask_user", arguments: { task, question: "Blue?" } });
  const asks = async () => (await (await app.request("/api/state")).json()).asks;
  await expect.poll(asks).toMatchObject([{ text: "Blue?" }]);
  await app.stop();
  const told = { text: expect.stringContaining("Wait two minutes") };
  expect(await answer).toMatchObject({ content: [told] });
  const env = { PORT: new URL(app.url).port };
  const agentsWait = new Worker(join(import.meta.dirname, "../tools/agents-wait.mjs"), { env });
  await expect.poll(() => agent.callTool({ name: "get_overview" }).catch(String)).toContain("Try again in");
  await expect(fetch(`${app.url}/today`)).rejects.toThrow();
  await agentsWait.terminate();
});
