import { expect, test, vi } from "vitest";
import { resumeSessionOrAsk, startSessionOrAsk } from "./start.ts";

test("only an agent's name is sent as one, and that the work belongs elsewhere is told", async () => {
  const elsewhere = { ok: false, error: "PLAN-1 runs on another computer.", remote: true };
  const sent: string[] = [];
  vi.stubGlobal("fetch", async (path: string, { body }: { body: string }) => {
    sent.push(path.replace("/api/actions/", "") + body);
    return Response.json(elsewhere);
  });
  expect(await startSessionOrAsk(1, "human", "terminal")).toEqual(elsewhere);
  expect(await startSessionOrAsk(1, "codex", null)).toEqual(elsewhere);
  expect(await resumeSessionOrAsk({ id: "s1" }, "desktop")).toEqual(elsewhere);
  expect(sent).toEqual([
    'startSessionAction[1,null,"terminal"]',
    'startSessionAction[1,"codex",null]',
    'resumeSessionAction["s1","desktop"]',
  ]);
});
