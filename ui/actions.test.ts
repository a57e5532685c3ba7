import { expect, test, vi } from "vitest";
import { actions } from "./actions.ts";

test("saves of one record arrive in the order they were made, and other records don't wait", async () => {
  const sent: string[] = [];
  const answers: ((answer: Response) => void)[] = [];
  vi.stubGlobal("fetch", (path: string, { body }: { body: string }) => {
    // A test before this one in the process may have left something that still asks.
    if (!path.startsWith("/api/actions/")) return Promise.reject(new Error("Nobody answers"));
    sent.push(path.replace("/api/actions/", "") + body);
    return new Promise<Response>((answer) => answers.push(answer));
  });
  const saves = [
    actions.updateTaskAction(7, { title: "First" }),
    actions.updateTaskAction(7, { title: "Second" }),
    actions.deleteTaskAction(7),
    actions.updateTaskAction(8, { title: "Other" }),
    actions.toggleSubtaskAction(9, true),
  ];
  const first = [
    'updateTaskAction[7,{"title":"First"}]',
    'updateTaskAction[8,{"title":"Other"}]',
    "toggleSubtaskAction[9,true]",
  ];
  expect(sent).toEqual(first);

  // A failed save holds back the next one no longer than a good one.
  answers[0]!(Response.json({ error: "Out of space" }, { status: 500 }));
  await expect(saves[0]).rejects.toThrow("Out of space");
  await vi.waitFor(() => expect(sent).toEqual([...first, 'updateTaskAction[7,{"title":"Second"}]']));
  answers[3]!(Response.json({ ok: true }));
  await vi.waitFor(() => expect(sent.at(-1)).toBe("deleteTaskAction[7]"));

  // Two ways to change one order are one after the other.
  actions.reorderProjectsAction(["a", "b"]);
  actions.moveProjectsAction(["a"], "work", ["b", "a"]);
  expect(sent.at(-1)).toBe('reorderProjectsAction[["a","b"]]');
  answers.at(-1)!(Response.json({ ok: true }));
  await vi.waitFor(() => expect(sent.at(-1)).toBe('moveProjectsAction[["a"],"work",["b","a"]]'));

  // An agent that is started reads all that was changed before, and what comes later doesn't wait for it.
  const { startSessionAction } = actions as unknown as Record<string, (taskId: number) => Promise<unknown>>;
  startSessionAction!(8);
  expect(sent.at(-1)).toContain("moveProjectsAction");
  for (const answer of answers) answer(Response.json({ ok: true }));
  await vi.waitFor(() => expect(sent.at(-1)).toBe("startSessionAction[8]"));
  actions.updateTaskAction(8, { title: "Later" });
  expect(sent.at(-1)).toBe('updateTaskAction[8,{"title":"Later"}]');
});
