import { expect, onTestFinished, test, vi } from "vitest";
import { putStandInsFirst } from "../../../platform/stand-ins.testing.ts";
import { updateDevice } from "../../device/config.ts";
import { publishNoteDisplays } from "../../device/note-displays.ts";
import { issueSessionToken } from "../../device/tokens.ts";
import { deviceOf } from "../../domain/records.testing.ts";
import type { Device, FolderRequest, LaunchRequest } from "../../domain/types.ts";
import { approvalItems } from "../../sessions/approvals.ts";
import { inAccount } from "../../store/both-stores.testing.ts";
import { store } from "../../store/facade.ts";
import { connectAgent, startDay } from "../agent.testing.ts";

const cloud = inAccount();
const account = vi.hoisted(() => ({ computers: null as { list: Device[]; hereId: string } | null }));

vi.mock("../computers.ts", async (original) => {
  const real = await original<typeof import("../computers.ts")>();
  return { ...real, userComputers: async () => account.computers ?? real.userComputers() };
});
vi.mock("node:timers/promises", () => ({ setTimeout: async () => {} }));

/** Another computer of the user's, seen a minute ago, beside this one. */
function signIn(change: Partial<Device> = {}) {
  const lastSeenAt = new Date(Date.now() - 60_000).toISOString();
  const laptop = deviceOf("l-1", { name: "Laptop", lastSeenAt, ...change });
  account.computers = { list: [deviceOf("h-1", { name: "Desk" }), laptop], hereId: "h-1" };
  onTestFinished(() => {
    account.computers = null;
  });
}

test("without an account an agent asks this computer's user", async () => {
  const { call, expectRefusals } = await startDay();
  updateDevice({ name: "Desk" });
  expect(await call("list_computers")).toMatch(
    /^Without an account there's only this computer\.\n\nDesk · Windows · this computer · default · Tavrenly \S+\n- Sessions you ask for here wait for the user to allow them in Tavrenly on this computer\.\n- /,
  );
  await call("create_task", { title: "Fix login", area: "dev" });
  const folder = process.cwd();
  await expectRefusals([
    ["set_folder", { folder }, "Name one of project, area or task."],
    ["set_folder", { folder, area: "dev", task: "DEV-1" }, "Name one of project, area or task."],
    [
      "set_folder",
      { folder: `${folder}/nowhere`, task: "DEV-1" },
      `${folder}/nowhere can't be a folder on this computer: That folder doesn't exist.`,
    ],
    [
      "start_session",
      { task: "DEV-1", computer: "Laptop" },
      "No computer named Laptop. The user's computers: Desk.",
    ],
    [
      "request_changes",
      { task: "DEV-1", changes: "Blue" },
      "DEV-1 has no hand-back to send changes to. start_session starts a new session.",
    ],
  ]);
  expect(await call("set_folder", { folder, area: "dev", computer: "de" })).toBe(
    `Asked the user to use ${folder} for the area Dev's workspace on this computer: Tavrenly shows it in its window, and sets it once they allow it (within 30 minutes). Tell the user to look at Tavrenly; don't ask again.`,
  );
  const inCloud = { task: "DEV-1", agent: "codex", where: "cloud" };
  await expectRefusals([["start_session", inCloud, "codex wasn't found on this computer."]]);
  putStandInsFirst("agents");
  expect(await call("start_session", inCloud)).toMatch(
    /^Asked the user to allow DEV-1 with Codex \(cloud\): .* Cloud sessions can't report back/,
  );
  const task = (await store.getTask("DEV-1"))!;
  const session = await store.createSession({ taskId: task.id, agent: "claude", status: "running" });
  await expectRefusals([
    ["start_session", { task: "DEV-1" }, "DEV-1 already has a running session."],
    [
      "request_changes",
      { task: "DEV-1", changes: "Blue" },
      "DEV-1 has no hand-back to send changes to: its latest session is running. start_session starts a new session.",
    ],
  ]);
  await store.updateSession(session.id, { status: "finished" });
  await expectRefusals([["request_changes", { task: "DEV-1", changes: " " }, "Write what should change."]]);
  expect(await call("request_changes", { task: "DEV-1", changes: " Blue " })).toContain(
    `session ${session.id} reopens in a new terminal`,
  );
  expect(approvalItems([]).map(({ kind, changes }) => [kind, changes])).toEqual([
    ["start", null],
    ["changes", "Blue"],
    ["folder", null],
  ]);
});

