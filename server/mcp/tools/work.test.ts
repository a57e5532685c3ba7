import { mkdirSync, writeFileSync } from "node:fs";
import { join, resolve } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import type { Signal } from "../../agents/heard.ts";
import { updateDevice } from "../../device/config.ts";
import { dataDir } from "../../device/data-dir.ts";
import { issueSessionToken } from "../../device/tokens.ts";
import type { SessionAsk } from "../../domain/types.ts";
import { agentsComputer } from "../../sessions/agents-computer.testing.ts";
import { openAsk, passOnAnswer, withdrawAsks } from "../../sessions/asks.ts";
import { startSession } from "../../sessions/launch.ts";
import { changeTasks, closeSession, finishTask } from "../../sessions/lifecycle.ts";
import { resumeSession } from "../../sessions/resume.ts";
import { recordSignal } from "../../sessions/signals.ts";
import { store } from "../../store/facade.ts";
import { resetLocal } from "../../store/local/copies.ts";
import { connectAgent, startDay } from "../agent.testing.ts";

const PNG = Buffer.alloc(24);
Buffer.from("89504e470d0a1a0a", "hex").copy(PNG);
PNG.writeUInt32BE(1280, 16);
PNG.writeUInt32BE(720, 20);

function picture(name: string): string {
  const path = join(dataDir(), name);
  mkdirSync(dataDir(), { recursive: true });
  writeFileSync(path, PNG);
  return path;
}

/** A task with an agent that was started on it. */
async function atWork(task: { done_when?: string[] } = {}) {
  const owner = await startDay();
  await owner.call("create_task", { title: "Login page", area: "dev", ...task });
  const { id: taskId, key } = (await store.listTasks())[0]!;
  const session = await store.createSession({ taskId, agent: "claude" });
  const token = issueSessionToken(session.id, taskId);
  const agent = await connectAgent({ token });
  const kinds = async () => (await store.sessionEvents(session.id)).map(({ kind }) => kind);
  return { owner, agent, token, key, taskId, sessionId: session.id, kinds };
}

