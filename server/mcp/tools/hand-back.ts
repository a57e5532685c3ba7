import { z } from "zod";
import { removeImageFiles } from "../../device/images.ts";
import { cutOffSessions } from "../../device/tokens.ts";
import { isOpenTask } from "../../domain/counts.ts";
import { isLiveSession } from "../../domain/sessions.ts";
import { oneLine, plainText, sameText } from "../../domain/text.ts";
import type { Criterion, Session, Task } from "../../domain/types.ts";
import { MODE } from "../../process/mode.ts";
import { takeLastAnswers } from "../../sessions/asks.ts";
import * as lifecycle from "../../sessions/lifecycle.ts";
import { store } from "../../store/facade.ts";
import { sessionCaller } from "../caller.ts";
import { taskKeyField } from "../fields.ts";
import { refuse } from "../refusal.ts";
import { defineTool } from "../registry.ts";
import { numbered, reportCounts } from "../report-texts.ts";
import { sessionLines } from "../session-texts.ts";
import {
  answerText,
  isOwnAgent,
  noteDoneWhen,
  sessionToFinish,
  startOutsideSession,
  storeImages,
  workTask,
} from "../session-work.ts";
import { countOf } from "../texts.ts";

const answerField = z.strictObject({
  item: z
    .union([z.int().min(1), z.string().max(400)])
    .describe("The Done when item's number, as start_task listed it, or its text"),
  verdict: z.enum(["met", "partly", "not_met"]),
  note: z.string().max(2000).describe("How you checked it, or what's missing").optional(),
});

type Answer = z.output<typeof answerField>;

const texts = () => z.array(z.string().max(2000)).max(50);

export const finishTask = defineTool({
  name: "finish_task",
  title: "Finish task",
  description:
    "Hands a task back for the user's review with a report of the work, which Tavrenly shows on the task: a summary, an answer to each Done when item, screenshots, how to check the result and questions. Outcome partial or blocked marks work that isn't finished.",
  kind: "write",
  input: {
    task: taskKeyField,
    session: z.string().optional(),
    summary: z
      .string()
      .max(2000)
      .describe("Required. One or two sentences on what changed and what the user should look at first")
      .optional(),
    outcome: z
      .enum(["done", "partial", "blocked"])
      .describe(
        "done (default): everything asked for is ready. partial: only some of it is. blocked: you can't go on without the user",
      )
      .optional(),
    criteria: z
      .array(answerField)
      .max(50)
      .describe("Your answer to each of the task's Done when items")
      .optional(),
    images: z
      .array(
        z.strictObject({
          path: z.string().max(1000).describe("Path of a PNG, JPEG, GIF or WebP file on this computer"),
          caption: z.string().max(500).describe("What it shows").optional(),
        }),
      )
      .max(20, "finish_task takes 20 images: add the others with attach_image first")
      .describe("Screenshots of the result, or other images that show it. Save them as files first")
      .optional(),
    verify: texts()
      .describe(
        "Steps the user can follow to check the result: a command to run, a page to open, what to look for",
      )
      .optional(),
    questions: texts().describe("Decisions or answers you need from the user").optional(),
    details: z
      .string()
      .max(100_000)
      .describe("Anything longer, in Markdown: what you did and why, trade-offs, test results, findings")
      .optional(),
    links: z
      .array(z.strictObject({ label: z.string().max(200), url: z.string().max(2000) }))
      .max(50)
      .describe("Pull requests, commits, previews or documents (http or https links)")
      .optional(),
    follow_ups: z
      .array(taskKeyField)
      .max(50)
      .describe("Keys of tasks you created for work outside this one")
      .optional(),
    note: z.string().max(2000).describe("Older name for summary").optional(),
  },
  async handler({ outcome = "done", criteria: answers = [], images = [], links: given = [], ...input }) {
    const task = await workTask(input.task, input.session);
    const { key, doneWhen } = task;
    const summary = oneLine(input.summary ?? input.note, 2000);
    if (!summary) {
      refuse(
        "finish_task needs a summary: one or two sentences on what changed and what the user should look at first.",
      );
    }
    const found = await sessionToFinish(task, input.session);
    const haveChanged = noteDoneWhen(task, found);
    if (doneWhen.length > 0 && (answers.length > 0 ? haveChanged : outcome !== "blocked")) {
      const why = haveChanged
        ? `${key}'s Done when has changed meanwhile. Take that into account.`
        : `${key} lists what "done" means.`;
      refuse(
        [
          `${why} Answer each item in criteria (verdict met, partly or not_met, with a note), then call finish_task again:`,
          ...numbered(doneWhen),
        ].join("\n"),
      );
    }
    const criteria = criteriaOf(task, answers);
    const followUps = await followUpsOf(task, input.follow_ups ?? []);
    const links = given
      .map(({ label, url }) => ({ label: label.trim() || url.trim(), url: url.trim() }))
      .filter(({ url }) => /^https?:\/\/\S+$/i.test(url));
    if (MODE === "web" && images.length > 0) {
      refuse(
        "Tavrenly Cloud's MCP server can't read files from your computer, so it can't attach images. Describe what they'd show in the report's details, or link to it. Call finish_task again without images.",
      );
    }

    const stored = storeImages(images, task, found);
    const session = await (async () => {
      await refuseUnheard(task, found);
      const session = found ?? (await startOutsideSession(task));
      await lifecycle.finishTask(task.id, {
        sessionId: session.id,
        summary,
        by: "agent",
        session,
        handBack: {
          outcome,
          details: input.details,
          criteria,
          verify: filled(input.verify),
          questions: filled(input.questions),
          links,
          followUps: followUps.known,
          images: stored,
        },
      });
      return session;
    })().catch(async (failure) => {
      // Images that the report has already taken in stay with it.
      const orphans: string[] = [];
      for (const { img } of stored) if (!(await store.attachmentFile(img.id))) orphans.push(img.file);
      removeImageFiles(orphans);
      throw failure;
    });

    const report = await store.latestSessionReport(session.id);
    const unanswered = criteria.filter(({ verdict }) => verdict === null).map(({ text }) => `"${text}"`);
    const lines = [
      `Recorded your report for ${key} (${(report && reportCounts(report)) || "summary only"}). It waits for the user's check.`,
      unanswered.length > 0 && outcome !== "blocked" && `Not answered: ${unanswered.join(", ")}.`,
      followUps.unknown.length > 0 &&
        `Left out follow-ups that aren't Tavrenly tasks: ${followUps.unknown.join(", ")}.`,
      links.length < given.length && "Left out links that aren't http or https.",
      outcome !== "done" &&
        `You handed it back as ${outcome}: tasks that wait for ${key} wait until the user marks it done.`,
      "You can stop here.",
    ];
    const caller = sessionCaller();
    if (caller) cutOffSessions([caller.sessionId]);
    return lines.filter(Boolean).join("\n");
  },
});

