import { AGENT_LABEL, APP_LABEL, CLOUD_LABEL, knowsCloud, noCloudText } from "../../server/domain/agents.ts";
import type { Translator } from "../../server/domain/translate.ts";
import type { Agent, AgentTools, Device, Surface } from "../../server/domain/types.ts";

/* What the run sheet says of a computer and of the places where an agent can run on it. */

export const CLI_LABEL: Record<Agent, string> = { claude: "Claude Code CLI", codex: "Codex CLI" };

/** Whose servers the agent's cloud runs on. */
const CLOUD_MAKER: Record<Agent, string> = /* not translated */ { claude: "Anthropic", codex: "OpenAI" };

/** What a session is called in the agent's app. */
const BEGUN: Record<Agent, string> = /* translated */ { claude: "Code session", codex: "thread" };

/** Null until the computer has said what it has. */
export const toolsOf = (computer: Device | null, agent: Agent | null): AgentTools | null =>
  computer?.checkedAt && agent ? computer.agents[agent] : null;

/** Why the agent can't run there, as far as the computer has said what it has. */
export function runProblem(
  agent: Agent,
  surface: Surface,
  computer: Device | null,
  t: Translator,
): string | null {
  const tools = toolsOf(computer, agent);
  if (!computer || !tools) return null;
  const { name } = computer;
  const cli = t(CLI_LABEL[agent]);
  if (surface === "desktop")
    return tools.app ? null : t("The {0} isn't installed on {1}", [t(APP_LABEL[agent]), name]);
  if (surface === "cloud" && !tools.cli) {
    return t("{0} starts from the {1}, which isn't installed on {2}", [t(CLOUD_LABEL[agent]), cli, name]);
  }
  if (!tools.cli) return t("The {0} isn't installed on {1}", [cli, name]);
  if (surface === "cloud" && !knowsCloud(tools)) {
    return t.generated(noCloudText(agent));
  }
  if (surface === "cloud" && tools.login.state === "out") {
    return t("The {0} on {1} isn't signed in, and the cloud starts from it", [cli, name]);
  }
  return null;
}

/** What choosing the place leads to. */
export function surfaceText(agent: Agent, surface: Surface, tools: AgentTools | null, t: Translator): string {
  if (surface === "terminal") {
    const version = tools?.cli ? ` ${tools.cli.version}` : "";
    return t("{0}{1} in a new terminal, connected to Tavrenly.", [t(AGENT_LABEL[agent]), version]);
  }
  if (surface === "desktop") {
    return t("A new {0} in the {1} with the first message written. You send it there.", [
      t(BEGUN[agent]),
      t(APP_LABEL[agent]),
    ]);
  }
  return t("Runs on {0}'s servers from the project's repository, even while the computer sleeps.", [
    CLOUD_MAKER[agent],
  ]);
}

const MINUTE = 60_000;
const TWO_DAYS = 2880;

export function lastSeenText(lastSeenAt: string | null, now: number, t: Translator): string {
  if (!lastSeenAt) return t("Never online");
  const minutes = Math.round((now - Date.parse(lastSeenAt)) / MINUTE);
  if (minutes < 60) return t("Seen {0} min ago", [Math.max(1, minutes)]);
  if (minutes < TWO_DAYS) return t("Seen {0} h ago", [Math.round(minutes / 60)]);
  return t("Seen {0}", [t.date(lastSeenAt, "d MMM yyyy")]);
}

/** One thing that the computer has of an agent, or lacks. */
type ToolFact = { text: string; isThere: boolean };

export function toolFacts(agent: Agent, { cli, app, mcp, login }: AgentTools, t: Translator): ToolFact[] {
  const name = t(APP_LABEL[agent]);
  const facts: ToolFact[] = [
    { text: cli ? `CLI ${cli.version}` : t("No CLI"), isThere: cli !== null },
    { text: app ? name : t("No {0}", [name]), isThere: app !== null },
  ];
  if (app) {
    if (mcp === "elsewhere") facts.push({ text: t("Reports elsewhere"), isThere: false });
    else if (mcp === "missing") facts.push({ text: t("Not connected"), isThere: false });
    else facts.push({ text: t("Reports to Tavrenly"), isThere: true });
  }
  if (login.state === "out") facts.push({ text: t("Signed out"), isThere: false });
  if (login.state === "in") {
    const { plan, method } = login;
    const how = plan ? `, ${plan.charAt(0).toUpperCase()}${plan.slice(1)}` : method ? ` (${method})` : "";
    facts.push({ text: t("Signed in{0}", [how]), isThere: true });
  }
  return facts;
}
