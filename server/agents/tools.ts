import { existsSync } from "node:fs";
import { isAbsolute, join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { usesCloud } from "../account/connection.ts";
import { agentCommandFor, deviceConfig } from "../device/config.ts";
import { AGENTS, forAgents, loginOf, NO_AGENT_TOOLS } from "../domain/agents.ts";
import { modelCatalogOf } from "../domain/models.ts";
import type { Agent, AgentCatalog, AgentLogin, AgentTools } from "../domain/types.ts";
import { processWide } from "../process/process-wide.ts";
import { store } from "../store/facade.ts";
import { DRIVERS } from "./driver.ts";
import { agentExtras } from "./extras.ts";
import { mcpLinks } from "./mcp-links.ts";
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
  /** The command-line tools that desktop apps bring along. */
  inApps: {} as Partial<Record<Agent, string | null>>,
}));

/** What the last check found; nothing before the first one. */
export const localTools = (): ToolReport => held.report ?? forAgents(() => NO_AGENT_TOOLS);

/** When this server last looked for the agents. As long as it is null, nothing is known of them. */
export const toolsCheckedAt = (): string | null => held.checkedAt;

/** Looks for the agents and all they have. Calls during a check get its result. */
export function checkThisDevice(mcpAddress: string): Promise<ToolReport> {
  held.check ??= check(mcpAddress).finally(() => {
    held.check = null;
  });
  return held.check;
}

async function check(mcpAddress: string): Promise<ToolReport> {
  const looking = findApps();
  const probes = AGENTS.map(async (agent) => {
    // Its tool may be the one inside its desktop app.
    if (DRIVERS[agent].tool.app.tool) await looking;
    return [agent, await probe(agent)] as const;
  });
  const [apps, cloud, found] = await Promise.all([
    looking,
    usesCloud().catch(() => false),
    Promise.all(probes),
  ]);
  const links = mcpLinks(mcpAddress, cloud);
  const { fromAccount } = deviceConfig();
  const tools = new Map(found);
  const report = forAgents((agent): AgentTools => {
    const account = fromAccount?.[agent];
    const extras = {
      ...agentExtras(agent),
      ...(account && { account: account.names, accountAt: account.at }),
    };
    return { ...tools.get(agent)!, app: apps[agent], mcp: links[agent], extras };
  });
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
  const { tasks } = DRIVERS[agent].launch.cloud;
  const [login, cloud] = tool
    ? await Promise.all([askForLogin(agent, tool), tasks?.areKnown(tool) ?? true])
    : [loginOf(null), true];
  const models = await readAgentCatalog(agent, login.state === "in" ? tool : null);
  return { cli: cli && { ...cli, ...(!cloud && { cloud }) }, login, models };
}

async function findCli(agent: Agent): Promise<Cli | null> {
  const command = agentCommandFor(agent);
  const version = await versionOf(command);
  if (version) return { version };
  // Whoever set a command of their own wants that tool or none.
  if (command !== agent) return null;
  for (const path of DRIVERS[agent].tool.installed()) {
    const cli = await cliAt(path);
    if (cli) return cli;
  }
  const inApp = held.inApps[agent];
  if (!inApp) return null;
  // An update of the app moves it.
  if (!existsSync(inApp)) await findApps();
  return held.inApps[agent] ? cliAt(held.inApps[agent]) : null;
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

async function findApps(): Promise<Record<Agent, AgentTools["app"]>> {
  const packages = AGENTS.map((agent) => `'${DRIVERS[agent].tool.app.package}'`).join(", ");
  const question = /* not translated */ `Get-AppxPackage | Where-Object { $_.Name -in @(${packages}) } | ForEach-Object { $_.Name, $_.Version, $_.InstallLocation -join '|' }`;
  const listed = await runFile(
    "powershell.exe",
    ["-NoProfile", "-NonInteractive", "-Command", question],
    20_000,
  );
  const lines = (listed?.split("\n") ?? []).map((line) => line.trim().split("|"));
  return forAgents((agent) => {
    const { package: name, tool, unpacked } = DRIVERS[agent].tool.app;
    const found = lines.findLast(([listedName]) => listedName === name);
    const [, version, place = ""] = found ?? [];
    if (listed !== null) held.inApps[agent] = tool && isAbsolute(place) ? join(place, tool) : null;
    return found || (unpacked && existsSync(unpacked())) ? { version: version || null } : null;
  });
}

async function askForLogin(agent: Agent, tool: string): Promise<AgentLogin> {
  const { question, read } = DRIVERS[agent].tool.login;
  const { stdout, stderr } = await execLine(`${tool} ${question}`, { timeout: PROBE_TIMEOUT });
  return read(stdout, stderr);
}

/** The models that the agent's account offers, asked of its own tool. */
export async function readAgentCatalog(agent: Agent, tool: string | null): Promise<AgentCatalog> {
  const models = tool && (await DRIVERS[agent].tool.models(tool).catch(() => null));
  return modelCatalogOf({ checkedAt: new Date().toISOString(), available: true, models })!;
}
