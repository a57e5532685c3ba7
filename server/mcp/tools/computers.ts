/*
 * Gives agents two tools: one describes the user's computers and what Claude Code and Codex have
 * on each, the other asks to use a folder there for a project, an area or a task. Both start from
 * userComputers, whose hereId tells which entry is the computer this code runs on, and MODE
 * decides whether there is such a computer at all. The listing turns each Device into a heading
 * and a few lines of text. The folder tool never sets a folder itself: it resolves the target,
 * picks the computer, and then either asks in the local window or stores a request for the other
 * computer.
 */
import { z } from "zod";
import { computerAccessProblem } from "../../account/connection.ts";
import { thisDevice } from "../../agents/this-device.ts";
import { AGENT_LABEL, AGENTS, APP_LABEL } from "../../domain/agents.ts";
import { deviceOnline, platformName } from "../../domain/computers.ts";
import type {
  Agent,
  AgentLogin,
  AgentTools,
  Device,
  FolderRequest,
  RemoteStart,
} from "../../domain/types.ts";
import { MODE } from "../../process/mode.ts";
import { askForFolder } from "../../sessions/folder-requests.ts";
import { store } from "../../store/facade.ts";
import { lastSeenText, NO_COMPUTER, namesOf, pickComputer, userComputers } from "../computers.ts";
import { areaField, projectField, taskKeyField } from "../fields.ts";
import { resolveArea, resolveProject, taskByKey } from "../lookups.ts";
import { refuse } from "../refusal.ts";
import { defineTool } from "../registry.ts";
import { countOf, joined } from "../texts.ts";

export const listComputers = defineTool({
  name: "list_computers",
  title: "List computers",
  description: `The user's computers with the Tavrenly desktop app: online or when last seen, the default one${MODE === "web" ? "" : " and this one"}; what each has of Claude Code and Codex (the CLI and its sign-in, the desktop app, MCP servers, Claude account connectors, plugins, skills); and what it does with a session you ask it for (start_session with \`computer\`). Read only: the user changes these in Tavrenly on each computer.`,
  kind: "read",
  input: {},
  async handler() {
    const { list, hereId, withoutAccount } = await userComputers();
    // The account may not know this one yet: it lets nobody control computers without two-factor sign-in.
    const computers = MODE === "desktop" && hereId === null ? [await thisDevice(), ...list] : list;
    // Only an empty account list ends here: on the desktop a null hereId has already put this
    // computer in front.
    if (computers.length === 0) {
      return "None of the user's computers is signed in to Tavrenly yet. Sessions run on a computer with the Tavrenly desktop app.";
    }
    // A problem with access to this computer takes the place of the usual sentence, so the agent
    // hears what the user has to set up first.
    const askedHere =
      (MODE === "desktop" && (await computerAccessProblem())) ||
      "Sessions you ask for here wait for the user to allow them in Tavrenly on this computer.";
    // This computer has an empty id while the account doesn't know it, and a null hereId is
    // compared as an empty id so that it still matches. The text passed along also marks the
    // device as this one; the others get null.
    return [
      ...(withoutAccount ? ["Without an account there's only this computer."] : []),
      ...computers.map((device) => computerText(device, device.id === (hereId ?? "") ? askedHere : null)),
    ].join("\n\n");
  },
});

/**
 * Being a Record over RemoteStart, it stops compiling when a new setting has no label here.
 */
const REMOTE_START: Record<RemoteStart, string> = { off: "Refuse", ask: "Ask me", auto: "Start" };

/** `askedHere` says of this computer what becomes of sessions that are asked for. */
function computerText(device: Device, askedHere: string | null): string {
  const { id, name, platform, isDefault, appVersion, remoteStart, remoteCode, checkedAt, agents } = device;
  // joined drops the parts that are false or null, so a computer that isn't the default or has no
  // known app version simply has a shorter heading.
  const head = joined([
    id ? `${name} (id ${id})` : name,
    platformName(platform),
    askedHere ? "this computer" : deviceOnline(device) ? "online" : lastSeenText(device),
    isDefault && "default",
    appVersion && `Tavrenly ${appVersion}`,
  ]);
  const code = remoteCode ? "with a two-factor code" : "without a code";
  // How sessions from elsewhere are treated matters only for other computers; for this one the
  // single askedHere line replaces both. Without checkedAt nobody has looked for the agents yet,
  // and calling them not found would be wrong.
  const lines = [
    ...(askedHere
      ? [askedHere]
      : [askedText(device), `From elsewhere: ${REMOTE_START[remoteStart]}, ${code}.`]),
    ...(checkedAt
      ? AGENTS.map((agent) => agentToolsLine(agent, agents[agent]))
      : ["Hasn't looked for Claude Code and Codex yet."]),
  ];
  return [head, ...lines.map((line) => `- ${line}`)].join("\n");
}

/** What another computer does with a session that an agent asks it for. */
function askedText({ remoteStart, remoteCode }: Device): string {
  // The order counts: a computer that refuses does so with or without a code, and one that wants a
  // code can't be asked by an agent even when it is set to start sessions right away.
  if (remoteStart === "off") return "Refuses sessions asked for from elsewhere.";
  if (remoteCode) {
    return "Takes sessions from elsewhere only with the user's two-factor code, so you can't ask it: the user starts them there, or switches its Two-factor code off in Tavrenly on that computer (Settings → General).";
  }
  return remoteStart === "auto"
    ? "Starts the sessions you ask for right away (one in the agent's cloud waits for the user there)."
    : "Asks the user there before a session you ask for starts.";
}

