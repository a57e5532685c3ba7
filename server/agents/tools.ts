import { existsSync } from "node:fs";
import { homedir } from "node:os";
import { isAbsolute, join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { usesCloud } from "../account/connection.ts";
import { agentCommandFor, deviceConfig } from "../device/config.ts";
import { loginOf, NO_AGENT_TOOLS } from "../domain/agents.ts";
import { readJson, recordOf } from "../domain/json.ts";
import type { Agent, AgentCatalog, AgentLogin, AgentTools } from "../domain/types.ts";
import { processWide } from "../process/process-wide.ts";
import { store } from "../store/facade.ts";
import { readAgentCatalog } from "./catalogue.ts";
import { agentExtras } from "./extras.ts";
import { mcpLinks } from "./mcp-links.ts";
import { localDir, roamingDir } from "./places.ts";
import { execLine, isProgram, quoted, runCommand, runFile, withFullPath } from "./process.ts";

/** What this computer has of each agent. */
export type ToolReport = Record<Agent, AgentTools>;

const held = processWide("agent-tools", () => ({
  report: null as ToolReport | null,
  checkedAt: null as string | null,
  /** The computer of the account that has this very report. */
  savedFor: null as string | null,
  check: null as Promise<ToolReport> | null,
  modelChecks: {} as Partial<Record<Agent, Promise<AgentCatalog>>>,
  /** The command-line tool that the Codex desktop app brings along. */
  codexAppTool: null as string | null,
}));

/** What the last check found; nothing before the first one. */
export const localTools = (): ToolReport => held.report ?? { claude: NO_AGENT_TOOLS, codex: NO_AGENT_TOOLS };

/** When this server last looked for the agents. As long as it is null, nothing is known of them. */
export const toolsCheckedAt = (): string | null => held.checkedAt;

/** Looks for both agents and all they have. Calls during a check get its result. */
export function checkThisDevice(mcpAddress: string): Promise<ToolReport> {
  held.check ??= check(mcpAddress).finally(() => {
    held.check = null;
  });
  return held.check;
}

async function check(mcpAddress: string): Promise<ToolReport> {
  const looking = findApps();
  const [apps, claude, codex, cloud] = await Promise.all([
    looking,
    probe("claude"),
    // Its tool may be the one inside its desktop app.
    looking.then(() => probe("codex")),
    usesCloud().catch(() => false),
  ]);
  const links = mcpLinks(mcpAddress, cloud);
  const { fromAccount } = deviceConfig();
  const toolsOf = (agent: Agent, found: Probed): AgentTools => {
    const account = fromAccount?.[agent];
    const extras = {
      ...agentExtras(agent),
      ...(account && { account: account.names, accountAt: account.at }),
    };
    return { ...found, app: apps[agent], mcp: links[agent], extras };
  };
  const report = { claude: toolsOf("claude", claude), codex: toolsOf("codex", codex) };
  held.checkedAt = new Date().toISOString();
  await publishTools(report);
  return report;
}

/** Looks only for the agent's tool, where nobody has looked yet: what can be asked of it depends on its version. */
export async function ensureCliKnown(agent: Agent): Promise<void> {
  if (held.checkedAt || localTools()[agent].cli) return;
  const cli = await findCli(agent);
  const report = localTools();
  held.report = { ...report, [agent]: { ...report[agent], cli } };
}

/** Reads an agent's models anew, and with them its tool and sign-in. Calls meanwhile get the same answer. */
export function refreshAgentModels(agent: Agent): Promise<AgentCatalog> {
  held.modelChecks[agent] ??= refreshModels(agent).finally(() => {
    delete held.modelChecks[agent];
  });
  return held.modelChecks[agent];
}

async function refreshModels(agent: Agent): Promise<AgentCatalog> {
  const found = await probe(agent);
  const report = localTools();
  // Each time that the account gets a report, every open page of it reads its plan again.
  const hasNews = !isDeepStrictEqual(undated(found), undated(report[agent]));
  await publishTools({ ...report, [agent]: { ...report[agent], ...found } }, hasNews);
  return found.models;
}

const undated = ({ cli, login, models }: Pick<AgentTools, "cli" | "login" | "models">) => ({
  ...{ cli, login },
  models: { ...models, checkedAt: null },
});

/** Makes the report this computer's. When it has news, the account's other computers get it too. */
export async function publishTools(report: ToolReport, hasNews = true): Promise<void> {
  held.report = report;
  if (!hasNews) return;
  held.savedFor = null;
  await saveTools().catch(() => {});
}

/** Saves the last report with this computer's record in the account, unless it has it. */
export async function saveTools(): Promise<void> {
  const { deviceId } = deviceConfig();
  const { report } = held;
  if (!deviceId || !report || held.savedFor === deviceId) return;
  await store.saveDeviceTools(deviceId, report);
  if (held.report === report) held.savedFor = deviceId;
}

/** The command line that starts the agent's tool, without options. */
export function cliCommand(agent: Agent): string {
  const command = agentCommandFor(agent);
  return command === agent ? cliBinary(agent) : byFullPath(command);
}

/** The agent's tool itself, whatever command the user has set for it. */
export function cliBinary(agent: Agent): string {
  const path = held.report?.[agent].cli?.path;
  return (path && quoted(path)) || byFullPath(agent);
}

/** Why a terminal can't start the agent's tool. Its bare name would do in a folder that has a program of that name. */
export function cliProblem(agent: Agent): string | null {
  try {
    withFullPath(cliCommand(agent));
    return null;
  } catch (failure) {
    return (failure as Error).message;
  }
}

/** A session's terminal starts in the user's folder, where another program of that name may lie. */
function byFullPath(command: string): string {
  try {
    return withFullPath(command);
  } catch {
    return command;
  }
}

type Cli = NonNullable<AgentTools["cli"]>;
type Probed = { cli: Cli | null; login: AgentLogin; models: AgentCatalog };

const PROBE_TIMEOUT = 15_000;

/** Asks the agent's tool for its version, its sign-in and its models. */
async function probe(agent: Agent): Promise<Probed> {
  const cli = await findCli(agent);
  const tool = cli && (cli.path ? quoted(cli.path) : agentCommandFor(agent));
  const [login, cloud] = tool
    ? await Promise.all([askForLogin(agent, tool), agent === "claude" || hasCloudCommand(tool)])
    : [loginOf(null), true];
  const models = await readAgentCatalog(agent, login.state === "in" ? tool : null);
  return { cli: cli && { ...cli, ...(!cloud && { cloud }) }, login, models };
}

async function hasCloudCommand(codex: string): Promise<boolean> {
  const { stderr } = await execLine(`${codex} cloud --help`, { timeout: PROBE_TIMEOUT });
  return !lacksCommand(stderr);
}

/** What Codex says to a command that it doesn't know. */
export const lacksCommand = (errors: string) => errors.includes("unrecognized subcommand");

/** Where the agents' own installers put their tools, which not all of them add to the search path. */
const INSTALLED: Record<Agent, () => string[]> = {
  claude: () => [join(homedir(), ".local", "bin", "claude.exe"), join(roamingDir(), "npm", "claude.cmd")],
  codex: () => [
    join(localDir(), "Programs", "OpenAI", "Codex", "bin", "codex.exe"),
    join(localDir(), "Microsoft", "WinGet", "Links", "codex.exe"),
    join(roamingDir(), "npm", "codex.cmd"),
  ],
};

async function findCli(agent: Agent): Promise<Cli | null> {
  const command = agentCommandFor(agent);
  const version = await versionOf(command);
  if (version) return { version };
  // Whoever set a command of their own wants that tool or none.
  if (command !== agent) return null;
  for (const path of INSTALLED[agent]()) {
    const cli = await cliAt(path);
    if (cli) return cli;
  }
  if (agent === "claude" || !held.codexAppTool) return null;
  // An update of the app moves it.
  if (!existsSync(held.codexAppTool)) await findApps();
  return held.codexAppTool ? cliAt(held.codexAppTool) : null;
}

async function cliAt(path: string): Promise<Cli | null> {
  const command = quoted(path);
  if (!command || !isProgram(path)) return null;
  const version = await versionOf(command);
  return version ? { version, path } : null;
}

async function versionOf(command: string): Promise<string | null> {
  const output = await runCommand(`${command} --version`, PROBE_TIMEOUT);
  return /(?<!\d)\d+\.\d+(?:\.\d+)?(?:[-+][\w.]+)?/.exec(output ?? "")?.[0] ?? null;
}

const LIST_APPS =
  "Get-AppxPackage | Where-Object { $_.Name -in @('Claude', 'OpenAI.Codex') } | " +
  "ForEach-Object { $_.Name, $_.Version, $_.InstallLocation -join '|' }";

async function findApps(): Promise<Record<Agent, AgentTools["app"]>> {
  const apps: Record<Agent, AgentTools["app"]> = { claude: null, codex: null };
  const listed = await runFile(
    "powershell.exe",
    ["-NoProfile", "-NonInteractive", "-Command", LIST_APPS],
    20_000,
  );
  let codexAppTool: string | null = null;
  for (const line of listed?.split("\n") ?? []) {
    const [name, version, place = ""] = line.trim().split("|");
    if (name === "Claude") apps.claude = { version: version || null };
    if (name !== "OpenAI.Codex") continue;
    apps.codex = { version: version || null };
    if (isAbsolute(place)) codexAppTool = join(place, "app", "resources", "codex.exe");
  }
  if (listed !== null) held.codexAppTool = codexAppTool;
  // Its own installer registers no package.
  if (!apps.claude && existsSync(join(localDir(), "AnthropicClaude", "claude.exe"))) {
    apps.claude = { version: null };
  }
  return apps;
}

async function askForLogin(agent: Agent, tool: string): Promise<AgentLogin> {
  const question = agent === "claude" ? "auth status --json" : "login status";
  const { stdout, stderr } = await execLine(`${tool} ${question}`, { timeout: PROBE_TIMEOUT });
  return agent === "claude" ? claudeLogin(stdout, stderr) : codexLogin(`${stdout}\n${stderr}`);
}

export function claudeLogin(output: string, errors = ""): AgentLogin {
  const answer = recordOf(readJson(output.trim()));
  if (!answer) {
    const isOut = /not (logged|signed) in|log ?in (first|required)/i.test(`${output}\n${errors}`);
    return { state: isOut ? "out" : "unknown" };
  }
  // Each version has named them its own way, some of them inside another object.
  const records = [
    answer,
    ...Object.values(answer)
      .map(recordOf)
      .filter((value) => value !== null),
  ];
  const valueUnder = (...names: string[]) => {
    for (const record of records) {
      const name = names.find((name) => Object.hasOwn(record, name));
      if (name) return record[name];
    }
  };
  const isIn = valueUnder("loggedIn", "logged_in", "isLoggedIn", "authenticated");
  if (isIn === false) return { state: "out" };
  return loginOf({
    state: isIn === true ? "in" : "unknown",
    method: valueUnder("authMethod", "auth_method", "method", "apiProvider"),
    plan: valueUnder("subscriptionType", "subscription_type", "subscription", "plan", "planType"),
  });
}

export function codexLogin(output: string): AgentLogin {
  const text = output.toLowerCase();
  if (text.includes("not logged in")) return { state: "out" };
  if (text.includes("logged in using chatgpt")) return { state: "in", method: "chatgpt" };
  if (/logged in using an api key|api key configured/.test(text)) return { state: "in", method: "api-key" };
  return { state: text.includes("logged in") ? "in" : "unknown" };
}