test("another computer is asked for a session as its own settings say", async () => {
  const { call, expectRefusals } = await startDay();
  await call("create_task", { title: "Fix login", area: "dev" });
  const asked = { id: "r-1", status: "pending", sessionId: null, note: null } as LaunchRequest;
  const create = vi.spyOn(store, "createLaunchRequest").mockResolvedValue(asked);
  const list = vi.spyOn(store, "listLaunchRequests");
  onTestFinished(() => {
    create.mockRestore();
    list.mockRestore();
  });
  const start = () => call("start_session", { task: "DEV-1", computer: "laptop" });
  const answers: [Partial<Device>, Partial<LaunchRequest>, string][] = [
    [{}, { status: "launched", sessionId: "s-1" }, "Laptop started Claude Code on DEV-1 (session s-1)."],
    [{}, { status: "denied", note: "Refused" }, "Laptop didn't start Claude Code on DEV-1: Refused."],
    [{}, {}, "Sent to Laptop, which starts Claude Code on DEV-1 as soon as it sees the request."],
    [{ lastSeenAt: null }, {}, "Sent to Laptop, which starts Claude Code on DEV-1 as soon as it sees"],
    [{ remoteStart: "ask" }, {}, "Asked Laptop: Claude Code on DEV-1 waits for the user"],
  ];
  for (const [change, state, answer] of answers) {
    signIn(change);
    list.mockResolvedValue([{ ...asked, ...state }]);
    expect(await start()).toContain(answer);
  }
  create.mockRejectedValueOnce(new Error("new row violates Row-Level Security"));
  expect(await start()).toMatch(/only with the user's two-factor code.* there with Start; .*Tell the user;/);
  vi.stubEnv("OMBRISK_CLOUD_ORIGIN", "https://planner.test");
  create.mockClear();
  signIn({ remoteCode: true });
  expect(await start()).toMatch(
    /^Laptop takes .* with Start, or at https:\/\/planner\.test\/inbox\?task=DEV-1 with their code;/,
  );
  signIn({ remoteStart: "off" });
  expect(await start()).toMatch(/^Laptop refuses sessions/);
  expect(create).not.toHaveBeenCalled();

  const task = (await store.getTask("DEV-1"))!;
  const pinned = vi.spyOn(store, "getTask").mockResolvedValue({ ...task, deviceId: "l-1" });
  onTestFinished(() => pinned.mockRestore());
  await expectRefusals([
    [
      "start_session",
      { task: "DEV-1", computer: "desk" },
      "DEV-1 runs on Laptop only. Ask that one, or the user picks another computer in its details.",
    ],
  ]);
  pinned.mockResolvedValue({ ...task, deviceId: "gone" });
  await expectRefusals([
    [
      "start_session",
      { task: "DEV-1", computer: "laptop" },
      "DEV-1 runs on another computer only. Ask that one, or the user picks another computer in its details.",
    ],
    [
      "start_session",
      { task: "DEV-1" },
      "DEV-1 runs on a computer that isn't signed in any more. The user picks another in its details.",
    ],
  ]);
});

test("the user's computers are listed with what their agents have, and asked for folders", async () => {
  const { call } = await startDay();
  const extras = { mcp: ["supabase"], account: ["Gmail"], plugins: ["review"], skills: 2 };
  const { agents } = deviceOf("", {}, extras);
  const claude = {
    ...agents.claude,
    cli: { version: "2.1.84" },
    app: { version: null },
    login: { state: "in" as const, plan: "max" },
  };
  const ago = (minutes: number) => new Date(Date.now() - minutes * 60_000).toISOString();
  const checked = { checkedAt: ago(1), agents: { ...agents, claude } };
  signIn({ ...checked, remoteStart: "ask", lastSeenAt: ago(90) });
  expect((await call("list_computers")).split("\n\n")[1]).toBe(
    [
      "Laptop (id l-1) · Windows · last seen 90 min ago",
      "- Asks the user there before a session you ask for starts.",
      "- From elsewhere: Ask me, without a code.",
      "- Claude Code: CLI 2.1.84, signed in (max) · Claude app · MCP servers: supabase · Claude account connectors: Gmail · plugins: review · 2 skills",
      "- Codex: not found",
    ].join("\n"),
  );
  for (const [minutes, text] of [
    [1, "online"],
    [300, "last seen 5 h ago"],
    [4320, "last seen 2026-03-02"],
  ] as const) {
    signIn({ lastSeenAt: ago(minutes) });
    expect(await call("list_computers")).toContain(`Laptop (id l-1) · Windows · ${text}\n`);
  }

  const create = vi.spyOn(store, "createFolderRequest").mockResolvedValue({} as FolderRequest);
  onTestFinished(() => create.mockRestore());
  expect(await call("set_folder", { area: "dev", folder: " D:\\code ", computer: "LAP" })).toMatch(
    /^Asked Laptop to use D:\\code for the area Dev's workspace\. .*\(up to a day\); Laptop hasn't been online/,
  );
  expect(create.mock.calls).toMatchObject([[{ deviceId: "l-1", folder: "D:\\code", via: "agent" }]]);
});

test("an account without two-factor sign-in doesn't know this computer, which is listed all the same", async () => {
  await cloud.begin({ email: "ada@example.com" });
  updateDevice({ name: "Desk" });
  const { call } = await connectAgent();
  expect(await call("list_computers")).toMatch(
    /^Desk · Windows · this computer · Tavrenly \S+\n- Set up two-factor sign-in in Settings/,
  );
});

test("a task's note is queued on a display, and its delivery can be followed", async () => {
  const { call, expectRefusals } = await startDay();
  updateDevice({ name: "Desk" });
  await call("create_tasks", { area: "dev", tasks: [{ title: "Fix login" }, { title: "Rest" }] });
  await expectRefusals([
    [
      "list_task_note_displays",
      {},
      "Desk is not reporting its displays. Open or update its Tavrenly desktop app first.",
    ],
  ]);
  const size = { width: 1920, height: 1040, capacity: 12, openCount: 1 };
  const displays = [
    { id: "1", label: "Left", x: 0, y: 0, primary: true, ...size },
    { id: "2", label: "Right", x: 1920, y: 0, primary: false, ...size },
  ];
  publishNoteDisplays("local", { displays, defaultDisplay: null, updatedAt: new Date().toISOString() });
  const listed =
    "Desk\n1. Left (display: 1) · primary · 1920×1040 usable · position 0, 0 · 1/12 notes\n2. Right (display: 2) · 1920×1040 usable · position 1920, 0 · 1/12 notes";
  expect(await call("list_task_note_displays")).toBe(`${listed}\n`);
  await expectRefusals([
    [
      "show_task_note",
      { task: "DEV-1", display: "2" },
      `Ask the user whether to remember this display, then pass remember: true or false.\n${listed}`,
    ],
  ]);
  const queued = await call("show_task_note", { task: "DEV-1", display: "2", remember: true });
  expect(queued).toMatch(/^Queued DEV-1 on Desk, display 2; remember this display after it opens\. Request /);

  const [request] = await store.listTaskNoteRequests("");
  expect(request).toMatchObject({ displayId: "2", remember: true, status: "pending" });
  expect(await call("list_task_note_displays")).toBe(
    `${listed}\n\nRecent requests:\n${request!.id}: pending`,
  );
  const other = (await store.getTask("DEV-2"))!;
  const session = await store.createSession({ taskId: other.id, agent: "claude", status: "running" });
  const launched = await connectAgent({ token: issueSessionToken(session.id, other.id) });
  expect(await launched.call("list_task_note_displays")).toBe(`${listed}\n`);
  expect(await launched.call("show_task_note", { task: "DEV-1" })).toBe(
    "✗ A launched session may show a note only for its own task.",
  );
});
