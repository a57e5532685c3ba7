import type { TaskToRun } from "../../server/app/data/task-to-run.ts";
import { AGENT_LABEL, APP_LABEL, CLOUD_PULL, DEFAULT_AGENT, surfaceOf } from "../../server/domain/agents.ts";
import { deviceOnline } from "../../server/domain/computers.ts";
import { deviceWithNeeds, missingOn, toolsOn } from "../../server/domain/needs.ts";
import { isAnswers } from "../../server/domain/sessions.ts";
import { listOf, type Translator } from "../../server/domain/translate.ts";
import type { Agent, Device, Surface } from "../../server/domain/types.ts";
import type { RunSheetRequest } from "../shell/events.ts";
import type { IconName } from "../shell/icons.tsx";
import { CLI_LABEL, runProblem, toolsOf } from "./run-words.ts";
import { offSentence } from "./sentences.ts";

/* What the run sheet settles: pure, from what it is asked and what the user has chosen. */

export type Asked = {
  request: RunSheetRequest;
  /** Null when the task is gone. */
  task: TaskToRun | null;
};

export type Opening = {
  /** It is about this one computer and offers no other. */
  isFixed: boolean;
  deviceId: string | null;
  /** The ids of all computers as they are listed. */
  order: string[];
};

/** What the sheet opens with. `lastUsed` is the computer that was last chosen in one. */
export function openingOf(
  { request, task }: Asked,
  computers: readonly Device[],
  lastUsed: string | null,
  now: number,
): Opening {
  const order = listOrder(computers, now);
  if (request.kind !== "start") return { isFixed: true, deviceId: request.deviceId, order };
  const runsOn = task?.runsOn ?? null;
  if (runsOn !== null || request.pinned)
    return { isFixed: true, deviceId: runsOn ?? request.deviceId, order };

  const { agent, avoid } = request;
  const needs = task?.needs ?? [];
  const open = computers.filter(({ id, remoteStart }) => remoteStart !== "off" && id !== avoid);
  const suggested = open.find(({ id }) => id === request.deviceId);
  const remembered = open.find(({ id }) => id === lastUsed);
  const online = open.find((computer) => deviceOnline(computer, now));
  const preferred = (suggested ?? remembered)?.id;
  const able =
    needs.length > 0 ? deviceWithNeeds(needs, agent ?? DEFAULT_AGENT, open, preferred, null, now) : null;
  const next = avoid ? [online, suggested, remembered] : [suggested, remembered, online];
  const avoided = computers.find(({ id }) => id === avoid);
  const chosen = [able, ...next, open[0], avoided].find((computer) => computer);
  return { isFixed: false, deviceId: chosen?.id ?? null, order };
}

/** The default computer, those that are on, the others, and those that refuse. */
function listOrder(computers: readonly Device[], now: number): string[] {
  const rank = (computer: Device) => {
    if (computer.remoteStart === "off") return 3;
    if (computer.isDefault) return 0;
    return deviceOnline(computer, now) ? 1 : 2;
  };
  return computers.toSorted((one, other) => rank(one) - rank(other)).map(({ id }) => id);
}

/** Nothing moves under the pointer while the sheet is open: a computer that is new comes last. */
export function inOrder(computers: readonly Device[], order: readonly string[]): Device[] {
  const place = ({ id }: Device) => (order.includes(id) ? order.indexOf(id) : order.length);
  return computers.toSorted((one, other) => place(one) - place(other));
}

type Chosen = {
  isFixed: boolean;
  computer: Device | null;
  agent: Agent | null;
  /** Null leaves it open. */
  surface: Surface | null;
};

type Note = { icon: IconName; text: string };

export type RunPlan = {
  /** Where it will run, as far as that can be told. */
  surface: Surface | null;
  /** Why nothing can be sent, whatever else is chosen. */
  blocked: string | null;
  /** What will happen. */
  notes: Note[];
  /** The computer takes the request, and can do it. */
  isOpen: boolean;
  /** Nothing speaks against sending it as it is chosen. */
  isReady: boolean;
};

