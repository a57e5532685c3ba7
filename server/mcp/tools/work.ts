import { z } from "zod";
import { removeImageFiles } from "../../device/images.ts";
import { tokenOfSession } from "../../device/tokens.ts";
import { AGENT_LABEL } from "../../domain/agents.ts";
import { attentionOf, planText, wasEndedByYou, wasHandedBack } from "../../domain/attention.ts";
import { endingOf, isOpenTask } from "../../domain/counts.ts";
import { momentOf } from "../../domain/dates.ts";
import { isAnswers, isLiveSession } from "../../domain/sessions.ts";
import { cut, oneLine } from "../../domain/text.ts";
import type { EventKind, Session, SessionReport, Task } from "../../domain/types.ts";
import { MODE } from "../../process/mode.ts";
import { isEnding } from "../../process/stop.ts";
import {
  acceptedAnswer,
  hasHeard,
  logAnswer,
  openAsk,
  QUESTION_CALL_MS,
  QUESTION_OPEN_MS,
  takeAnswers,
  waitForAnswer,
} from "../../sessions/asks.ts";
import { store, together } from "../../store/facade.ts";
import { sessionCaller } from "../caller.ts";
import { agentField, taskKeyField } from "../fields.ts";
import { refuse } from "../refusal.ts";
import { defineTool } from "../registry.ts";
import { imageText } from "../report-texts.ts";
import {
  answerText,
  goneText,
  isOwnAgent,
  noteDoneWhen,
  noteEnvironment,
  startOutsideSession,
  storeImages,
  workSession,
  workTask,
} from "../session-work.ts";
import { taskText } from "../task-text.ts";
import { stampText } from "../texts.ts";

/* What an agent calls while it works on its task. */

const sessionField = z.string().describe("Your session id").optional();

export const startTask = defineTool({
  name: "start_task",
  title: "Start task",
  description:
    "Records that an agent's session is starting work on a task, and returns the task with what its hand-back should contain. `environment` records what the session runs with, for the user to see.",
  kind: "write",
  input: {
    task: taskKeyField,
    session: z.string().describe("Session id given in your first message, if any").optional(),
    agent: agentField.optional(),
    environment: z
      .strictObject({
        model: z.string().max(80).describe("The model you run as").optional(),
        mcp_servers: z
          .array(z.string().max(60))
          .max(30)
          .describe(
            "Every MCP server you have tools from besides tavrenly, deferred ones too: the part between mcp__ and the next __ in those tools' names. Tavrenly tells the user which configured ones you don't have",
          )
          .optional(),
      })
      .describe("What you run with. Tavrenly shows it on the session as you report it")
      .optional(),
  },
  async handler({ task: key, session: sessionId, agent, environment = {} }) {
    const task = await workTask(key, sessionId);
    const session = (await workSession(task, sessionId)) ?? (await startOutsideSession(task, agent));
    if (wasEndedSince(task)) {
      refuse(`${OVER} If they want you to go on, they set ${task.key} back to Todo first.`);
    }
    await noteEnvironment(session, task, environment);
    await together(
      ["updateSession", session.id, { status: "running", finishedAt: null, endedAt: null }],
      ["addSessionEvent", session.id, "picked_up", `${AGENT_LABEL[session.agent]} read the task over MCP`],
      ...(task.status === "progress" ? [] : [["updateTask", task.id, { status: "progress" }] as const]),
    );
    // It reads them here.
    if (isOwnAgent(session)) await takeAnswers(session);
    const [current, report] = await Promise.all([store.getTask(task.id), store.latestReport(task.id)]);
    noteDoneWhen(current ?? task, session);
    const said = await saidBefore(task, report);
    return [
      ...reply(report),
      ...(said.length > 0 ? [`${SAID}\n\n${cut(said.join("\n\n"), MOST_SAID)}`, ""] : []),
      await taskText(current ?? task),
      ...rules(task, session),
    ].join("\n");
  },
});

/** What the user wrote about the last hand-back. */
function reply(report: SessionReport | null): string[] {
  if (!report?.changes) return [];
  const answers = isAnswers(report.changes);
  const did = answers ? "answered your questions" : "asked for changes";
  const next = answers ? "Go on with the task using these answers" : "Make these changes first";
  return [
    `The user reviewed your last hand-back and ${did} (${stampText(report.changesAt ?? "")}):`,
    report.changes,
    "",
    `${next}; your last report is at the end of the task below. Then hand the task back again with finish_task and a new report whose summary starts with what you changed.`,
    "",
  ];
}