test("an agent takes its task up, reports, shows pictures and hands it back, once", async () => {
  const { owner, agent, key, taskId, sessionId, kinds } = await atWork({
    done_when: ["It opens", "Tests pass"],
  });
  const environment = { model: "gpt-5 <b>", mcp_servers: ["tavrenly", "files"] };
  const started = await agent.call("start_task", { task: key, session: sessionId, environment });
  expect(started).toContain(`\n\nTavrenly session: ${sessionId}\n`);
  expect(started).toContain("- criteria: your answer");
  expect(await store.getTask(taskId)).toMatchObject({ status: "progress" });

  await agent.call("start_task", { task: key, session: "", environment: { mcp_servers: ["tavrenly"] } });

  const plan = [{ step: "Draw", done: true }, { step: " Build " }];
  expect(await agent.call("report_progress", { task: key, plan, message: "No API yet", kind: "issue" })).toBe(
    `Your plan is on ${key}: 1 of 2 steps done. Noted on ${key}.`,
  );
  const path = picture("login.png");
  const gone = resolve("/nowhere.png");
  expect(await agent.call("attach_image", { task: key, path, caption: "Login" })).toBe(
    `Attached "Login", 1280×720 PNG, 1 KB to ${key}. It will be part of your report when you call finish_task.`,
  );
  const lines = (await store.sessionEvents(sessionId)).map(({ text }) => text);
  expect(lines).toContain("[x] Draw\n[ ] Build");
  expect(lines).toContain("Claude Code says it runs as gpt-5 b, with the MCP servers files");
  expect(lines).toContain("Claude Code says it runs with no other MCP servers");

  await agent.expectRefusals([
    [
      "finish_task",
      { task: key },
      "finish_task needs a summary: one or two sentences on what changed and what the user should look at first.",
    ],
    [
      "finish_task",
      { task: key, summary: "Done" },
      `${key} lists what "done" means. Answer each item in criteria (verdict met, partly or not_met, with a note), then call finish_task again:\n1. It opens\n2. Tests pass`,
    ],
    [
      "finish_task",
      { task: key, summary: "Done", criteria: [{ item: 3, verdict: "met" }] },
      `${key}'s Done when has 2 items; there's no item 3.`,
    ],
    [
      "finish_task",
      {
        task: key,
        summary: "Done",
        criteria: [{ item: 1, verdict: "met" }],
        images: [{ path }, { path: gone }],
      },
      `Tavrenly can't find ${gone}. Save the image to a file and pass its absolute path. Nothing was recorded; fix it and call again.`,
    ],
  ]);
  const handBack = {
    task: key,
    summary: " The  page is in. ",
    outcome: "partial",
    criteria: [
      { item: "it OPENS", verdict: "met" },
      { item: "Looks good", verdict: "partly", note: "Dark is off" },
    ],
    images: [{ path }],
    links: [
      { label: "", url: "https://x.org/1" },
      { label: "Bad", url: "ftp://x.org" },
    ],
    follow_ups: [key, "DEV-99", "1"],
  };
  expect(await agent.call("finish_task", handBack)).toBe(
    [
      `Recorded your report for ${key} (1 of 3 Done when items met · 1 not answered · 2 images). It waits for the user's check.`,
      'Not answered: "Tests pass".',
      "Left out follow-ups that aren't Tavrenly tasks: DEV-99, 1.",
      "Left out links that aren't http or https.",
      `You handed it back as partial: tasks that wait for ${key} wait until the user marks it done.`,
      "You can stop here.",
    ].join("\n"),
  );
  expect(await store.getTask(taskId)).toMatchObject({ status: "review" });
  expect(await store.latestReport(taskId)).toMatchObject({
    summary: "The page is in.",
    outcome: "partial",
    links: [{ label: "https://x.org/1", url: "https://x.org/1" }],
  });
  expect((await kinds()).at(-1)).toBe("finished");
  await expect(agent.call("get_task", { task: key })).rejects.toThrow();

  await store.setReportChanges((await store.latestReport(taskId))!.id, "Use blue", "2026-03-05T11:00:00");
  expect(await owner.call("start_task", { task: key })).toMatch(
    /^The user reviewed your last hand-back and asked for changes \(2026-03-05 11:00:00\):\nUse blue\n\nMake these changes first;/,
  );
});

test("whoever takes a task up hears what its user has said about it", async () => {
  const { agent, key, taskId, sessionId } = await atWork();
  const before = await store.createSession({ taskId, agent: "codex" });
  for (const [at, id] of [before.id, sessionId].entries()) {
    const ask = await openAsk((await store.getSession(id))!, "question", `Colour ${at}?`, null, 60_000);
    await store.answerAsk(ask!.id, "Green,\nplease");
  }
  for (const [hour, changes] of Object.entries({ 11: "Make it bigger", 12: "Round it" })) {
    const id = await store.createReport({ sessionId: before.id, taskId, summary: "Drawn" });
    await store.setReportChanges(id, changes, `2026-03-05T${hour}:00:00`);
  }
  const told = await agent.call("start_task", { task: key });
  expect(told).toContain("asked for changes (2026-03-05 12:00:00):\nRound it\n");
  const said = told.slice(told.indexOf("What the user said"), told.indexOf(`\n\n${key} ·`)).split("\n\n");
  expect(said.sort()).toEqual([
    "Asked: Colour 0?\nThe user answered: Green,\nplease",
    "Asked: Colour 1?\nThe user answered: Green,\nplease",
    "Of an earlier hand-back the user wrote: Make it bigger",
    "What the user said about this task before, the newest first:",
  ]);
  expect(await agent.call("finish_task", { task: key, summary: "Painted" })).toContain("Recorded");
});

test("an agent speaks for its own task alone, and never for the user's", async () => {
  const { owner, agent, key, sessionId } = await atWork();
  await owner.call("create_task", { title: "Taxes", area: "dev", agent: "human" });
  await agent.expectRefusals([
    [
      "start_task",
      { task: "DEV-2" },
      `This session works on ${key} (session ${sessionId}); it can only report on that task.`,
    ],
    [
      "report_progress",
      { task: key, message: " ", plan: [{ step: " " }] },
      "Pass a message, a plan, or both.",
    ],
  ]);
  await owner.expectRefusals([
    [
      "report_progress",
      { task: "DEV-2", message: "Hi" },
      "DEV-2 has no running session. Call start_task with task DEV-2 first.",
    ],
    [
      "start_task",
      { task: "DEV-2" },
      "DEV-2 is marked as the user's own task (human), so it never gets an agent session. Ask the user before changing that with update_task.",
    ],
  ]);
  expect(await owner.call("close_session", { session: sessionId })).toContain("· closed ·");
});