/** What follows from what is chosen. The computer itself decides, by its own settings. */
export function runPlan(
  asked: Asked,
  chosen: Chosen,
  computers: readonly Device[],
  now: number,
  t: Translator,
): RunPlan {
  const { request } = asked;
  const { computer, agent } = chosen;
  const surface = surfaceFor(request, chosen);
  const tried = request.kind === "start" ? surface : (request.to ?? "terminal");
  const problem = agent && tried && runProblem(agent, tried, computer, t);
  const goesOn = request.kind !== "start";
  const isOpen = computer !== null && computer.remoteStart !== "off" && !(goesOn && problem);
  const blocked = blockOf(asked, chosen, computers, problem, t);
  return {
    surface,
    blocked,
    notes: [
      ...notesOnNeeds(asked, chosen, t),
      ...(isOpen ? notesOnWhatHappens(request, { computer, agent, surface }, now, t) : []),
    ],
    isOpen,
    isReady: isOpen && !problem && agent !== null && !blocked,
  };
}

function surfaceFor(request: RunSheetRequest, { computer, agent, surface }: Chosen): Surface | null {
  if (request.kind !== "start") return request.kind === "changes" ? "terminal" : (request.to ?? request.from);
  const tools = toolsOf(computer, agent);
  return surface ?? (request.surface === null && tools ? surfaceOf(null, tools) : null);
}

function blockOf(
  { request, task }: Asked,
  { isFixed, computer }: Chosen,
  computers: readonly Device[],
  problem: string | null,
  t: Translator,
): string | null {
  if (!isFixed && computers.length === 0) {
    return t(
      "No computer is signed in to your account yet. Install the Tavrenly desktop app on a computer and sign in there.",
    );
  }
  if (!isFixed && computers.every(({ remoteStart }) => remoteStart === "off")) {
    return t(
      "None of your computers takes sessions from elsewhere. At a computer, choose Ask me or Start under Settings → This computer.",
    );
  }
  if (computer?.remoteStart === "off") {
    return t(
      "{0} refuses sessions from elsewhere. At that computer, choose Ask me or Start under Settings → This computer.",
      [computer.name],
    );
  }
  if (computer) {
    return request.kind !== "start" && problem ? t("{0}, so it can't go on there.", [problem]) : null;
  }
  if (!isFixed) return t("Pick a computer.");
  return request.kind === "start"
    ? t("{0} runs on a computer that isn't signed in to Tavrenly anymore. Pick another one in its details.", [
        task?.key ?? t("This task"),
      ])
    : t(
        "The computer it ran on isn't signed in to Tavrenly anymore, and a conversation only goes on where it is.",
      );
}

/** What the agent lacks of what the task needs, here and there. */
function notesOnNeeds({ request, task }: Asked, { computer, agent }: Chosen, t: Translator): Note[] {
  if (request.kind !== "start") return [];
  const notes: Note[] = [];
  const key = task?.key ?? t("the task");
  const name = agent ? t(AGENT_LABEL[agent]) : t("the agent");
  const { missingHere } = request;
  if (missingHere) {
    const text = t("{0} on this computer doesn't have {1}, which {2} needs.", [
      name,
      listOf(missingHere, t),
      key,
    ]);
    notes.push({ icon: "help", text });
  }
  const needs = task?.needs ?? [];
  if (!computer || !agent || needs.length === 0) return notes;
  const missing = missingOn(needs, computer, agent);
  if (!toolsOn(computer, agent)) {
    const text = t("{0} hasn't said which MCP servers {1} has there.", [computer.name, name]);
    return [...notes, { icon: "help", text }];
  }
  if (missing.length === 0) {
    const text = t("{0}'s {1} has what {2} needs: {3}.", [computer.name, name, key, listOf(needs, t)]);
    return [...notes, { icon: "check", text }];
  }
  const why = missingHere ? t(" either") : t(", which {0} needs", [key]);
  const text = t("{0}'s {1} doesn't have {2}{3}.", [computer.name, name, listOf(missing, t), why]);
  return [...notes, { icon: "help", text }];
}

