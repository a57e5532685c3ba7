import type {
  ActionResult,
  AgentLogin,
  Harness,
  ModelSelection,
  Project,
  Session,
  Task,
  TokenCounts,
} from "../domain/types.ts";
import type { IssueKind } from "./issues.ts";

/**
 * All that is true of one agent alone, told in a folder of its own by files of these names. A `tool` is the command line
 * that starts the agent's command-line tool. Times are in milliseconds.
 */
export type Driver = {
  tool: Tool;
  settings: Settings;
  conversations: Conversations;
  sessions: Sessions;
  cloud: Cloud;
};

export type Tool = {
  /** Where its own installers put it, which not all of them add to the search path. */
  installed(): string[];
  /** The desktop app is known by its package on Windows, in which it may bring the tool along. */
  app: { package: string; toolIn: ((place: string) => string) | null; isUnpacked(): boolean };
  login: { question: string; read(output: string, errors: string): AgentLogin };
  models: {
    /** What the tool is started with to be asked. The folder is for files that it needs for that. */
    options(folder: string): Promise<string | null>;
    talk: Talk;
    listedIn: string;
    read(entry: Message, answer: Message): object;
    /** What a choice adds to the command line of a session. */
    flags(choice: ModelSelection): string;
  };
};

export type Message = Record<string, unknown>;

/**
 * How the models are asked for: it says something to the agent's tool and gets each line that comes back, until
 * it finishes with the answer, or with null.
 */
export type Talk = (
  say: (message: Message) => void,
  finish: (answer: Message | null) => void,
) => (heard: Message) => void;

export type Settings = {
  /** What it calls itself in every request over MCP, before its version. */
  client: string;
  mcpEntry(name: string): { url: unknown; hasToken: boolean } | null;
  /** Sets up the planner's MCP server: this computer's with its token, or the account's, where the agent signs in. */
  connect(tool: string, toCloud: boolean): Promise<ActionResult>;
  /** What the user hears then: that a terminal has opened for the sign-in, or how to sign in without. */
  signIn: { opened: string; byHand: string };
  /** The MCP servers that it starts everywhere, and what else it brings. `skills` is the folder that holds them. */
  servers(): string[];
  extras(): { plugins: string[]; hooks: string[]; skills: string };
  inFolder(folder: string): InFolder;
  /** Those that it keeps for itself wherever the user works: no project of anybody. */
  ownFolders(): string[];
  /** Answers its question whether the user trusts the folder ahead. False when there was nothing to write, or no way to. */
  trust(folder: string): boolean;
  /** Tells of folders whether it will ask that in a terminal. It remembers what it found out: take one for a whole page. */
  trustCheck(): ((folder: string) => boolean) | null;
};

/** What a folder adds for an agent that works in it. */
export type InFolder = {
  /** With the words that list them. Some start only once the user has approved them: null while undecided. */
  servers: { text: string; listed: { name: string; approved?: boolean | null }[] }[];
  skills: number;
  hooks: string[];
  plugins: string[];
  instructions: string[];
};

export type Conversations = {
  /** The folder with all transcripts, at most three levels below it. */
  transcripts(): string;
  transcriptsOf(conversation: string): AsyncIterable<string> | Iterable<string>;
  /** The entries that are of the conversation itself, and so name its folder. */
  ownEntries(entries: Message[], conversation: string): Message[];
  /** Whether a transcript that holds something at this place is of a conversation in a terminal. */
  isInTerminal(transcript: Buffer, at: number): boolean;
  /** Those that the user began without the planner and that went on since. */
  recent(since: number): Promise<Conversation[]>;
  traces(): Promise<WorkTrace[]>;
};

export type Conversation = {
  harness: Harness;
  ref: string;
  /** The conversation of the tool behind one of the app. */
  cli?: string;
  folder: string;
  /** Whether the agent has finished its last turn. */
  ended: boolean;
  title: string;
  startedAt: number;
  activeAt: number;
};