const over = "The user ended this session or took the task over. Stop here and ask in this conversation.";

test("an agent whose task the user ended isn't told to begin again, and may hand in what it has", async () => {
  const owner = await startDay();
  for (const [task, status] of [
    ["DEV-1", "done"],
    ["DEV-2", "canceled"],
  ] as const) {
    await owner.call("create_task", { title: "Rent", area: "dev" });
    await owner.call("start_task", { task });
    await owner.call("update_task", { task, status });
    await owner.expectRefusals([
      ["report_progress", { task, message: "Half of it" }, over],
      ["ask_user", { task, question: "Now?" }, over],
    ]);
    expect(await owner.call("finish_task", { task, summary: "Half of it" })).toContain(
      "Recorded your report",
    );
  }

  const task = "DEV-3";
  await owner.call("create_task", { title: "Rent", area: "dev" });
  await owner.call("start_task", { task });
  const [running] = await store.listSessions({ status: ["running"] });
  await owner.call("close_session", { session: running!.id });
  const onlyIfWanted = `${over} Call start_task with task ${task} only if they want you to go on.`;
  await owner.expectRefusals([["report_progress", { task, message: "Half of it" }, onlyIfWanted]]);
});

test("an agent doesn't begin what its user has ended since they started it, and still hands its work in", async () => {
  const { owner, agent, key, taskId, sessionId } = await atWork();
  const mark = (status: string) => owner.call("update_task", { task: key, status });
  const backFirst = `${over} If they want you to go on, they set ${key} back to Todo first.`;
  for (const status of ["done", "canceled"]) {
    const asked = agent.call("ask_user", { task: key, question: "Now?" });
    await vi.waitFor(async () => expect(await store.listAsks({ status: ["pending"] })).toHaveLength(1));
    await mark(status);
    expect(await asked).toBe(over);
    await agent.expectRefusals([
      ["report_progress", { task: key, message: "Half of it" }, over],
      ["start_task", { task: key }, backFirst],
    ]);
    await mark("todo");
  }
  expect(await agent.call("start_task", { task: key })).toContain("Tavrenly session:");

  // Another agent was quicker.
  await owner.call("finish_task", { task: key, summary: "All of it" });
  await mark("done");
  await agent.expectRefusals([["start_task", { task: key }, backFirst]]);
  expect(await agent.call("finish_task", { task: key, summary: "My part" })).toContain(
    "Recorded your report",
  );
  expect(await store.latestReport(taskId)).toMatchObject({ summary: "My part" });

  // Of one that an earlier version started nobody knows whether the task was over by then.
  await mark("done");
  const older = await connectAgent({ token: issueSessionToken(sessionId, taskId) });
  updateDevice(({ sessionTokens }) => {
    for (const token of Object.values(sessionTokens)) delete token.taskEnding;
    return { sessionTokens };
  });
  expect(await older.call("start_task", { task: key })).toContain("Tavrenly session:");
});

test("an agent that its user starts or resumes on a task that is over begins it anew, until they end it again", async () => {
  vi.useFakeTimers({ toFake: ["Date"], now: new Date("2026-03-05T10:00:00") });
  onTestFinished(() => {
    vi.useRealTimers();
  });
  const computer = agentsComputer();
  const { id, key } = await store.createTask({ title: "Rent", status: "done" });
  const begin = { task: key };
  const opens = [() => startSession(id, { reason: "you" }), (sessionId = "") => resumeSession(sessionId)];
  let sessionId: string | undefined;
  for (const [at, open] of opens.entries()) {
    vi.setSystemTime(new Date(`2026-03-05T1${at + 1}:00:00`));
    const opened = await open(sessionId);
    if (!opened.ok) throw new Error(opened.error);
    sessionId = opened.session.id;
    const { env } = await computer.start("claude", at + 1);
    const agent = await connectAgent({ token: env.OMBRISK_TOKEN });
    expect(await agent.call("report_progress", { ...begin, message: "On it" })).not.toContain(over);
    expect(await agent.call("start_task", begin)).toContain(`Tavrenly session: ${sessionId}`);
    await changeTasks(new Map([[id, { status: "done" }]]));
    expect(await agent.call("start_task", begin)).toContain(over);
    await agent.call("finish_task", { ...begin, summary: "Paid" });
    await changeTasks(new Map([[id, { status: "done" }]]));
  }
});