function notesOnWhatHappens(
  request: RunSheetRequest,
  { computer, agent, surface }: Omit<Chosen, "isFixed">,
  now: number,
  t: Translator,
): Note[] {
  if (!computer) return [];
  const { name, remoteStart } = computer;
  const notes: Note[] = [];
  const say = (icon: IconName, text: string) => notes.push({ icon, text });
  const agentName = agent ? t(AGENT_LABEL[agent]) : t("the agent");
  const pull = request.kind === "resume" && request.from === "cloud" && agent && CLOUD_PULL[agent];

  if (!deviceOnline(computer, now)) {
    say(
      "clock",
      `${offSentence({ ...computer, readAt: now }, t)}. ${t("The request waits there for 10 minutes.")}`,
    );
  }
  if (remoteStart !== "auto") say("user", t("It waits for you at {0}: allow it in Tavrenly there.", [name]));
  else if (surface === "cloud") {
    say(
      "user",
      t(
        "Anything in the agent's cloud waits for you at {0}, whatever its setting: allow it in Tavrenly there.",
        [name],
      ),
    );
  } else if (request.kind === "start") say("play", t("{0} starts it within seconds.", [name]));
  else if (request.kind === "resume") say("play", t("{0} reopens it within seconds.", [name]));
  else say("play", t("{0} sends it back to {1} within seconds.", [name, agentName]));

  if (request.kind === "changes") {
    say(
      "pen",
      t("{0} starts again in a new terminal with its last report, and reads your note as you wrote it.", [
        agentName,
      ]),
    );
  } else if (pull) {
    say(
      "terminal",
      t("A terminal on {0} pulls the cloud session and its branch in ({1}).", [name, `${agent} ${pull}`]),
    );
  } else if (surface === "desktop" && agent) {
    const app = t(APP_LABEL[agent]);
    say(
      "appWindow",
      request.kind === "resume"
        ? t("The conversation opens in the {0} on {1}. Nothing runs until you write there.", [app, name])
        : t("The {0} opens with the first message written. Nothing runs until you send it there.", [app]),
    );
  }
  if (surface === "terminal") {
    say(
      "terminal",
      t("If {0} stops for a permission in its terminal, it waits for someone at {1}.", [agentName, name]),
    );
    if (agent && toolsOf(computer, agent)?.login.state === "out") {
      const cli = t(CLI_LABEL[agent]);
      say(
        "user",
        t("The {0} there isn't signed in: it asks for that in its terminal, at the computer.", [cli]),
      );
    }
  }
  if (!computer.checkedAt) say("help", t("{0} hasn't said yet what it has installed.", [name]));
  return notes;
}

/** What stands over the sheet and on the button that sends. */
export function wordsOf(
  request: RunSheetRequest,
  computer: Device | null,
  text: string,
  t: Translator,
): { title: string; send: string } {
  const name = computer?.name ?? t("its computer");
  if (request.kind === "start") return { title: t("Run on a computer"), send: t("Send to {0}", [name]) };
  if (request.kind === "changes") {
    const what = isAnswers(text) ? t("answers") : t("changes");
    return { title: t("Send {0} to {1}", [what, name]), send: t("Send {0}", [what]) };
  }
  if (request.to === "desktop") {
    const app = t(APP_LABEL[request.agent]);
    return { title: t("Continue in the {0} on {1}", [app, name]), send: t("Open in the {0}", [app]) };
  }
  if (request.from === "cloud") {
    return { title: t("Pull into a terminal on {0}", [name]), send: t("Pull it in") };
  }
  return { title: t("Resume on {0}", [name]), send: t("Resume") };
}

/** Why the sheet offers no other computer. */
export function whyFixed({ request, task }: Asked, { id, name }: Device, t: Translator): string {
  if (request.kind !== "start") return t("The conversation is on {0}, so it goes on there.", [name]);
  const again =
    request.avoid === id ? t(" Send it there again, or pick another computer in its details.") : "";
  return t("{0} runs only on {1}, as it or its project says.{2}", [task?.key ?? t("This task"), name, again]);
}