const SAID = "What the user said about this task before, the newest first:";

/** Agents drop some of a much longer answer, which also holds the task. */
const MOST_SAID = 10_000;

/** What else the user has said to agents at work on the task: in a new conversation nothing of it is known. */
async function saidBefore({ id }: Task, latest: SessionReport | null): Promise<string[]> {
  const sessions = await store.listSessions({ taskId: id });
  const [asks, reports] = await Promise.all([
    store.listAsks({ sessionIds: sessions.map(({ id }) => id), status: ["answered"], kind: "question" }),
    store.reportsForTasks([id], 20),
  ]);
  const answers = asks
    .filter((ask) => acceptedAnswer(ask) !== null)
    .map((ask) => ({ at: Date.parse(ask.answeredAt ?? ask.askedAt), text: answerText(ask) }));
  const replies = (reports.get(id) ?? [])
    .filter((report) => report.changes && report.id !== latest?.id)
    .map(({ changes, changesAt }) => ({
      at: momentOf(changesAt ?? ""),
      text: `Of an earlier hand-back the user wrote: ${changes}`,
    }));
  return [...answers, ...replies].sort((one, other) => other.at - one.at).map(({ text }) => text);
}

function rules({ key, doneWhen }: Task, { id }: Session): string[] {
  const here = MODE === "desktop";
  const decide = here
    ? "user to decide something before you can go on, ask with ask_user: it waits for their answer, which they can give on any device."
    : "user to decide something before you can go on, ask in this conversation; report_progress with kind question also shows it on the task.";
  return [
    `\nTavrenly session: ${id}`,
    `Work on this task here. Keep the user posted with report_progress, but only when it matters: your plan once you have one (send it again as steps get done) and anything that changes the scope or the risk (kind issue). Skip routine updates. When you need the ${decide}`,
    `When it is ready for the user to check, call finish_task with task ${key}, session ${id} and a report:`,
    "- summary: one or two sentences on what changed and what the user should look at first;",
    ...(doneWhen.length > 0
      ? [
          "- criteria: your answer to each Done when item above (met, partly or not_met, with a short note on how you checked);",
        ]
      : []),
    ...(here
      ? [
          "- images: screenshots of anything you changed that can be seen. Save each as a PNG, JPEG, GIF or WebP file and pass its path; attach_image adds them while you work;",
        ]
      : []),
    "- verify: steps the user can follow to check the result, and questions: anything the user has to decide;",
    "- details: anything longer, in Markdown.",
    "If you can't finish, still call finish_task, with outcome partial or blocked, and say why. Do not mark the task done yourself.",
  ];
}

const OVER = "The user ended this session or took the task over. Stop here and ask in this conversation.";

/**
 * How the task had ended already when the agent that calls was started on it. Nobody knows that of the user's own agents,
 * nor of those that an earlier version started.
 */
const endingAtStart = () => tokenOfSession(sessionCaller()?.sessionId)?.taskEnding;

/** Who starts an agent on a task that is over wants it to go on. Who ends the task later doesn't. */
const isEnded = (task: Task) => !isOpenTask(task) && endingOf(task) !== endingAtStart();

/** Whether that is known: such an agent hears it from each call, though it goes on in its terminal. */
const wasEndedSince = (task: Task) => endingAtStart() !== undefined && isEnded(task);

/** The session that is at work on the task. */
async function liveSession(task: Task, sessionId?: string): Promise<Session> {
  const session = await workSession(task, sessionId);
  if (session && isLiveSession(session) && !wasEndedSince(task)) return session;
  refuse(await overText(task, session ?? (await store.latestSession(task.id))));
}

/** What an agent hears whose session isn't at work any more. */
async function overText(task: Task, session: Session | null): Promise<string> {
  const { key, status } = task;
  const hasNoAccess = sessionCaller() !== null && session?.status === "closed";
  // Starting again would undo what the user did.
  if (isEnded(task) || hasNoAccess) return OVER;
  const startAgain = `Call start_task with task ${key}`;
  const events = session ? await store.sessionEvents(session.id) : [];
  if (wasEndedByYou(events)) return `${OVER} ${startAgain} only if they want you to go on.`;
  if (status === "review" && wasHandedBack(events)) {
    return `An agent has handed ${key} back, and it waits for the user's check. If you have more, add it with finish_task. ${startAgain} only if they want you to go on.`;
  }
  return `${key} has no running session. ${startAgain} first.`;
}

const MOST_UPDATES = 100;
const UPDATES: readonly string[] = ["plan", "progress", "issue", "question"] satisfies EventKind[];