test("a question waits for its answer", async () => {
  const { agent, token, key, sessionId, kinds } = await atWork();
  const asked = agent.call("ask_user", { task: key, question: "Blue or red?" });
  const ask = await vi.waitFor(async () => {
    const [open] = await store.listAsks({ sessionIds: [sessionId], status: ["pending"] });
    if (!open) throw new Error("Nothing asked yet");
    return open;
  });
  expect((await kinds()).at(-1)).toBe("question");
  const session = (await store.getSession(sessionId))!;
  const answer = async (id: string, text: string) => passOnAnswer(session, await store.answerAsk(id, text));
  await answer(ask.id, "Blue");
  expect(await asked).toBe("The user answered:\nBlue");
  expect(await agent.call("ask_user", { task: key, ask: ask.id })).toBe("The user answered:\nBlue");
  expect((await kinds()).at(-1)).toBe("working");

  const open = async (question: string) =>
    (await openAsk(session, "question", question, null, 60_000)) as SessionAsk;
  // The server ended while the agent waited, and the user answered after its next start.
  const { id } = await open("Big or small?");
  await answer(id, "Big");
  expect((await kinds()).at(-1)).toBe("answered");
  const again = { task: key, question: "Big or small?" };
  expect(await agent.call("ask_user", again)).toBe("The user answered:\nBig");
  expect(await store.listAsks({ sessionIds: [sessionId] })).toHaveLength(2);

  // The agent ended its turn, so that only its user can tell it to fetch the answer.
  const hear = (kind: Signal) => recordSignal({ sessionId, hookedId: sessionId, kind, payload: {} });
  const late = await open("Now?");
  await hear("stop");
  await answer(late.id, "Yes");
  expect((await kinds()).at(-1)).toBe("waiting");
  await hear("prompt");
  expect(await agent.call("ask_user", { task: key, question: "Now?" })).toBe("The user answered:\nYes");

  // The agent has told of something else before it goes on waiting for an answer.
  const door = await open("Which door?");
  expect(await agent.call("report_progress", { task: key, message: "Drawing" })).toBe(`Noted on ${key}.`);
  const askedAgain = agent.call("ask_user", { task: key, ask: door.id });
  await vi.waitFor(async () => expect((await kinds()).slice(-2)).toEqual(["progress", "question"]));
  await answer(door.id, "Left");
  expect(await askedAgain).toBe("The user answered:\nLeft");

  // A call that broke off takes no answer: the agent puts the question again.
  for (const [caller, question] of [
    [agent, "Oak or ash?"],
    [await connectAgent({ token, modern: false }), "Pine or yew?"],
  ] as const) {
    const broken = new AbortController();
    const given = { task: key, question };
    const lost = caller.client.callTool({ name: "ask_user", arguments: given }, { signal: broken.signal });
    const [ask] = await vi.waitFor(async () => {
      const asks = await store.listAsks({ sessionIds: [sessionId], status: ["pending"] });
      expect(asks).toMatchObject([{ text: question }]);
      return asks;
    });
    broken.abort();
    await expect(lost).rejects.toThrow();
    // By then the planner has heard of it.
    await caller.call("get_task", { task: key });
    await answer(ask!.id, "The first");
    expect((await kinds()).at(-1)).toBe("answered");
    expect(await caller.call("ask_user", given)).toBe("The user answered:\nThe first");
  }

  await agent.expectRefusals([
    ["ask_user", { task: key, ask: "x" }, "This session has no such question. Ask it again with question."],
    ["ask_user", { task: key }, "Pass your question, or the ask a previous call returned."],
  ]);

  await Promise.all(Array.from({ length: 30 }, (_, at) => open(`${at}?`)));
  const pending = () => store.listAsks({ sessionIds: [sessionId], status: ["pending"] });
  expect(await pending()).toHaveLength(20);
  expect(await agent.call("ask_user", { task: key, question: "One more?" })).toMatch(
    /^✗ .* too many questions/,
  );
  await withdrawAsks(sessionId);

  // Nobody answers any more. The agent hears why, and the same from its next call.
  const finish = (by: "you" | "agent") => () => finishTask(session.taskId, { by, session });
  const onlyIfWanted = `Call start_task with task ${key} only if they want you to go on.`;
  const ends: [end: () => Promise<unknown>, why: string][] = [
    [() => withdrawAsks(sessionId), "The user answers this in this conversation. Ask it here."],
    [finish("you"), `${over} ${onlyIfWanted}`],
    [
      finish("agent"),
      `An agent has handed ${key} back, and it waits for the user's check. If you have more, add it with finish_task. ${onlyIfWanted}`,
    ],
    [() => closeSession(sessionId), over],
  ];
  for (const [end, why] of ends) {
    const useless = agent.call("ask_user", { task: key, question: "Still?" });
    await vi.waitFor(async () => expect(await pending()).toHaveLength(1));
    await end();
    expect(await useless).toBe(why);
    if ((await store.getSession(sessionId))?.status !== "finished") continue;
    await agent.expectRefusals([["report_progress", { task: key, message: "Half of it" }, why]]);
    await agent.call("start_task", { task: key });
  }
});

