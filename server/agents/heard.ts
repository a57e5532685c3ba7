import type { TokenCounts } from "../domain/types.ts";
import type { IssueKind } from "./issues.ts";

// What is heard of agents at work, whichever they are.

/** What their hooks tell of at one address. Others have addresses of their own. */
export const HOOK_KINDS = ["start", "prompt", "tool", "stop", "failure", "notify", "turn"] as const;
export type Signal = (typeof HOOK_KINDS)[number];
export type HookKind = Signal | "permission" | "ended";

export type Heard = {
  /** The one that the session is in from here on, or that has ended. */
  conversation?: unknown;
  tool?: Tool | null;
  need?: Need;
  issue?: IssueKind;
  /** Whether the agent goes on by itself, in its conversation or in the next one. */
  goesOn?: boolean;
};

export type Tool = { name: string; input: unknown };

export const toolOf = (name: unknown, input: unknown): Tool | null =>
  typeof name === "string" ? { name, input } : null;

/** What an agent waits for, or what it asks its user by a tool of its own. */
export type Need = "permission" | "input" | "waiting" | { question: string };

/** What an agent's files tell and no hook did. */
export type Unheard = Heard & { at: number; kind: Signal };

/** A session whose conversation is looked for, and when it was last started. */
export type Sought = { id: string; conversation: string | null; since: number };
export type Found = { conversation: string; observation: Observation | null };
export type Observation = { at: number; kind: "working" | "waiting" | IssueKind };

export type OpenConversation = {
  /** The program that has it open, and may go on with another one. */
  program: string;
  startedAt: number;
  conversation: string;
  name: string;
  /** "busy", "waiting", "idle" or "shell". */
  status: string;
  /** Its terminal is gone, or shows others. */
  isInBackground: boolean;
};

/** Since when a program has had each conversation, or null where that was killed. */
export type Locks = Map<string, number | null>;

/** `inputWithCache` holds what came from the cache too, which is also counted by itself. */
export type Count = keyof TokenCounts | "inputWithCache" | "costUsd" | "activeSeconds" | "activeMs";