function agentToolsLine(agent: Agent, { cli, app, login, extras }: AgentTools): string {
  if (!cli && !app) return `${AGENT_LABEL[agent]}: not found`;
  // Gives false for an empty or absent list, which joined then leaves out.
  const has = (title: string, names: readonly string[] = []) =>
    names.length > 0 && `${title}: ${names.join(", ")}`;
  // MCP servers are the one list whose absence is spelled out, and only when extras were read at
  // all; without extras nothing is said about them. An app without a version shows just its label.
  const parts = joined([
    cli && `CLI ${cli.version}${loginText(login)}`,
    app && [APP_LABEL[agent], app.version].filter(Boolean).join(" "),
    ...(extras
      ? [
          has("MCP servers", extras.mcp) || "no other MCP servers",
          has("Claude account connectors", extras.account),
          has("plugins", extras.plugins),
          extras.skills > 0 && countOf(extras.skills, "skill"),
        ]
      : []),
  ]);
  return `${AGENT_LABEL[agent]}: ${parts}`;
}

/**
 * The text is appended straight to the CLI version, so it brings its own comma: a plan of max
 * without a method gives "CLI 2.1.84, signed in (max)". An unknown state adds nothing, so that it
 * isn't taken for signed out.
 */
function loginText({ state, method, plan }: AgentLogin): string {
  if (state === "unknown") return "";
  if (state === "out") return ", not signed in";
  const details = [method, plan].filter(Boolean).join(", ");
  return details ? `, signed in (${details})` : ", signed in";
}

export const setFolder = defineTool({
  name: "set_folder",
  title: "Set a folder on a computer",
  description:
    "Ask to use a folder on one of the user's computers for a project (its folder), an area (its workspace, which its projects without a folder of their own share) or a task (its own folder): where agent sessions for it start on that computer. Folders are each computer's own settings, so this only asks: the user allows it in Tavrenly on that computer, which first checks that the folder is there. The folder is an absolute path on that computer.",
  kind: "create",
  openWorld: true,
  input: {
    project: projectField.optional(),
    area: areaField.optional(),
    task: taskKeyField.optional(),
    folder: z.string().min(1).max(1000).describe("The folder's absolute path on that computer"),
    computer: z
      .string()
      .max(200)
      .describe(
        `The computer's name or id (list_computers); without it, ${MODE === "web" ? "the only one signed in" : "this computer"}`,
      )
      .optional(),
  },
  async handler({ computer: named, ...input }) {
    // Comes first, so a wrong or ambiguous target is refused before a computer is looked up or
    // anyone is asked.
    const { target, words } = await folderTarget(input);
    const folder = input.folder.trim();
    const { list, hereId } = await userComputers();
    const picked = named === undefined ? null : pickComputer(named, list);
    // On the desktop, leaving out the computer means this one, however many the account has. Past
    // this block the request is for another computer, or comes from the web.
    if (MODE === "desktop" && (!picked || picked.id === hereId)) {
      const asked = await askForFolder(target, folder, "agent");
      // askForFolder answers with a string when it can't ask, for example because the folder
      // doesn't exist, and that reason goes to the agent.
      if (typeof asked === "string") refuse(asked);
      return `Asked the user to use ${folder} for ${words} on this computer: Tavrenly shows it in its window, and sets it once they allow it (within 30 minutes). Tell the user to look at Tavrenly; don't ask again.`;
    }
    // Only the web gets here without a named computer, and it may leave the name out only while
    // there is a single one to choose.
    if (!picked && list.length > 1) refuse(`Which computer? ${namesOf(list)}.`);
    const computer = picked ?? list[0] ?? refuse(NO_COMPUTER);
    // The path belongs to the other computer's disk, so it can't be checked here and is stored as
    // given, apart from the trimming.
    await store.createFolderRequest({ deviceId: computer.id, target, folder, via: "agent" });
    // Being offline doesn't stop the request, which is stored already; the agent is only told, so
    // that it can warn the user of a wait.
    const away = deviceOnline(computer)
      ? ""
      : `; ${computer.name} hasn't been online in the last few minutes`;
    return `Asked ${computer.name} to use ${folder} for ${words}. It waits for the user to allow it in Tavrenly on ${computer.name} (up to a day)${away}. That computer checks the folder is there first. Tell the user; don't ask again.`;
  },
});

type Named = { project?: string; area?: string; task?: string };

/**
 * Returns the target as it is stored, together with the words that name it in the answers.
 */
async function folderTarget(named: Named): Promise<{ target: FolderRequest["target"]; words: string }> {
  const { project, area, task } = named;
  // Exactly one has to be given. Both none and two are refused, since either would leave open
  // whose folder is meant.
  if ([project, area, task].filter((name) => name !== undefined).length !== 1) {
    refuse("Name one of project, area or task.");
  }
  if (project !== undefined) {
    const { id, name } = await resolveProject(project);
    return { target: { kind: "project", id }, words: `the project ${name}` };
  }
  if (area !== undefined) {
    const { id, name } = await resolveArea(area);
    return { target: { kind: "area", id }, words: `the area ${name}'s workspace` };
  }
  // The assertion holds because exactly one name was given and the other two have returned above.
  const { id, key } = await taskByKey(task!);
  // Task ids are numbers while a target's id is text for all three kinds, hence the conversion.
  return { target: { kind: "task", id: String(id) }, words: key };
}
