import { expect, test } from "vitest";
import { freshStart } from "../fresh-start.testing.ts";
import { resetLocal } from "./copies.ts";
import { addSessionEvent, createSession, sessionEvents } from "./sessions.ts";
import { createTask } from "./tasks.ts";

test("a session's events are found in a new plan, where they count from 1 again", () => {
  freshStart();
  const started = () => {
    const { id } = createSession({ taskId: createTask({ title: "Task" }).id, agent: "claude" });
    addSessionEvent(id, "started");
    return sessionEvents(id);
  };
  expect(started()).toMatchObject([{ id: 1, kind: "started" }]);
  resetLocal("empty");
  expect(started()).toMatchObject([{ id: 1, kind: "started" }]);
});
