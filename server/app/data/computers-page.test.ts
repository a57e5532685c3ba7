import { expect, test } from "vitest";
import { updateDevice } from "../../device/config.ts";
import { randomId } from "../../device/random-id.ts";
import { inAccount } from "../../store/both-stores.testing.ts";
import { store } from "../../store/facade.ts";
import { computersPage } from "./computers-page.ts";

const account = inAccount();

test("the account's computers come with their own sessions: this one first, then the default one", async () => {
  const email = `${randomId()}@example.com`;
  const register = async (name: string) => {
    await account.begin({ email, code: "given" });
    return store.registerDevice(name, "windows");
  };
  const [gone, old, usual] = [await register("Gone"), await register("Old"), await register("Usual")];
  const here = await register("Here");
  expect(await computersPage()).toMatchObject({ hereId: null, registering: true, problem: null });

  updateDevice({ deviceId: here });
  await store.setDefaultDevice(usual);
  await store.revokeDevice(gone);
  const { id: taskId, key } = await store.createTask({ title: "Task" });
  for (let at = 0; at < 7; at++) {
    await store.createSession({ taskId, agent: "codex", status: "running", deviceId: old });
  }
  const waiting = await store.createSession({ taskId, agent: "codex", status: "finished", deviceId: old });
  const { computers, hereId } = await computersPage();
  expect(hereId).toBe(here);
  expect(computers.map(({ name, sessions, more }) => [name, sessions.length, more])).toEqual([
    ["Here", 0, 0],
    ["Usual", 0, 0],
    ["Old", 6, 2],
  ]);
  expect(computers[2]!.sessions[0]).toMatchObject({ id: waiting.id, key });
});

test("a computer that the account can't have says why", async () => {
  await account.begin({});
  const problem = expect.stringContaining("Set up two-factor sign-in");
  expect(await computersPage()).toMatchObject({ computers: [], registering: false, problem });
});
