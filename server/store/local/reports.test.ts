import { expect, test } from "vitest";
import { randomId } from "../../device/random-id.ts";
import { freshStart } from "../fresh-start.testing.ts";
import { addAttachment, pendingImages } from "./reports.ts";
import { createSession } from "./sessions.ts";
import { createTask } from "./tasks.ts";

test("an image stays in its place among those of the same second", () => {
  freshStart();
  const { id: taskId } = createTask({ title: "Task" });
  const { id: sessionId } = createSession({ taskId, agent: "claude" });
  const captions = ["before", "after", "1", "2", "3"];
  for (const caption of captions) {
    const id = randomId();
    const image = { id, file: `${id}.png`, mime: "image/png", bytes: 9, width: 3, height: null } as const;
    addAttachment(image, { taskId, sessionId, caption });
  }
  const images = pendingImages([sessionId]).get(sessionId);
  expect(images?.map(({ caption }) => caption)).toEqual(captions);
});
