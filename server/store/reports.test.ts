/*
 * Tests how reports and images are stored, read and deleted through the `store` facade.
 * `onBothStores` takes the suite as a callback, and a fresh task is made before each test. The
 * helpers `session`, `report` and `savedImage` create the rest, in that order where a test needs
 * it: a report names a session, and an image must have its file on disk before it is recorded.
 * Expected values are written for input that is untidy on purpose, so they also show what the
 * store cleans.
 */
import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, describe, expect, test } from "vitest";
import { randomId } from "../device/random-id.ts";
import type { StoredImage } from "../domain/types.ts";
import { onBothStores } from "./both-stores.testing.ts";
import type { ReportInput } from "./contract.ts";
import { store } from "./facade.ts";

onBothStores((plan) => {
  let taskId: number;
  beforeEach(async () => {
    taskId = (await store.createTask({ title: "Task", areaId: plan.area("WRK") })).id;
  });

  // The start is a fixed stamp so that a test can decide which of two sessions is the newer one.
  const session = async (startedAt = "2026-03-05T09:00:00") =>
    (await store.createSession({ taskId, agent: "codex", startedAt })).id;

  // Without an `outcome` in `input`, the store's own default applies; the test of held tasks
  // relies on it.
  const report = (sessionId: string, input: Partial<ReportInput> = {}) =>
    store.createReport({ sessionId, taskId, summary: "Done", ...input });

  // Puts the file where the store looks for it. The file is empty: `bytes` and `width` are made-up
  // values, not measured ones.
  function savedImage(): StoredImage {
    const id = randomId();
    mkdirSync(join(plan.folder, "attachments"), { recursive: true });
    writeFileSync(join(plan.folder, "attachments", `${id}.png`), "");
    return { id, file: `${id}.png`, mime: "image/png", bytes: 9, width: 3, height: null };
  }

  test("a report reads back clean, with its session's agent and its follow-up tasks", async () => {
    const sessionId = await session();
    // Untidy input: spaces around the summary, a link without a label, one that isn't a web
    // address, and the same key in two spellings.
    const id = await report(sessionId, {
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
    const changes = { changes: "Bigger", changesAt: "2026-03-06T10:00:00" };
    await store.setReportChanges(id, changes.changes, changes.changesAt);
    const read = await store.latestReport(taskId);
    // The unlabelled link takes its address as label and the ftp link is gone. "wrk-1" is kept but
    // finds no task, because keys are compared with their case.
    expect(read).toMatchObject({
      agent: "codex",
      summary: "Half of it",
      details: "",
      verify: [],
      links: [{ label: "https://example.com", url: "https://example.com" }],
      followUps: [
        { key: "WRK-1", title: "Task", href: `/area/${plan.area("WRK")}?task=WRK-1` },
        { key: "wrk-1", title: null, href: null },
      ],
      ...changes,
      diff: null,
    });
    expect(await store.latestSessionReport(sessionId)).toEqual(read);
    // `questions` and `images` are counts here, not lists.
    const brief = { id, outcome: "partial", questions: 1, images: 0 };
    // "other" has no report, so the map has no entry for it.
    expect(await store.reportBriefs([sessionId, "other"])).toEqual(
      new Map([[sessionId, { ...brief, changes: { at: changes.changesAt, answers: false } }]]),
    );
    // A report can't be stored for a session that doesn't exist.
    await expect(report("0000000000000000")).rejects.toThrow(/foreign key/i);
  });

  test("the newest reports of each task and session come first, and only as many as asked for", async () => {
    const sessionId = await session();
    const newest: number[] = [];
    // `unshift` puts the latest id in front, which gives the order that the store should return.
    for (let made = 0; made < 6; made++) newest.unshift(await report(sessionId));
    const ids = (reports: { id: number }[] | undefined) => reports?.map(({ id }) => id);
    // Six reports exist and five come back: that is the limit per task when none is given. The
    // same call for a session returns all six.
    expect(ids((await store.reportsForTasks([taskId, 0])).get(taskId))).toEqual(newest.slice(0, 5));
    expect(ids((await store.reportsForTasks([taskId], 2)).get(taskId))).toEqual(newest.slice(0, 2));
    expect(ids((await store.reportsForSessions([sessionId])).get(sessionId))).toEqual(newest);
    expect((await store.reportBriefs([sessionId])).get(sessionId)?.id).toBe(newest[0]);
    // An empty list of ids must give an empty map rather than an error.
    for (const none of [store.reportsForSessions([]), store.reportsForTasks([]), store.reportBriefs([])]) {
      expect((await none).size).toBe(0);
    }
  });

  test("a task is held while its newest session's last word is that it isn't done", async () => {
    const older = await session();
    await report(older, { outcome: "blocked" });
    expect(await store.heldOutcomes()).toEqual(new Map([[taskId, "blocked"]]));
    // It starts a day after the other one. With no report yet, it already lifts the hold that the
    // older session's "blocked" had put on the task.
    const newer = await session("2026-03-06T09:00:00");
    expect((await store.heldOutcomes()).size).toBe(0);
    await report(newer, { outcome: "partial" });
    expect(await store.heldOutcomes()).toEqual(new Map([[taskId, "partial"]]));
    // The second report of the same session replaces "partial" as its last word.
    await report(newer);
    expect((await store.heldOutcomes()).size).toBe(0);
  });

  describe("an image", () => {
    test("waits for its session's next report, and waits again when that is deleted", async () => {
      const sessionId = await session();
      // One space and 600 letters. The expected 500 letters show that the text is trimmed before
      // it is cut; the other way round, 499 would be left.
      const caption = ` ${"x".repeat(600)}`;
      const image = await store.addAttachment(savedImage(), { taskId, sessionId, caption });
      expect(image).toMatchObject({ reportId: null, caption: "x".repeat(500), width: 3, height: null });
      const waiting = async () => (await store.pendingImages([sessionId])).get(sessionId) ?? [];
      expect(await waiting()).toEqual([image]);

      const id = await report(sessionId);
      // Added after the report, so it isn't among the report's images and waits for the next one.
      await store.addAttachment(savedImage(), { taskId, sessionId });
      expect((await store.latestReport(taskId))?.images).toEqual([{ ...image, reportId: id }]);
      expect((await store.reportBriefs([sessionId])).get(sessionId)).toMatchObject({ images: 1 });
      expect(await waiting()).toHaveLength(1);
      await store.deleteReport(id);
      // The image of the deleted report joins the one that was still waiting, which makes two.
      expect(await waiting()).toHaveLength(2);
      expect(await store.countSessionImages(sessionId)).toBe(2);
      const file = { file: `${image.id}.png`, mime: "image/png", here: true };
      // `here` tells that the file is on this computer's disk.
      expect(await store.attachmentFile(image.id)).toEqual(file);
    });

    // Six images are added so quickly that they can share a time stamp, and their ids are random.
    // The order must hold both while they wait and once a report has them.
    test("keeps its place among those of one second", async () => {
      const sessionId = await session();
      const came: string[] = [];
      for (const caption of ["one", "two", "three", "four", "five", "six"]) {
        came.push((await store.addAttachment(savedImage(), { taskId, sessionId, caption })).id);
      }
      const ids = (images: { id: string }[] | undefined) => images?.map(({ id }) => id);
      expect(ids((await store.pendingImages([sessionId])).get(sessionId))).toEqual(came);
      await report(sessionId);
      expect(ids((await store.latestReport(taskId))?.images)).toEqual(came);
    });

    test("leaves no file behind when it can't be recorded", async () => {
      const image = savedImage();
      // No task has the id 0, so the row is refused after `savedImage` has already written the
      // file. The store has to remove that file itself.
      await expect(store.addAttachment(image, { taskId: 0 })).rejects.toThrow(/foreign key/i);
      expect(existsSync(join(plan.folder, "attachments", image.file))).toBe(false);
      expect(await store.attachmentFile(image.id)).toBeNull();
    });
  });
});