test("an agent that went on without an answer gets it as it hands its task back, once", async () => {
  const { owner, agent, key, taskId, sessionId } = await atWork();
  const session = (await store.getSession(sessionId))!;
  const ask = async (question: string) => (await openAsk(session, "question", question, null, 60_000))!;
  const answer = async (id: string) => passOnAnswer(session, await store.answerAsk(id, "Yes"));
  const asks = [await ask("Blue?"), await ask("Big?")];
  for (const { id } of asks) await answer(id);
  expect(await agent.call("ask_user", { task: key, question: "Blue?" })).toContain("Yes");
  const heard = (question: string) =>
    `✗ The user has answered you meanwhile. Take that into account, then call finish_task again.\n\nAsked: ${question}\nThe user answered: Yes`;
  const handBack = { task: key, summary: "All of it" };
  expect(await agent.call("finish_task", handBack)).toBe(heard("Big?"));

  // The user answers at the very moment.
  await ask("Round?");
  const { settleAsk } = store;
  vi.spyOn(store, "settleAsk").mockImplementationOnce(async (id, status) => {
    await answer(id);
    await settleAsk(id, status);
  });
  expect(await agent.call("finish_task", handBack)).toBe(heard("Round?"));
  expect(await agent.call("finish_task", handBack)).toContain("Recorded your report");

  // It goes on later, and another agent hands the task back before it.
  await store.updateSession(sessionId, { status: "running" });
  const again = await connectAgent({ token: issueSessionToken(sessionId, taskId) });
  await answer((await ask("Now?")).id);
  for (const caller of [owner, again]) {
    expect(await caller.call("finish_task", handBack)).toContain("Recorded your report");
  }
});

test("an agent that answers other Done when items than the task has by now hears of these, once", async () => {
  const { owner, agent, key, taskId } = await atWork({ done_when: ["Tests pass", "It opens"] });
  await agent.call("start_task", { task: key });
  const handBack = { task: key, summary: "All of it", criteria: [{ item: 1, verdict: "met" }] };
  const change = async (...items: string[]) => {
    await owner.call("update_task", { task: key, done_when: items });
    await owner.call("get_task", { task: key });
  };
  const changed = `✗ ${key}'s Done when has changed meanwhile. Take that into account. Answer each item in criteria (verdict met, partly or not_met, with a note), then call finish_task again:\n1.`;
  await change("Shipping is in the total", "It opens");
  expect(await agent.call("finish_task", handBack)).toBe(`${changed} Shipping is in the total\n2. It opens`);
  await change("It opens");
  expect(await agent.call("finish_task", handBack)).toBe(`${changed} It opens`);
  await change("It is fast");
  await agent.call("get_task", { task: key });
  expect(await agent.call("finish_task", handBack)).toContain("1 of 1 Done when item met");
  expect(await store.latestReport(taskId)).toMatchObject({ criteria: [{ text: "It is fast" }] });

  // The server that it was started by has ended since.
  const { id } = await store.createSession({ taskId, agent: "claude" });
  const older = await connectAgent({ token: issueSessionToken(id, taskId, null, ["It opens"]) });
  expect(await older.call("finish_task", handBack)).toBe(`${changed} It is fast`);

  // What the user's own agent writes itself is no news to it.
  const own = { ...handBack, task: (await store.createTask({ title: "Sand", doneWhen: ["Smooth"] })).key };
  await owner.call("start_task", { task: own.task });
  await owner.call("update_task", { task: own.task, done_when: ["Smooth and dry"] });
  expect(await owner.call("finish_task", own)).toContain("1 of 1 Done when item met");
});

