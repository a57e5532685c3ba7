import type { ActionResult, Agent, AgentLogin } from "../domain/types.ts";
import * as claude from "./claude/index.ts";
import * as codex from "./codex/index.ts";
import type { InFolder } from "./config-files.ts";
import type { Count, Found, Heard, HookKind, Locks, OpenConversation, Sought, Unheard } from "./heard.ts";
import type { Cloud, Launch, LaunchMaterial } from "./launch-material.ts";
import type { Conversation, Entry, WorkTrace } from "./transcripts.ts";

/**
 * All that is true of one agent alone, told in a folder of its own by files of these names. A `tool` is the command line
 * that starts the agent's command-line tool. What an agent hasn't is null, never left out: so the compiler finds what is
 * forgotten or misspelt.
 */
export type Driver = {
  tool: {
    /** Where its own installers put it, which not all of them add to the search path. */
    installed(): string[];
    /** The desktop app: its package on Windows, the tool that lies in there, and where it is without a package. */
    app: { package: string; tool: string | null; unpacked: (() => string) | null };
    login: { question: string; read(output: string, errors: string): AgentLogin };
    /** What the account offers, as `modelCatalogOf` takes it. */
    models(tool: string): Promise<object[] | null>;
  };
  settings: {
    /** The folder with them, and with the user's skills. */
    dir(): string;
    /** What it keeps for itself, by paths from the user's home folder: no project of anybody. */
    ownFolders: RegExp;
    /** What it calls itself in every request over MCP, before its version. */
    client: string;
    mcpEntry(name: string): { url: unknown; hasToken: boolean } | null;
    /** Sets up the planner's MCP server: this computer's with its token, or the account's, where the agent signs in. */
    connect(tool: string, toCloud: boolean): Promise<ActionResult>;
    /** What the user hears then: that a terminal has opened for the sign-in, or how to sign in without. */
    signIn: { opened: string; byHand: string };
    /** The MCP servers that it starts everywhere. */
    servers(): string[];
    /** Whether it can name all MCP servers that it runs with. */
    namesServers: boolean;
    extras(): { plugins: string[]; hooks: string[] };
    inFolder(folder: string): InFolder;
    /** Answers its question whether the user trusts the folder ahead. */
    trust(folder: string): void;
    /** Tells of folders whether it will ask that. It remembers what it found out: take one for a whole page. */
    trustCheck: (() => (folder: string) => boolean) | null;
  };
  conversations: {
    /** The folder with all transcripts, at most three levels below it. */
    transcripts(): string;
    transcriptsOf(conversation: string): AsyncIterable<string> | Iterable<string>;
    /** The entries that are of the conversation itself, and so name its folder. */
    ownEntries(entries: Entry[], conversation: string): Entry[];
    /** Whether a transcript that holds something at this place is of a conversation in a terminal. */
    isInTerminal(transcript: Buffer, at: number): boolean;
    /** Those that the user began without the planner and that went on since. */
    recent(since: number): AsyncIterable<Conversation>;
    traces(): AsyncIterable<WorkTrace>;
  };
  launch: {
    /** Whether its version has to be known first. */
    needsVersion: boolean;
    material(launch: Launch): LaunchMaterial;
    appLink: { start(folder: string, prompt: string): string; resume(conversation: string | null): string };
    cloud: Cloud;
    /** Set where it is given the id of a conversation before it begins that: how many milliseconds it keeps one at rest. */
    keepsFor: number | null;
  };
  hooks: {
    /** What a hook tells; null when that concerns another conversation than the session's. */
    hear(kind: HookKind, payload: Entry, conversation: string | null): Heard | null;
    /** Whether the agent waits for them. What others tell may be heard late. */
    inOrder: boolean;
    /** What its metrics count, by name and, where an attribute tells their values apart, that: "name type=input". */
    metrics: Record<string, Count>;
  };
  running: {
    /** Whether the conversation is open here, or why it can't be opened again; null when that can't be known. */
    isOpen(conversation: string, tool: string): Promise<boolean | string | null>;
    /** What is open, by its programs, the newest first, or else by its locks. Null where its version can't tell. */
    programs: ((tool: string) => Promise<OpenConversation[] | null>) | null;
    locks: (() => Locks | null) | null;
    /** How its conversations' newest turns went, by session. */
    turns: ((sessions: readonly Sought[]) => Promise<Map<string, Found>>) | null;
    /** That a conversation rests, or runs a tool allowed in its terminal. */
    unheard: ((conversation: string | null) => Unheard | null) | null;
  };
};

export const DRIVERS: Record<Agent, Driver> = { claude, codex };