/** A sign that an agent worked in a folder: when (0 if unknown), and what its app calls the folder. */
export type WorkTrace = { folder: string; source: Harness; at: number; name?: string };

export type Sessions = {
  launch(launch: Launch): LaunchMaterial;
  /** Whether it is given the id of a conversation before it begins that. Else it tells one later. */
  takesId: boolean;
  /** How long it keeps a conversation in which nothing happens. */
  keepsFor: number;
  appLink: { start(folder: string, prompt: string): string; resume(conversation: string | null): string };
  /** Whether it can name all MCP servers that it runs with. */
  namesServers: boolean;
  hooks: {
    /** Whether each names the conversation that its session goes on with. Else only that of its start does. */
    nameConversation: boolean;
    /** Whether the agent goes on meanwhile: what they tell may be heard late. */
    runAside: boolean;
    /** Whether one tells of a permission that it asks for in its terminal. */
    tellOfPermissions: boolean;
    noteRun(): void;
    /** What a notification needs the user for; null when the agent goes on by itself. */
    readNotice(notice: Message, conversation: string | null): Need | null;
  };
  /** What it asks its user by a tool of its own; null for other tools. */
  ownQuestion(tool: unknown, input: unknown): string | null;
  /** How its conversations' newest turns went, by session, where only its transcripts tell. */
  turns(sessions: readonly Sought[]): Promise<Map<string, Found>>;
  /** What its files tell and no hook did: that a conversation rests, or runs a tool allowed in its terminal. */
  unheard(conversation: string | null, turn: Observation | null): Unheard | null;
  /** Whether the conversation is open here, or why it can't be opened again; null when that can't be known. */
  isOpen(conversation: string, tool: string): Promise<boolean | string | null>;
  /** What is open, by its programs, the newest first, or by its locks: since when, or null where the program was killed. */
  programs: ((tool: string) => Promise<OpenConversation[] | null>) | null;
  locks(): Map<string, number | null> | null;
  metrics: Record<string, Metric>;
};

export type Launch = {
  /** With the flags of the task's model. */
  tool: string;
  version: string | undefined;
  scripts: string;
  session: Session;
  task: Task;
  kind: "start" | "resume" | "changes";
  token: string;
  folder: string;
  /** The first message. */
  prompt: string;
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

export type Need = { kind: "permission" | "input" | "waiting"; question?: string };

/** A session whose conversation is looked for, and when it was last started. */
export type Sought = { id: string; conversation: string | null; since: number };
export type Found = { conversation: string; observation: Observation | null };
export type Observation = { at: number; kind: "working" | "waiting" | IssueKind };
export type Unheard = { at: number; kind: "turn" | "tool" | "stop"; payload: Message };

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

/** `inputWithCache` holds what came from the cache too, which is also counted by itself. */
export type Count = keyof TokenCounts | "inputWithCache" | "costUsd" | "activeSeconds" | "activeMs";

/** What its values count, for some by what they have as this attribute. */
export type Metric = Count | [attribute: string, counts: Record<string, Count>];

/** Sessions get into its cloud, and back from there, by commands in a terminal, or by ones that nobody sees. */
export type Cloud = {
  page: string;
  /** Why a project's tasks can't go there. */
  problem(project: Project | null): string | null;
} & ({ inTerminal: CloudCommands } | { inTerminal: null; tasks: CloudTasks });

export type CloudCommands = {
  send(tool: string, prompt: string): string;
  pull(tool: string): string;
  /** What the user hears once the second one runs. */
  pulled: string;
};

export type CloudTasks = {
  /** Whether the tool has the commands for them. */
  isKnown(tool: string): Promise<boolean>;
  isLink(url: string | null): url is string;
  send(tool: string, prompt: string, folder: string, project: Project | null): Promise<SentTask>;
  /** What became of the task with a link; null while the agent works. */
  look(tool: string): Promise<(link: string) => { summary: string } | { problem: string } | null>;
};

type SentTask = { url: string | undefined; started?: string; problem?: string };