test("agents that share the user's token give their calls the same numbers, and each breaks off its own", async () => {
  const { key, sessionId } = await atWork();
  const [hasty, patient] = [await connectAgent({ modern: false }), await connectAgent({ modern: false })];
  const broken = new AbortController();
  const given = { name: "ask_user", arguments: { task: key, question: "Oil?" } };
  const lost = hasty.client.callTool(given, { signal: broken.signal });
  const awaited = patient.call("ask_user", { task: key, question: "Gas?" });
  const gas = await vi.waitFor(async () => {
    const asks = await store.listAsks({ sessionIds: [sessionId], status: ["pending"] });
    expect(asks).toHaveLength(2);
    return asks.find(({ text }) => text === "Gas?")!;
  });
  broken.abort();
  await expect(lost).rejects.toThrow();
  await hasty.call("get_task", { task: key });
  await passOnAnswer((await store.getSession(sessionId))!, await store.answerAsk(gas.id, "Yes"));
  expect(await awaited).toBe("The user answered:\nYes");
});

test("an agent whose task is gone hears so, and leaves the next one of that key alone", async () => {
  const owner = await startDay();
  const task = "DEV-1";
  const ends = [() => owner.call("delete_task", { task }), () => resetLocal("empty")];
  for (const end of ends) {
    await owner.call("create_task", { title: "Print it", area: "dev" });
    await owner.call("start_task", { task, session: "none" });
    const [session] = await store.listSessions();
    const asked = owner.call("ask_user", { task, question: "In colour?" });
    const [ask] = await vi.waitFor(async () => {
      const asks = await store.listAsks();
      expect(asks).toHaveLength(1);
      return asks;
    });
    await end();
    await passOnAnswer(session!, ask!);
    const { id } = session!;
    const gone = `The user's plan has no session ${id} any more: its task is gone, and ${task} may be another one now. If get_task shows the task you work on, call again without session. If not, stop here and ask in this conversation.`;
    expect(await asked).toBe(gone);

    const calls: Record<string, object> = {
      start_task: {},
      report_progress: { message: "Half of it" },
      ask_user: { question: "In colour?" },
      attach_image: { path: "page.png" },
      finish_task: { summary: "It is printed" },
    };
    const refusals = Object.entries(calls).map(([tool, given]): [string, Record<string, unknown>, string] => [
      tool,
      { task, session: id, ...given },
      gone,
    ]);
    await owner.expectRefusals(refusals);
    await owner.call("create_task", { title: "Book a room", area: "dev" });
    await owner.expectRefusals(refusals);
    await owner.call("delete_task", { task });
  }
});

test("an agent stays in its folder when its task moves", async () => {
  const { agent, key, taskId, sessionId } = await atWork();
  picture("page.png");
  await store.updateSession(sessionId, { folder: dataDir() });
  await store.updateTask(taskId, { folder: import.meta.dirname });
  expect(await agent.call("start_task", { task: key })).toContain(`\nFolder: ${dataDir()}\n`);
  const image = { path: "page.png" };
  expect(await agent.call("attach_image", { task: key, ...image })).toContain("Attached");
  expect(await agent.call("finish_task", { task: key, summary: "Done", images: [image] })).toContain(
    "2 images",
  );
});
