import type { ModelSelection, Project, Session, Task } from "../domain/types.ts";

// What the agents are started with in common.

export type Launch = {
  /** The command line that starts the agent's tool, without options, and the tool's version where that is known. */
  tool: string;
  version: string | undefined;
  model: ModelSelection | null;
  scripts: string;
  session: Session;
  task: Task;
  kind: "start" | "resume" | "changes";
  token: string;
  folder: string;
  /** The first message. */
  prompt: string;
  /** Where the session's hooks tell what happens. */
  hooks: string;
  /** The variables for its telemetry; null where the user has set up their own. */
  telemetry: Record<string, string> | null;
};

export type LaunchMaterial = {
  command: string;
  /** The id that the agent was given for its conversation. */
  conversation: string | null;
  /** For `openTerminal`. */
  env?: Record<string, string>;
  after?: string;
  /** What the user should know of this start. */
  hint?: string;
};

/** Sessions get into its cloud by an option of the tool in a terminal, or as tasks that nobody sees. */
export type Cloud = { page: string } & ({ send: string; tasks?: undefined } | { tasks: CloudTasks });

export type CloudTasks = {
  /** Whether the tool has the commands for them. */
  areKnown(tool: string): Promise<boolean>;
  /** Why a project's can't go there. */
  problem(project: Project | null): string | null;
  isLink(url: string | null): url is string;
  send(tool: string, prompt: string, folder: string, project: Project | null): Promise<SentTask>;
  /** What became of the task with a link; null while the agent works. */
  look(tool: string): Promise<(link: string) => { summary: string } | { problem: string } | null>;
};

type SentTask = { url?: string } & ({ started: string } | { problem: string });

/** Whether the version is at least this one; null when it can't be read. */
export function isAtLeast(wanted: readonly number[], given: string | undefined): boolean | null {
  const version = given?.split(/[.+-]/, wanted.length).map(Number);
  if (!version || version.length < wanted.length || version.some(Number.isNaN)) return null;
  const differs = wanted.findIndex((part, at) => part !== version[at]);
  return differs < 0 || version[differs]! > wanted[differs]!;
}

/** The variables by which a user has set up an agent's telemetry. */
export const TELEMETRY_VAR =
  /^(CLAUDE_CODE_ENABLE_TELEMETRY|OTEL_METRICS_EXPORTER|OTEL_EXPORTER_OTLP_(METRICS_)?(ENDPOINT|HEADERS|PROTOCOL))$/;
