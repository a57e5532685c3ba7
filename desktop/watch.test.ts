import { expect, test } from "vitest";
import { createTranslator } from "../server/domain/translate.ts";
import type { AppState } from "../server/domain/types.ts";
import { approvalNotice, attentionNotice, finishedNotice } from "./notices.ts";
import { newsIn } from "./watch.ts";

const task = { key: "DEV-1", title: "Fix the tray" };
const finished = (item: Partial<AppState["waiting"][number]> = {}) => ({
  ...{ id: "a", ...task, note: null, finishedAt: null, outcome: null, questions: 0 },
  ...item,
});
const attention = (item: Partial<AppState["attention"][number]> = {}) => ({
  ...{
    id: "b",
    ...task,
    eventId: 1,
    kind: "question" as const,
    text: "Which port?",
    at: "",
    agent: "claude" as const,
  },
  ...item,
});
const approval = (item: Partial<AppState["approvals"][number]> = {}) => ({
  ...{ id: "c", kind: "start" as const, ...task, agent: "Claude Code · Terminal", from: "Laptop" },
  ...item,
});

test("only what came up since the last look is news, but for those who wait for leave", () => {
  const state = {
    floatingScope: "local",
    waiting: [finished()],
    attention: [attention()],
    approvals: [approval()],
  };
  const newsOf = (next: Partial<AppState>, last: Parameters<typeof newsIn>[1]) => {
    const { news, seen } = newsIn(next, last);
    return { told: Object.values(news).flatMap((items) => items.map(({ id }) => id)), seen };
  };
  const first = newsOf(state, null);
  expect(first.told).toEqual(["c"]);
  expect(newsOf(state, first.seen).told).toEqual([]);
  // The same session needs the user for something else, and another one has finished.
  const later = {
    ...state,
    attention: [attention({ eventId: 2 })],
    waiting: [finished(), finished({ id: "d" })],
  };
  expect(newsOf(later, first.seen).told).toEqual(["d", "b"]);
  // A session that finishes once more counts once more.
  const between = newsOf({ floatingScope: "local" }, first.seen);
  expect(newsOf(state, between.seen).told).toEqual(["a", "b", "c"]);
  // Who signs in has had those sessions for long.
  const account = { ...later, floatingScope: "user", approvals: [approval({ id: "e" })] };
  expect(newsOf(account, first.seen).told).toEqual(["e"]);
});

test("a notification says who needs the user and for what", () => {
  const t = createTranslator("en");
  const titles = [
    finishedNotice(finished({ questions: 1 }), t),
    finishedNotice(finished({ questions: 3, outcome: "partial" }), t),
    finishedNotice(finished({ outcome: "blocked", key: null }), t),
    attentionNotice(attention({ kind: "input" }), t),
    attentionNotice(attention({ kind: "waiting", key: null }), t),
    approvalNotice(approval(), t),
    approvalNotice(approval({ kind: "folder", key: "", title: "Website", folder: "C:\\web", agent: "" }), t),
    approvalNotice(approval({ kind: "resume" }), t),
    approvalNotice(approval({ kind: "resume", agent: "Claude Code · Cloud" }), t),
    approvalNotice(approval({ kind: "changes" }), t),
    approvalNotice(approval({ kind: "changes", agent: "", key: "" }), t),
  ].map(({ title }) => title);
  expect(titles).toEqual([
    "DEV-1 is finished · 1 question for you",
    "DEV-1 is partly done · 3 questions for you",
    "A session is blocked",
    "DEV-1 has a question for you",
    "A session is waiting for you",
    "Start DEV-1 with Claude Code · Terminal?",
    "Use a folder for Website?",
    "Resume DEV-1 with Claude Code · Terminal?",
    "Pull DEV-1 in from the cloud?",
    "Send DEV-1 back to Claude Code with changes?",
    "Send a session back to its agent with changes?",
  ]);
  expect(finishedNotice(finished({ title: null, note: "All green" }), t).body).toBe("All green");
  expect(approvalNotice(approval({ kind: "folder", folder: "C:\\web" }), t).body).toBe(
    "C:\\web\nAsked by Laptop. Open Tavrenly to allow or refuse it.",
  );
});

test("in Polish a notification is Polish, but for names and what agents and users wrote", () => {
  const t = createTranslator("pl");
  const notices = [
    finishedNotice(finished({ outcome: "done", note: "Added a button to Today" }), t),
    attentionNotice(attention({ kind: "waiting", text: "Codex is waiting for you in its terminal" }), t),
    attentionNotice(attention({ key: null, kind: "question", text: "Waiting for you" }), t),
    approvalNotice(approval({ agent: "Codex · Desktop app", from: "an agent over MCP" }), t),
    approvalNotice(approval({ kind: "changes", key: "", agent: "", from: "an agent, from elsewhere" }), t),
  ];
  expect(notices.map(({ title, body }) => `${title} ${body.replace("Fix the tray\n", "")}`)).toEqual([
    "DEV-1: ukończone Added a button to Today",
    "DEV-1 czeka na Ciebie Codex czeka na Ciebie w swoim terminalu",
    "Sesja ma do Ciebie pytanie Waiting for you",
    "Uruchomić DEV-1 w Codex · Aplikacja na komputerze? Prośbę wysyła agent przez MCP. Otwórz Tavrenly, aby się zgodzić lub odmówić.",
    "Odesłać sesję do jej agenta z uwagami? Prośbę wysyła agent z innego miejsca. Otwórz Tavrenly, aby się zgodzić lub odmówić.",
  ]);
});
