import { randomUUID } from "node:crypto";
import { recordOf } from "../../server/domain/json.ts";
import type { DisplayInfo } from "../../server/domain/types.ts";
import type { Answer, DisplayRequest } from "../../ui/shell/bridge.ts";
import { tell } from "../channels.ts";
import { getJson } from "../http.ts";
import { isPlanner } from "../main-window.ts";
import type { Message } from "../shell.ts";
import type { Desktop } from "../state.ts";
import { noteDisplays } from "./displays.ts";
import { showNote } from "./windows.ts";

const PATIENCE = 300_000;

type Choice = { displayId: string; remember: boolean };

type Chooser = {
  requestId: string;
  event: Message;
  displays: DisplayInfo["displays"];
  finish: (choice: Choice | null) => void;
};

/** Whose notes the server shows; undefined when it doesn't answer. */
export async function readTaskNoteScope(desktop: Desktop): Promise<string | null | undefined> {
  const answer = recordOf(await getJson(desktop, "/api/desktop/task-notes?scope=1", 10_000));
  return answer ? (answer.scope as string | null) : undefined;
}

/** Opens notes for the planner, on the display that its user wants. */
export function createTaskNoteOpener(desktop: Desktop) {
  let isOpening = false;
  let chooser: Chooser | null = null;

  /** The account may have changed, or the page, while somebody was asked. */
  const mayOpen = async (event: Message, scope: unknown): Promise<boolean> =>
    typeof scope === "string" &&
    (await readTaskNoteScope(desktop)) === scope &&
    desktop.serverReady &&
    isPlanner(desktop, event);

  async function open(event: Message, tasks: { id: unknown; createdAt: unknown }[], scope: unknown) {
    if (!(await mayOpen(event, scope))) return false;
    const info = noteDisplays(desktop, scope as string);
    const choice = chooseAlone(info) ?? (await ask(event, info, tasks.length));
    if (!choice) return { ok: true };
    if (!(await mayOpen(event, scope))) return false;
    for (const [count, task] of tasks.entries()) {
      const { status, note } = showNote(desktop, task, scope, choice.displayId, choice.remember);
      if (status === "opened") continue;
      const before = count > 0 ? `Opened ${count} of ${tasks.length} notes.` : "";
      return { ok: false, error: `${before} ${note}`.trim() };
    }
    return { ok: true };
  }

  /** Lets the user choose. Null when they don't. */
  function ask(event: Message, info: DisplayInfo, count: number): Promise<Choice | null> {
    const { window } = desktop;
    const { sender } = event;
    const requestId = randomUUID();
    const { promise, resolve } = Promise.withResolvers<Choice | null>();
    const question = (request: DisplayRequest | null) => tell(sender, "onTaskNoteDisplayRequest", request);
    const cancel = () => finish(null);
    const leave = (details: { isMainFrame: boolean; isSameDocument: boolean }) => {
      if (details.isMainFrame && !details.isSameDocument) cancel();
    };
    const timer = setTimeout(cancel, PATIENCE);
    window?.on("close", cancel);
    sender.on("destroyed", cancel);
    sender.on("did-start-navigation", leave);

    function finish(choice: Choice | null): void {
      if (chooser?.requestId !== requestId) return;
      chooser = null;
      clearTimeout(timer);
      if (!sender.isDestroyed()) {
        window?.off("close", cancel);
        sender.off("destroyed", cancel);
        sender.off("did-start-navigation", leave);
        question(null);
      }
      resolve(choice);
    }

    chooser = { requestId, event, displays: info.displays, finish };
    question({ ...info, requestId, count });
    return promise;
  }

  return {
    /** False when it can't be done now. Without a choice of the display nothing opens, which is no failure. */
    async open(
      event: Message,
      tasks: { id: unknown; createdAt: unknown }[],
      scope: unknown,
    ): Promise<false | Answer> {
      if (isOpening || !desktop.serverReady || !isPlanner(desktop, event)) return false;
      isOpening = true;
      try {
        return await open(event, tasks, scope);
      } finally {
        isOpening = false;
      }
    },

    /** Takes the answer to the question that is open, from the page that was asked. */
    choose(event: Message, requestId: unknown, answer: unknown): boolean {
      const isAsked =
        chooser?.requestId === requestId &&
        chooser?.event.sender === event.sender &&
        isPlanner(desktop, event);
      if (!chooser || !isAsked) return false;
      const { displayId, remember } = recordOf(answer) ?? {};
      const offered = chooser.displays.find(({ id }) => id === displayId);
      if (answer !== null && (!offered || typeof remember !== "boolean")) return false;
      chooser.finish(offered ? { displayId: offered.id, remember: remember === true } : null);
      return true;
    },
  };
}

/** The display that needs no question. */
function chooseAlone({ displays, defaultDisplay }: DisplayInfo): Choice | null {
  const [first, second] = displays;
  const only = defaultDisplay === null && !second ? first : undefined;
  const display = displays.find(({ id }) => id === defaultDisplay) ?? only;
  return display ? { displayId: display.id, remember: false } : null;
}
