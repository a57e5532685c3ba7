import { globSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";

const folder = () => join(process.env.CLAUDE_CONFIG_DIR || join(homedir(), ".claude"), "sessions");

/** Keeps that this process has the conversation open. The file outlives it. */
export function noteOpen(sessionId: string, name = ""): void {
  mkdirSync(folder(), { recursive: true });
  const open = { pid: process.pid, sessionId, name, startedAt: Date.now(), status: "busy" };
  writeFileSync(join(folder(), `${process.pid}.json`), JSON.stringify(open));
}

/** `claude agents --json` */
export const openConversations = () =>
  globSync(join(folder(), "*.json"))
    .map((file) => JSON.parse(readFileSync(file, "utf8")))
    .filter(({ pid }) => isRunning(pid));

function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}