const SAYS = {
  question: (agent: string, message: string) => `${agent} asks you: ${message}`,
  issue: (agent: string, message: string) => `${agent} ran into a problem: ${message}`,
  progress: (agent: string, message: string) => `${agent}: ${message}`,
};

export const reportProgress = defineTool({
  name: "report_progress",
  title: "Report progress",
  description:
    "Posts an update on the task an agent is working on, which the user sees in Tavrenly: the agent's plan (sent again as steps get done or it changes), a problem that changes the scope or the risk (kind issue), or a decision the agent needs from the user (kind question, which notifies the user). It doesn't wait for an answer and doesn't hand the work back.",
  kind: "create",
  input: {
    task: taskKeyField,
    session: sessionField,
    message: z.string().max(1000).describe("What happened or what you need, in a sentence or two").optional(),
    kind: z
      .enum(["progress", "issue", "question"])
      .describe(
        "progress (default); issue: something that changes the scope or the risk; question: a decision you need from the user",
      )
      .optional(),
    plan: z
      .array(
        z.strictObject({
          step: z.string().min(1).max(120).describe("A step, as a short outcome"),
          done: z.boolean().describe("Whether it's done").optional(),
        }),
      )
      .max(15)
      .describe("Your whole plan, in order. Send it again when a step is done or the plan changes")
      .optional(),
  },
  async handler({ task: key, session: sessionId, kind = "progress", ...input }) {
    const task = await workTask(key, sessionId);
    const session = await liveSession(task, sessionId);
    const message = oneLine(input.message, 1000);
    const plan = (input.plan ?? [])
      .map(({ step, done = false }) => ({ text: oneLine(step, 120), done }))
      .filter(({ text }) => text);
    if (!message && plan.length === 0) refuse("Pass a message, a plan, or both.");
    const sent = (await store.sessionEvents(session.id)).filter((event) => UPDATES.includes(event.kind));
    if (sent.length >= MOST_UPDATES) {
      refuse("This session already sent 100 updates. Put the rest in your report when you call finish_task.");
    }

    const answer: string[] = [];
    if (plan.length > 0) {
      await store.addSessionEvent(session.id, "plan", planText(plan));
      const done = plan.filter((step) => step.done).length;
      answer.push(`Your plan is on ${task.key}: ${done} of ${plan.length} steps done.`);
    }
    if (message) {
      await store.addSessionEvent(session.id, kind, SAYS[kind](AGENT_LABEL[session.agent], message));
      answer.push(
        kind === "question"
          ? "Tavrenly shows your question on the task and notifies the user. Ask it in this conversation too, then wait for the answer here."
          : `Noted on ${task.key}.`,
      );
    }
    return answer.join(" ");
  },
});

export const askUser = defineTool({
  name: "ask_user",
  title: "Ask the user",
  description:
    "For agents: ask the user a question you need answered before you can go on, and wait for the answer. Tavrenly shows it on the task, notifies the user on their devices, and they answer in Tavrenly. A call waits up to 45 seconds; with no answer yet, call again with the ask it returned to keep waiting (up to 30 minutes in all). Don't ask the question again.",
  kind: "create",
  input: {
    task: taskKeyField,
    session: sessionField,
    question: z.string().max(4000).describe("Your question, with the options when there are some").optional(),
    ask: z
      .string()
      .max(60)
      .describe("The ask a previous call returned, to keep waiting for its answer")
      .optional(),
  },
  async handler({ task: key, session: sessionId, question = "", ask: askId }, gone) {
    const task = await workTask(key, sessionId);
    const session = await liveSession(task, sessionId);
    const ask =
      askId === undefined ? await openQuestion(session, question) : await ownQuestion(session, askId);
    const answered = async (answer: string) => {
      await logAnswer(session, ask, answer);
      return `The user answered:\n${answer}`;
    };
    const known = acceptedAnswer(ask);
    if (known !== null) return answered(known);
    if (ask.status !== "pending" && ask.status !== "answered") {
      refuse(
        "The user didn't answer in time. Ask again, ask in this conversation, or hand the task back as blocked.",
      );
    }

    // The session may have told of something else since the agent asked. Of several questions one is enough to show.
    const shown = attentionOf(await store.sessionEvents(session.id))?.kind;
    if (ask.status === "pending" && shown !== "question" && shown !== "permission") {
      await store.addSessionEvent(session.id, "question", ask.text);
    }
    await waitForAnswer(ask, QUESTION_CALL_MS, gone);
    // The agent's next call takes the answer.
    if (gone.aborted) refuse("Nobody waits for this answer any more.");
    // What came as the wait ended counts too.
    const now = await store.getAsk(ask.id);
    if (!now) return goneText(task.key, session.id);
    const answer = acceptedAnswer(now);
    if (answer !== null) return answered(answer);
    if (now.status === "answered") {
      return "An answer came from another device, but this computer takes answers only here. Ask in this conversation instead.";
    }
    if (now.status === "pending" && isEnding()) {
      // Who called again at once would find nobody, and some agents give up the tools of a server that is gone.
      return `No answer yet, and Tavrenly closes now, mostly to be updated. Wait two minutes before you use its tools again. Then call ask_user again with ask ${ask.id} (not the question again).`;
    }
    if (now.status === "pending" && Date.parse(now.expiresAt) > Date.now()) {
      return `No answer yet. To keep waiting, call ask_user again with ask ${ask.id} (not the question again), or go on with what you can do meanwhile.`;
    }
    if (now.status === "withdrawn") {
      const current = (await store.getSession(session.id)) ?? session;
      const own = (await store.getTask(task.id)) ?? task;
      return isLiveSession(current) && !wasEndedSince(own)
        ? "The user answers this in this conversation. Ask it here."
        : overText(own, current);
    }
    await store.settleAsk(ask.id, "expired");
    return "The user didn't answer within 30 minutes. Hand the task back with finish_task, outcome blocked, and the question in questions.";
  },
});

