import { gzipSync } from "node:zlib";
import { expect, test, vi } from "vitest";
import { issueSessionToken, revokeSessionTokens } from "../../../../../device/tokens.ts";
import { store } from "../../../../../store/facade.ts";
import { freshStart } from "../../../../../store/fresh-start.testing.ts";
import { POST } from "./route.ts";

const CONVERSATION = "0f0e0d0c-0b0a-4908-8706-050403020100";

type Point = { value: string | number; [attribute: string]: string | number };

const attributesOf = (attributes: object) =>
  Object.entries(attributes).map(([key, stringValue]) => ({ key, value: { stringValue } }));

const exported = (name: string, points: Point[], aggregationTemporality: number | string = 1) => ({
  resourceMetrics: [
    {
      resource: { attributes: attributesOf({ model: "shared" }) },
      scopeMetrics: [
        {
          metrics: [
            {
              name,
              sum: {
                aggregationTemporality,
                dataPoints: points.map(({ value, ...attributes }) => ({
                  asInt: value,
                  attributes: attributesOf(attributes),
                })),
              },
            },
          ],
        },
      ],
    },
  ],
});

async function agentSession(agent: "claude" | "codex", cliSessionId: string | null = null) {
  freshStart();
  const { id: taskId } = await store.createTask({ title: "Task" });
  const { id } = await store.createSession({ taskId, agent, status: "running", cliSessionId });
  const token = issueSessionToken(id, taskId);
  return {
    id,
    usage: async () => (await store.getSession(id))?.usage,
    async post(metrics: object | string | Buffer, headers: Record<string, string> = {}, address = id) {
      const isRaw = typeof metrics === "string" || Buffer.isBuffer(metrics);
      const request = new Request(`http://127.0.0.1/api/sessions/${address}/usage`, {
        method: "POST",
        headers: { authorization: `Bearer ${token}`, "content-type": "application/json", ...headers },
        body: isRaw ? (metrics as BodyInit) : JSON.stringify(metrics),
      });
      const response = await POST(request, { params: Promise.resolve({ id: address }) });
      return response.status === 200 ? response.json() : response.status;
    },
  };
}

test("what Codex used at the same time adds up, and its cached input counts once", async () => {
  const { post, usage } = await agentSession("codex");
  const turn = (temporality?: number) =>
    exported(
      "codex.turn.token_usage",
      [
        { value: "1000", token_type: "input" },
        { value: 800, token_type: "cached_input" },
        { value: 50, token_type: "output" },
        { value: 9, token_type: "reasoning" },
        { value: 0, token_type: "output", model: "unused" },
      ],
      temporality,
    );
  expect(await Promise.all([post(turn()), post(turn())])).toEqual([{}, {}]);
  await post(turn(2));
  expect(await usage()).toMatchObject({
    conversations: { codex: { input: 400, cacheRead: 1600, cacheWrite: 0, output: 100 } },
    models: ["shared"],
  });
});

test("Claude Code's use is kept for each conversation, for so many of them", async () => {
  const { post, usage } = await agentSession("claude", CONVERSATION);
  const delta = "AGGREGATION_TEMPORALITY_DELTA";
  await post(exported("claude_code.token.usage", [{ value: 1, type: "cacheCreation" }], delta));
  for (let count = 1; count <= 20; count++) {
    const point = { value: 1, type: "input", "session.id": `c${count}`, model: `model-${count}` };
    await post(exported("claude_code.token.usage", [point]));
  }
  const time = { value: 2, type: "cli", "session.id": "new", model: "model-18" };
  await post(exported("claude_code.active_time.total", [time, { ...time, type: "user", model: "x" }]));
  await post(exported("claude_code.cost.usage", [{ value: "0.1234567", model: "with space" }]));
  const used = await usage();
  expect(Object.keys(used!.conversations)).toEqual([
    CONVERSATION,
    ...Array.from({ length: 19 }, (_, at) => `c${at + 1}`),
  ]);
  expect(used).toMatchObject({
    costUsd: 0.123457,
    activeSeconds: 2,
    models: ["model-18", "model-20", "model-19", "model-17", "model-16"],
  });
});

test("exports that can't be read or come from nobody change nothing, and only real failures are logged", async () => {
  const log = vi.spyOn(console, "error").mockImplementation(() => {});
  const { post, usage, id } = await agentSession("claude");
  const good = exported("claude_code.cost.usage", [{ value: 1 }]);
  const packed = { "content-encoding": "gzip" };
  expect(await post(good, {}, id.toUpperCase().replace(/^./, "X"))).toBe(400);
  expect(await post(good, { authorization: "Bearer tns_other" })).toEqual({});
  expect(await post(good, { "content-type": "text/plain" })).toEqual({});
  expect(await post("{")).toEqual({});
  expect(await post(" ".repeat(2_097_153))).toEqual({});
  expect(await post(gzipSync(" ".repeat(2_097_153)), packed)).toEqual({});
  expect(log).not.toHaveBeenCalled();
  expect(await post(JSON.stringify(good), packed)).toEqual({});
  expect(log).toHaveBeenCalledExactlyOnceWith("[ombrisk] session usage", expect.any(Error));
  expect(await usage()).toBeNull();
  await post(gzipSync(JSON.stringify(good)), packed);
  expect(await usage()).toMatchObject({ costUsd: 1 });
  // The last numbers come when the work is handed back.
  revokeSessionTokens([id]);
  await post(good);
  expect(await usage()).toMatchObject({ costUsd: 2 });
  log.mockRestore();
});
