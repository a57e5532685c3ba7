import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { TaskInput } from "../../store/contract.ts";
import { store } from "../../store/facade.ts";
import { freshStart } from "../../store/fresh-start.testing.ts";
import { shellData } from "./shell.ts";

beforeEach(() => {
  vi.useFakeTimers({ now: new Date("2026-03-05T10:00:00"), toFake: ["Date"] });
  freshStart();
});
afterEach(() => {
  vi.useRealTimers();
});

test("the sidebar counts what is open in the inbox, and what is late, due or planned today", async () => {
  const tasks: Partial<TaskInput>[] = [
    {},
    { dueDate: "2026-03-04" },
    { dueDate: "2026-03-05T17:00", areaId: "work" },
    { plannedDate: "2026-03-05", areaId: "work" },
    { plannedDate: "2026-03-04", dueDate: "2026-03-06", areaId: "work" },
    { dueDate: "2026-03-05", status: "done" },
  ];
  for (const fields of tasks) await store.createTask({ title: "Task", ...fields });
  expect((await shellData()).counts).toEqual({ inbox: 2, today: 3, sessions: 0 });
});