async function openQuestion(session: Session, question: string) {
  const text = question.trim();
  if (!text) refuse("Pass your question, or the ask a previous call returned.");
  return (
    (await standingQuestion(session, text)) ??
    (await openAsk(session, "question", text, null, QUESTION_OPEN_MS)) ??
    refuse("The user has too many questions of this session to answer. Wait for those answers first.")
  );
}

/** An agent whose call broke off has no ask to come back with: it puts the same question again. */
async function standingQuestion(session: Session, text: string) {
  const asks = await store.listAsks({ sessionIds: [session.id], status: ["pending", "answered"] });
  const ask = asks.find((ask) => ask.kind === "question" && ask.text === text);
  if (!ask) return null;
  if (ask.status === "pending") return Date.parse(ask.expiresAt) > Date.now() ? ask : null;
  if (acceptedAnswer(ask) === null) return null;
  // Who has the answer and asks the same again wants another.
  return hasHeard(session, ask, await store.sessionEvents(session.id)) ? null : ask;
}

async function ownQuestion(session: Session, askId: string) {
  const ask = await store.getAsk(askId.trim());
  if (ask?.sessionId === session.id && ask.kind === "question") return ask;
  refuse("This session has no such question. Ask it again with question.");
}

const MOST_IMAGES = 40;

export const attachImage = defineTool({
  name: "attach_image",
  title: "Attach image",
  description:
    "For agents: add a screenshot or another image (PNG, JPEG, GIF or WebP, up to 20 MB) to the task you're working on, so the user sees it with your report. Save the image as a file first and pass its path; Tavrenly keeps its own copy on this computer. You can also pass images to finish_task.",
  kind: "create",
  input: {
    task: taskKeyField,
    session: sessionField,
    path: z
      .string()
      .max(1000)
      .describe("Path of the image file on this computer. Relative paths are read from the task's folder"),
    caption: z.string().max(500).describe("What the image shows, in a few words").optional(),
  },
  async handler({ task: key, session: sessionId, path, caption }) {
    const task = await workTask(key, sessionId);
    const session =
      (await workSession(task, sessionId)) ??
      (await store.latestSession(task.id)) ??
      refuse(`${task.key} has no session yet. Call start_task with task ${task.key} first.`);
    if ((await store.countSessionImages(session.id)) >= MOST_IMAGES) {
      refuse("This session already has 40 images. Attach the ones that show the result best.");
    }
    const [image] = storeImages([{ path, caption }], task, session);
    const report = isLiveSession(session) ? null : await store.latestSessionReport(session.id);
    const { img, caption: shown } = image!;
    const place = { taskId: task.id, sessionId: session.id, reportId: report?.id ?? null };
    const attachment = await store.addAttachment(img, { ...place, caption: shown }).catch((failure) => {
      removeImageFiles([img.file]);
      throw failure;
    });
    const where = report
      ? ", in your last report"
      : ". It will be part of your report when you call finish_task";
    return `Attached ${imageText(attachment)} to ${task.key}${where}.`;
  },
});