/** An agent that went on without an answer gets it before it stops. Who has ended the work wants no more of it. */
async function refuseUnheard(task: Task, session: Session | null): Promise<void> {
  if (!session || !isOpenTask(task) || !isLiveSession(session) || !isOwnAgent(session)) return;
  const answers = await takeLastAnswers(session);
  if (answers.length === 0) return;
  const heading = "The user has answered you meanwhile. Take that into account, then call finish_task again.";
  refuse([heading, ...answers.map(answerText)].join("\n\n"));
}

const filled = (list: readonly string[] = []) => list.map((text) => text.trim()).filter(Boolean);

/** The task's Done when items with the agent's answers, then the answers that belong to none. */
function criteriaOf({ key, doneWhen }: Task, answers: readonly Answer[]): Criterion[] {
  const items: Criterion[] = doneWhen.map((text) => ({ text, verdict: null, note: "" }));
  const others: Criterion[] = [];
  for (const { item, verdict, note = "" } of answers) {
    const text = String(item).trim();
    const answer = { verdict, note: note.trim() };
    const place = /^\d+$/.test(text) ? Number(text) - 1 : placeOf(text, doneWhen);
    const named = place === null ? undefined : items[place];
    if (named) Object.assign(named, answer);
    else if (place !== null) {
      refuse(
        doneWhen.length > 0
          ? `${key}'s Done when has ${countOf(doneWhen.length, "item")}; there's no item ${text}.`
          : `${key} has no Done when items. Pass the text of what you checked as item.`,
      );
    } else if (text) others.push({ text, ...answer });
  }
  return [...items, ...others].slice(0, 50);
}

/** The item that an agent names in its own words: the same text, else the only one that holds it or lies in it. */
function placeOf(text: string, items: readonly string[]): number | null {
  const same = items.findIndex((item) => sameText(item, text));
  if (same >= 0) return same;
  const wanted = plainText(text);
  const alike = items.flatMap((item, place) =>
    wanted && (plainText(item).includes(wanted) || wanted.includes(plainText(item))) ? [place] : [],
  );
  return alike.length === 1 ? alike[0]! : null;
}

async function followUpsOf(task: Task, keys: readonly string[]) {
  const known: string[] = [];
  const unknown: string[] = [];
  for (const key of new Set(filled(keys))) {
    // Digits alone would name a task by its number, which no agent ever sees.
    const found = /^\d+$/.test(key) ? null : await store.getTask(key);
    if (!found) unknown.push(key);
    else if (found.id !== task.id && !known.includes(found.key)) known.push(found.key);
  }
  return { known, unknown };
}

export const closeSession = defineTool({
  name: "close_session",
  title: "Close agent session",
  description:
    "Mark a running session as closed, e.g. when its terminal was closed or it got stuck. The task goes back to Todo.",
  kind: "delete",
  input: { session: z.string().describe("Session id from list_sessions") },
  async handler({ session: id }) {
    const sessionId = id.trim();
    if (!(await lifecycle.closeSession(sessionId)))
      refuse(`No session ${id}. list_sessions shows session ids.`);
    const session = (await store.getSession(sessionId))!;
    const task = await store.getTask(session.taskId);
    const [line] = await sessionLines([session], new Map(task ? [[task.id, task]] : []));
    return line!;
  },
});
