import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, describe, expect, test } from "vitest";
import { randomId } from "../../device/random-id.ts";
import type { StoredImage } from "../../domain/types.ts";
import type { ReportInput } from "../contract.ts";
import { freshStart } from "../fresh-start.testing.ts";
import {
  addAttachment,
  attachmentFile,
  countSessionImages,
  createReport,
  deleteReport,
  heldOutcomes,
  latestReport,
  latestSessionReport,
  pendingImages,
  reportBriefs,
  reportsForSessions,
  reportsForTasks,
  setReportChanges,
} from "./reports.ts";
import { createSession } from "./sessions.ts";
import { createTask } from "./tasks.ts";

let folder: string;
let taskId: number;

beforeEach(() => {
  folder = freshStart();
  taskId = createTask({ title: "Task", areaId: "work" }).id;
});

const session = (startedAt = "2026-03-05T09:00:00") =>
  createSession({ taskId, agent: "codex", startedAt }).id;

const report = (sessionId: string, input: Partial<ReportInput> = {}) =>
  createReport({ sessionId, taskId, summary: "Done", ...input });

function savedImage(): StoredImage {
  const id = randomId();
  mkdirSync(join(folder, "attachments"), { recursive: true });
  writeFileSync(join(folder, "attachments", `${id}.png`), "");
  return { id, file: `${id}.png`, mime: "image/png", bytes: 9, width: 3, height: null };
}

test("a report reads back clean, with its session's agent and its follow-up tasks", () => {
  const sessionId = session();
  const id = report(sessionId, {
    outcome: "partial",
    summary: " Half of it ",
    criteria: [{ text: "Works", verdict: "met", note: "" }],
    questions: ["Which?"],
    links: [
      { label: "", url: "https://example.com" },
      { label: "Files", url: "ftp://example.com" },
    ],
    followUps: ["WRK-1", "wrk-1"],
  });
  setReportChanges(id, "Bigger", "2026-03-06T10:00:00");
  const read = latestReport(taskId);
  expect(read).toMatchObject({
    agent: "codex",
    summary: "Half of it",
    details: "",
    verify: [],
    links: [{ label: "https://example.com", url: "https://example.com" }],
    followUps: [
      { key: "WRK-1", title: "Task", href: "/area/work?task=WRK-1" },
      { key: "wrk-1", title: null, href: null },
    ],
    changes: "Bigger",
    changesAt: "2026-03-06T10:00:00",
    diff: null,
  });
  expect(latestSessionReport(sessionId)).toEqual(read);
  expect(reportBriefs([sessionId, "other"])).toEqual(
    new Map([
      [
        sessionId,
        {
          id,
          outcome: "partial",
          questions: 1,
          images: 0,
          changes: { at: "2026-03-06T10:00:00", answers: false },
        },
      ],
    ]),
  );
  expect(() => report("0000000000000000")).toThrow("FOREIGN KEY");
});

test("the newest reports of each task and session come first, and only as many as asked for", () => {
  const sessionId = session();
  const newest = [1, 2, 3, 4, 5, 6].map(() => report(sessionId)).reverse();
  const ids = (reports: { id: number }[] | undefined) => reports?.map(({ id }) => id);
  expect(ids(reportsForTasks([taskId, 0]).get(taskId))).toEqual(newest.slice(0, 5));
  expect(ids(reportsForTasks([taskId], 2).get(taskId))).toEqual(newest.slice(0, 2));
  expect(ids(reportsForSessions([sessionId]).get(sessionId))).toEqual(newest);
  expect(reportsForSessions([]).size + reportsForTasks([]).size + reportBriefs([]).size).toBe(0);
});

test("a task is held while its newest session's last word is that it isn't done", () => {
  const older = session();
  report(older, { outcome: "blocked" });
  expect(heldOutcomes()).toEqual(new Map([[taskId, "blocked"]]));
  const newer = session("2026-03-06T09:00:00");
  expect(heldOutcomes().size).toBe(0);
  report(newer, { outcome: "partial" });
  expect(heldOutcomes()).toEqual(new Map([[taskId, "partial"]]));
  report(newer);
  expect(heldOutcomes().size).toBe(0);
});

describe("an image", () => {
  test("waits for its session's next report, and waits again when that is deleted", () => {
    const sessionId = session();
    const image = addAttachment(savedImage(), { taskId, sessionId, caption: ` ${"x".repeat(600)}` });
    expect(image).toMatchObject({ reportId: null, caption: "x".repeat(500), width: 3, height: null });
    expect(pendingImages([sessionId])).toEqual(new Map([[sessionId, [image]]]));

    const id = report(sessionId);
    addAttachment(savedImage(), { taskId, sessionId });
    expect(latestReport(taskId)?.images).toEqual([{ ...image, reportId: id }]);
    expect(reportBriefs([sessionId]).get(sessionId)).toMatchObject({ images: 1 });
    expect(pendingImages([sessionId]).get(sessionId)).toHaveLength(1);
    deleteReport(id);
    expect(pendingImages([sessionId]).get(sessionId)).toHaveLength(2);
    expect(countSessionImages(sessionId)).toBe(2);
    expect(attachmentFile(image.id)).toEqual({ file: `${image.id}.png`, mime: "image/png", here: true });
  });

  test("stays in its place among those of the same second", () => {
    const sessionId = session();
    const captions = ["before", "after", "1", "2", "3"];
    for (const caption of captions) addAttachment(savedImage(), { taskId, sessionId, caption });
    expect(
      pendingImages([sessionId])
        .get(sessionId)
        ?.map(({ caption }) => caption),
    ).toEqual(captions);
  });

  test("leaves no file behind when it can't be recorded", () => {
    const image = savedImage();
    expect(() => addAttachment(image, { taskId: 0 })).toThrow("FOREIGN KEY");
    expect(existsSync(join(folder, "attachments", image.file))).toBe(false);
    expect(attachmentFile(image.id)).toBeNull();
  });
});
