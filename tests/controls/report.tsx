import { AppRouterContext } from "next/dist/shared/lib/app-router-context.shared-runtime";
import { useState } from "react";
import type { Attachment, SessionReport as Report } from "../../server/domain/types.ts";
import { AnswerForm, RequestChangesForm } from "../../ui/sessions/answer-forms.tsx";
import { AskCard } from "../../ui/sessions/ask-card.tsx";
import { SessionPlan, SessionReport } from "../../ui/sessions/report.tsx";
import { toast } from "../../ui/shell/ui.tsx";

const image = (id: string, caption: string): Attachment => ({
  id,
  taskId: 1,
  sessionId: "s",
  reportId: 1,
  mime: "image/png",
  bytes: 1,
  width: 1600,
  height: 1000,
  caption,
  createdAt: "2026-10-08T08:50:00",
});

const file = (path: string) => ({ path, status: "modified" as const, added: 3, removed: 1 });

const REPORT: Report = {
  id: 1,
  sessionId: "s",
  taskId: 1,
  agent: "claude",
  outcome: "partial",
  summary: "A task starts a session in a new terminal. The packaged app doesn't find the launcher yet.",
  details: `${"A line of details with **strong words** and `code`.\n".repeat(12)}`,
  criteria: [
    { text: "Start opens a terminal with the task's text", verdict: "met", note: "" },
    { text: "It works in the packaged app", verdict: "partly", note: "The package lacks `one` file." },
    { text: "It works offline", verdict: null, note: "" },
  ],
  verify: ["Open **DEV-22** and choose Start.", "Close the terminal: the row says so."],
  questions: ["Should a second start **ask**?", "Keep the old terminal?"],
  links: [
    { label: "The change", url: "https://example.com/change/1" },
    { label: "Notes", url: "javascript:alert(1)" },
  ],
  followUps: [
    { key: "DEV-31", title: "Package the launcher", href: "/today?task=31" },
    { key: "DEV-32", title: null, href: null },
  ],
  createdAt: "2026-10-08T08:58:00",
  images: [image("a", "The running session in its task"), image("b", ""), image("c", "The start menu")],
  changes: "My answers to your questions:\n\n1. Should a second start **ask**?\nYes.",
  changesAt: "2026-10-08T09:06:00",
  diff: {
    base: "abcd",
    head: "abce",
    commits: [{ sha: "1f2e3d4", subject: "Start sessions from a task" }],
    moreCommits: 1,
    files: [
      { path: "b/x", from: "a/x", status: "renamed", added: 0, removed: 0 },
      { path: "logo.png", status: "untracked", added: null, removed: null },
      ...["launch", "hooks", "place", "resume", "asks", "health", "push"].map((name) =>
        file(`server/sessions/with/a/long/way/to/its/own/${name}.ts`),
      ),
    ],
    moreFiles: 3,
    added: 1212,
    removed: 38,
    dirtyAtStart: false,
    patchId: "0123456789abcdef",
    truncated: false,
    skipped: null,
  },
};

const router = { refresh() {} } as never;

/** What is shown of an agent's work, without a server. */
export function ReportPage() {
  const [working, setWorking] = useState(false);
  const send = (text: string) => toast(text);
  const cancel = () => toast("Canceled");
  return (
    <AppRouterContext value={router}>
      <main className="panel-body" style={{ width: 420, height: "100vh" }}>
        <AskCard session={{ id: "s", agent: "claude", surface: "terminal" }} attention={null} />
        <SessionReport report={REPORT} criteria={REPORT.criteria} working={working} />
        <button type="button" onClick={() => setWorking(!working)}>
          Work on
        </button>
        <SessionPlan
          plan={{
            steps: [
              { text: "Open the folder", done: true },
              { text: "Read the branch", done: false },
            ],
            at: "2026-10-08T09:21:00",
          }}
        />
        <AnswerForm
          name="answers"
          agent="claude"
          questions={REPORT.questions}
          pending={false}
          onSend={send}
          onCancel={cancel}
        />
        <RequestChangesForm name="changes" agent="claude" pending={false} onSend={send} onCancel={cancel} />
      </main>
    </AppRouterContext>
  );
}
