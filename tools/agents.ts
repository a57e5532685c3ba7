import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import type { Agent } from "../server/domain/types.ts";
import { buildAppWhenChanged } from "./app.ts";
import { runPackage } from "./packages.ts";

const PACKAGES: Record<Agent, string> = { claude: "@anthropic-ai/claude-code", codex: "@openai/codex" };

const USAGE = `npm run agents -- [claude | codex | codex@0.164.0 …]     the planner with the real agents

Each works on a task from its connection to the reviewed hand-back, with a model that is played here.`;

/** `npm run agents`: installs the real agents and takes the planner's whole way with them. */
export default async function agents(wanted: string[]) {
  const named = wanted.length > 0 ? wanted : Object.keys(PACKAGES);
  if (!named.every((name) => Object.hasOwn(PACKAGES, name.split("@")[0]!))) return console.log(USAGE);
  if (process.platform !== "linux") return console.log("Only Linux can keep the agents to themselves.");
  await buildAppWhenChanged();
  for (const name of named) {
    const [agent, version = "latest"] = name.split("@") as [Agent, string?];
    const programs = await install(agent, version);
    const code = programs ? await alone([join(import.meta.dirname, "agents/way.ts"), agent, programs]) : 1;
    if (code !== 0) process.exitCode = 1;
  }
}

/** The folder with the agent's program; null when it can't be installed. */
async function install(agent: Agent, version: string): Promise<string | null> {
  const name = PACKAGES[agent];
  const folder = join(import.meta.dirname, "../dist/agents", `${agent}-${version}`);
  // Claude Code's own script puts its program in place.
  const options = ["--global", "--prefix", folder, `--allow-scripts=${name}`, "--no-audit", "--no-fund"];
  const { succeeded, output } = await runPackage(
    [process.env.npm_execpath!, "install", ...options, `${name}@${version}`],
    {
      quiet: true,
    },
  );
  if (!succeeded) console.error(output);
  return succeeded ? join(folder, "bin") : null;
}

/**
 * Runs a program of ours that sees nothing but itself: no network, none of this user's settings, and what it starts
 * ends with it.
 */
async function alone(program: string[]): Promise<number> {
  const home = join(import.meta.dirname, "../dist/agents/home");
  rmSync(home, { recursive: true, force: true });
  mkdirSync(home, { recursive: true });
  const asRoot = process.getuid?.() === 0 ? [] : ["--map-root-user"];
  const { PATH } = process.env;
  const env = { PATH, HOME: home, LANG: "C.UTF-8", TERM: "xterm-256color", SHELL: "/bin/sh" };
  const child = spawn(
    "unshare",
    [
      ...["--net", "--pid", "--mount-proc", "--fork", "--kill-child", ...asRoot],
      // The shell stays, to clear away what ended without a parent: agents would count that as running.
      ...["sh", "-c", 'ip link set lo up && "$@"; exit $?', "sh", process.execPath, ...program],
    ],
    { stdio: "inherit", env: env as unknown as NodeJS.ProcessEnv },
  );
  const stop = () => child.kill();
  process.once("SIGTERM", stop);
  const [code] = await once(child, "exit");
  process.off("SIGTERM", stop);
  return code ?? 1;
}
