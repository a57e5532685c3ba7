import { expect, test, vi } from "vitest";
import { onBothStores } from "../store/both-stores.testing.ts";
import { store } from "../store/facade.ts";
import { changeTasks, closeSession, finishTask } from "./lifecycle.ts";
import { noteEnded } from "./signals.ts";

type Read = "listTasks" | "listSessions" | "getTask" | "getSession";

const mark = (status: "done" | "canceled") => (_: string, taskId: number) =>
  changeTasks(new Map([[taskId, { status }]]));

onBothStores(() => {
  test("what an agent hands back waits for the user's check, also when something else ends it at that moment", async () => {
    // The hand-back arrives between what the other one reads and what it writes.
    const ends: [read: Read, end: (id: string, taskId: number) => Promise<unknown>][] = [
      ["listTasks", mark("done")],
      ["listTasks", mark("canceled")],
      ["listSessions", mark("done")],
      ["getTask", mark("done")],
      ["getSession", (id) => closeSession(id)],
      ["getSession", (id) => noteEnded(id, id)],
    ];
    for (const [at, [read, end]] of ends.entries()) {
      const { id: taskId } = await store.createTask({ title: "Task", status: "progress" });
      const session = await store.createSession({
        taskId,
        agent: "claude",
        surface: "desktop",
        status: "running",
      });
      const readNow = store[read] as (...input: unknown[]) => Promise<never>;
      vi.spyOn(store, read).mockImplementationOnce(async (...input: unknown[]) => {
        const found = await readNow(...input);
        await finishTask(taskId, { by: "agent", session });
        return found;
      });
      await end(session.id, taskId);
      const states = [(await store.getTask(taskId))?.status, (await store.getSession(session.id))?.status];
      expect([at, ...states]).toEqual([at, "review", "finished"]);
    }
  });
});
