import { mkdirSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { delimiter, join } from "node:path";
import { HOST_SESSION_VARS, openWindow } from "../agents/process.ts";
import { cliBinary } from "../agents/tools.ts";
import { deviceConfig } from "../device/config.ts";
import { dataDir, workspacesDir } from "../device/data-dir.ts";
import { errorText } from "../device/failures.ts";
import { holdsAny } from "../device/folders.ts";
import { AGENT_LABEL, MCP_NAME } from "../domain/agents.ts";
import type { Agent } from "../domain/types.ts";
import { MODE } from "../process/mode.ts";

type Terminal = {
  /** Where its start script is written. */
  scripts: string;
  /** Where the agent works. */
  folder: string;
  title: string;
  command: string;
  token?: string;
  env?: Record<string, string>;
  /** A line for when the agent has ended. */
  after?: string;
};

/** Opens an agent in a terminal of its own, as this computer's settings say. Answers why it couldn't, or null. */
export async function openTerminal(terminal: Terminal): Promise<string | null> {
  const { scripts, folder, title } = terminal;
  const script = join(scripts, "start.cmd");
  try {
    writeFileSync(script, startScript(terminal), { mode: 0o600 });
  } catch (failure) {
    return errorText(failure);
  }
  if (deviceConfig().terminal !== "cmd") {
    const tab = ["-w", "ombrisk", "new-tab", "--title", title, "-d", folder, "cmd", "/k", script];
    if ((await openWindow({ program: "wt.exe", args: tab })) === null) return null;
  }
  return openWindow({
    program: "cmd.exe",
    args: ["/c", `start "${title}" cmd /k "${script}"`],
    verbatim: true,
  });
}

const UNSAFE_IN_SET = ['"', "'", "`", "$", "%", "!"];

function startScript({ folder, title, command, token, env = {}, after }: Terminal): string {
  // Plans may lie within a repository, whose branch an agent in a workspace of theirs must not switch.
  const ceilings = [workspacesDir(), process.env.GIT_CEILING_DIRECTORIES].filter(Boolean).join(delimiter);
  const variables = Object.entries({ ...env, GIT_CEILING_DIRECTORIES: ceilings }).filter(
    ([name, value]) => /^[A-Z_]+$/.test(name) && value && !holdsAny(value, UNSAFE_IN_SET),
  );
  const lines = [
    "@echo off",
    "chcp 65001 >nul",
    `title ${title}`,
    // A network share gets a drive letter: nothing can change to one without. Outside of quotes a bracket in the
    // folder's name would end the block, and with it the script, wherever the folder is.
    `${folder.startsWith("\\\\") ? "pushd" : "cd /d"} "${folder}" || (echo Tavrenly can't open "${folder}", so no agent was started. & exit /b 1)`,
    ...HOST_SESSION_VARS.map((name) => `set ${name}=`),
    ...(token ? [`set OMBRISK_TOKEN=${token}`] : []),
    ...variables.map(([name, value]) => `set "${name}=${value}"`),
    // An agent that is a script itself, as npm installs them, would never come back to the next line.
    ...(after ? [`call ${command}`, after] : [command]),
  ];
  return lines.map((line) => `${line}\r\n`).join("");
}

/** Opens a terminal in which the user signs an agent in to the planner's MCP server. */
export async function openMcpLogin(agent: Agent): Promise<string | null> {
  if (MODE !== "desktop") return "Agents sign in from a terminal on your computer.";
  const scripts = join(dataDir(), "connect", agent);
  try {
    mkdirSync(scripts, { recursive: true, mode: 0o700 });
  } catch (failure) {
    return errorText(failure);
  }
  return openTerminal({
    scripts,
    folder: homedir(),
    title: `Tavrenly - ${AGENT_LABEL[agent]} sign-in`,
    command: `${cliBinary(agent)} mcp login ${MCP_NAME}`,
  });
}
