/** Every record of the planner, once. Dates and stamps are local wall-clock texts unless a field says UTC. */

export type TaskStatus = "backlog" | "todo" | "progress" | "review" | "done" | "canceled";
export type Priority = 0 | 1 | 2 | 3 | 4;
export type Repeat = "day" | "weekday" | "week" | "month";
export type Agent = "claude" | "codex";
export type Doer = Agent | "human";
export type Surface = "terminal" | "desktop" | "cloud";
export type Harness = `${Agent}-${"cli" | "app"}`;
export type Outcome = "done" | "partial" | "blocked";
export type Verdict = "met" | "partly" | "not_met";
export type Language = "en" | "pl";
export type Theme = "light" | "dark";

export type Area = {
  id: string;
  name: string;
  key: string;
  color: string;
  icon: string | null;
  /** The picture's hash: the picture itself comes from its own route. */
  picture: string | null;
  sort: number;
  folder: string | null;
  repo: string | null;
};

export type Project = {
  id: string;
  areaId: string;
  name: string;
  /** Null means the area's colour. */
  color: string | null;
  startDate: string | null;
  targetDate: string | null;
  folder: string | null;
  deviceId: string | null;
  codexEnv: string | null;
  repo: string | null;
  agent: Doer | null;
  afterProjectId: string | null;
  sort: number;
};

export type ModelSelection = {
  agent: Agent;
  model: string;
  effort: string | null;
  speed: string | null;
};

export type AgentModel = {
  id: string;
  name: string;
  efforts: string[];
  speeds: { id: string; name: string }[];
};

export type AgentCatalog = { checkedAt: string; available: boolean; models: AgentModel[] };

export type Subtask = { id: number; taskId: number; title: string; done: boolean; sort: number };

export type Task = {
  id: number;
  key: string;
  areaId: string | null;
  projectId: string | null;
  title: string;
  description: string;
  status: TaskStatus;
  priority: Priority;
  /** A day, or a day and time. */
  dueDate: string | null;
  plannedDate: string | null;
  plannedTime: string | null;
  estimateMin: number;
  relatedProjectId: string | null;
  repeat: Repeat | null;
  labels: string[];
  doneWhen: string[];
  needs: string[];
  reminder: string | null;
  agent: Doer | null;
  runIn: Surface | null;
  deviceId: string | null;
  folder: string | null;
  modelSettings: ModelSelection | null;
  sortOrder: number;
  createdAt: string;
  updatedAt: string;
  completedAt: string | null;
  subtasks: Subtask[];
};

/** The task `toTaskId` waits for the task `fromTaskId`. */
export type TaskEdge = { id: number; fromTaskId: number; toTaskId: number };

export type CalendarEvent = {
  id: number;
  title: string;
  areaId: string | null;
  start: string;
  end: string;
  recurrence: "weekly" | null;
  doneOn: string[];
};

export type EventOccurrence = {
  eventId: number;
  title: string;
  areaId: string | null;
  start: string;
  end: string;
  weekly: boolean;
  done: boolean;
};

/** Work days count 1 for Monday to 7 for Sunday. */
export type Settings = {
  workStart: string;
  workEnd: string;
  lunchStart: string;
  lunchEnd: string;
  workDays: number[];
};

export type Preference = {
  id: number;
  topic: string;
  text: string;
  source: "you" | "agent";
  updatedAt: string;
};

/** How much a plan holds. */
export type DataSummary = { areas: number; projects: number; tasks: number; events: number };

/** What this computer keeps without the account that is signed in. */
export type LegacySummary = Omit<DataSummary, "events"> & { file: string };

/** A copy of the whole plan, made before it was replaced: `reason` says by what. */
export type DataCopy = DataSummary & { id: string; at: string; reason: "sample" | "empty" | "restore" };

export type SessionStatus = "starting" | "running" | "finished" | "done" | "failed" | "closed";

export type TokenCounts = { input: number; cacheRead: number; cacheWrite: number; output: number };

export type UsageRecord = {
  conversations: Record<string, TokenCounts>;
  costUsd: number;
  activeSeconds: number;
  models: string[];
  /** UTC. */
  at: string;
};

export type Session = {
  id: string;
  taskId: number;
  agent: Agent;
  surface: Surface;
  deviceId: string | null;
  folder: string | null;
  branch: string | null;
  url: string | null;
  status: SessionStatus;
  startedAt: string;
  finishedAt: string | null;
  endedAt: string | null;
  note: string | null;
  cliSessionId: string | null;
  usage: UsageRecord | null;
};

/** Why a session needs the user. */
export type AttentionKind =
  | "waiting"
  | "permission"
  | "input"
  | "question"
  | "limit"
  | "capacity"
  | "locked"
  | "error"
  | "setup"
  | "send_prompt";

/** What a session's events are written as. */
export type EventKind =
  | AttentionKind
  | "started"
  | "opened"
  | "sending"
  | "attached"
  | "connected"
  | "environment"
  | "mcp_status"
  | "picked_up"
  | "working"
  | "plan"
  | "progress"
  | "issue"
  | "answered"
  | "changes_requested"
  | "resumed"
  | "ended"
  | "closed"
  | "failed"
  | "finished"
  | "done";

/** Another version may have written it, as a kind that this one doesn't know. */
export type SessionEvent = { id: number; sessionId: string; at: string; kind: string; text: string };

export type PlanStep = { text: string; done: boolean };

/** The steps an agent last said it would take. */
export type AgentPlan = { steps: PlanStep[]; at: string };

export type AskStatus = "pending" | "answered" | "expired" | "withdrawn";

/** Its times are UTC. */
export type SessionAsk = {
  id: string;
  sessionId: string;
  deviceId: string | null;
  kind: "permission" | "question";
  tool: string | null;
  text: string;
  remoteOk: boolean;
  askedAt: string;
  expiresAt: string;
  status: AskStatus;
  answer: string | null;
  answeredAt: string | null;
  answeredVia: string | null;
};

export type Criterion = { text: string; verdict: Verdict | null; note: string };
export type ReportLink = { label: string; url: string };

export type DiffFile = {
  path: string;
  status: "added" | "modified" | "deleted" | "renamed" | "untracked";
  /** Null for a binary file. */
  added: number | null;
  removed: number | null;
  from?: string;
};

export type SessionDiff = {
  base: string;
  head: string;
  commits: { sha: string; subject: string }[];
  moreCommits: number;
  files: DiffFile[];
  moreFiles: number;
  added: number;
  removed: number;
  dirtyAtStart: boolean;
  patchId: string | null;
  truncated: boolean;
  skipped: "asks" | "git" | null;
};

export type ImageMime = "image/png" | "image/jpeg" | "image/gif" | "image/webp";

export type Attachment = {
  id: string;
  taskId: number;
  sessionId: string | null;
  reportId: number | null;
  mime: ImageMime;
  bytes: number;
  width: number | null;
  height: number | null;
  caption: string;
  createdAt: string;
};

/** An image already saved on disk, not yet recorded in a store. */
export type StoredImage = {
  id: string;
  file: string;
  mime: ImageMime;
  bytes: number;
  width: number | null;
  height: number | null;
};

export type SessionReport = {
  id: number;
  sessionId: string;
  taskId: number;
  agent: Agent;
  outcome: Outcome;
  summary: string;
  details: string;
  criteria: Criterion[];
  verify: string[];
  questions: string[];
  links: ReportLink[];
  followUps: { key: string; title: string | null; href: string | null }[];
  createdAt: string;
  images: Attachment[];
  changes: string | null;
  changesAt: string | null;
  diff: SessionDiff | null;
};

/** What lists tell of a session's newest report. */
export type ReportBrief = {
  id: number;
  outcome: Outcome;
  questions: number;
  images: number;
  /** When the user wrote back, and whether with answers to its questions. */
  changes: { at: string; answers: boolean } | null;
};

export type NoteRequestStatus = "pending" | "dispatched" | "opened" | "failed" | "expired";

/** Its times are UTC. */
export type TaskNoteRequest = {
  id: string;
  deviceId: string;
  taskId: number;
  taskCreatedAt: string;
  displayId: string;
  remember: boolean;
  status: NoteRequestStatus;
  requestedAt: string;
  expiresAt: string;
  note: string | null;
};

export type NoteDisplay = {
  id: string;
  label: string;
  x: number;
  y: number;
  width: number;
  height: number;
  primary: boolean;
  capacity: number;
  openCount: number;
};

export type DisplayInfo = { displays: NoteDisplay[]; defaultDisplay: string | null; updatedAt: string };

/** A part of a screen's work area, in fractions of it. */
export type NoteRegion = { x: number; y: number; width: number; height: number };

/** How the task notes of one screen look and where they go. */
export type NoteSettings = {
  size: "xs" | "small" | "medium" | "large";
  group: "none" | "focus" | "project" | "area" | "priority" | "status" | "deadline";
  arrangement: "grid" | "columns" | "rows";
  order: "manual" | "relevance" | "deadline";
  emphasis: boolean;
  animation: "shuffle" | "right" | "diagonal" | "together" | "cascade" | "center" | "none";
  /** By group key. */
  regions: Record<string, NoteRegion>;
  fills: Record<
    string,
    {
      corner: "auto" | "top-left" | "top-right" | "bottom-left" | "bottom-right";
      axis: "horizontal" | "vertical";
    }
  >;
};

/** The task notes of one account on every screen. */
export type NoteWorkspace = {
  scope: string;
  defaultDisplay: string | null;
  displays: (NoteDisplay & {
    settings: NoteSettings;
    presets: { name: string; settings: NoteSettings }[];
    groups: (NoteRegion & { key: string; name: string; count: number })[];
    /** They fit only as one plain grid. */
    compact: boolean;
    notes: (NoteRegion & { ref: string; groupKey: string; title: string })[];
  })[];
};

export type AgentLogin = { state: "in" | "out" | "unknown"; method?: string; plan?: string };

export type AgentExtras = {
  mcp: string[];
  plugins: string[];
  skills: number;
  hooks: string[];
  /** The connectors of the agent's account, as last seen at `accountAt` (UTC). */
  account?: string[];
  accountAt?: string;
};

export type McpLink = "connected" | "old" | "cloud" | "elsewhere" | "missing";

export type AgentTools = {
  /** Its path only where the search path doesn't lead to it; `cloud` only where it can't start cloud sessions. */
  cli: { version: string; path?: string; cloud?: false } | null;
  app: { version: string | null } | null;
  mcp: McpLink;
  login: AgentLogin;
  models?: AgentCatalog;
  extras?: AgentExtras;
};

export type OtherSession = {
  harness: Harness;
  ref: string;
  cli?: string;
  title: string;
  place: string;
  projectId: string | null;
  state: "working" | "waiting" | "idle";
  /** UTC, like `activeAt`. */
  startedAt: string;
  activeAt: string;
};

export type RemoteStart = "off" | "ask" | "auto";

/** Its times are UTC. */
export type Device = {
  id: string;
  name: string;
  platform: string;
  remoteStart: RemoteStart;
  remoteCode: boolean;
  agents: Record<Agent, AgentTools>;
  createdAt: string;
  lastSeenAt: string | null;
  checkedAt: string | null;
  revokedAt: string | null;
  isDefault: boolean;
  appVersion: string | null;
  otherSessions: OtherSession[];
};

/** How a launch request stands. */
export type LaunchStatus = "pending" | "launched" | "denied" | "failed" | "expired" | "canceled";

/** Its times are UTC. */
export type LaunchRequest = {
  id: string;
  deviceId: string;
  taskId: number;
  agent: Agent;
  kind: "start" | "resume" | "changes";
  surface: Surface | null;
  targetSessionId: string | null;
  /** When the agent of that session had handed its work back, as the session said then. */
  targetFinishedAt: string | null;
  changes: string | null;
  requestedVia: string;
  requestedAt: string;
  expiresAt: string;
  freshCode: boolean;
  status: LaunchStatus;
  decidedAt: string | null;
  sessionId: string | null;
  note: string | null;
};

/** Its times are UTC. */
export type FolderRequest = {
  id: string;
  deviceId: string;
  target: { kind: "project" | "area" | "task"; id: string };
  folder: string;
  requestedVia: string;
  requestedAt: string;
  expiresAt: string;
  status: string;
  decidedAt: string | null;
  note: string | null;
};

export type PushKeyPair = { publicKey: string; privateKey: string };

export type PushSubscription = {
  endpoint: string;
  p256dh: string;
  auth: string;
  label: string;
  createdAt: string;
};

export type ConnectedAgent = { id: string; name: string; approvedAt: string; claimedAt: string | null };

/** What every action of the interface answers. `needCode` and `remote` come with sessions on other computers. */
export type ActionResult = {
  ok: boolean;
  message?: string;
  error?: string;
  key?: string;
  id?: string;
  requestId?: string;
  sessionId?: string;
  publicKey?: string;
  url?: string;
  needCode?: true;
  remote?: true;
  deviceId?: string | null;
  pinned?: boolean;
  missingHere?: string[];
  /** The page shows older data than the answer: it reads them again. */
  refresh?: true;
  /** The path of the page to open instead of this one. */
  redirect?: string;
};

/** What somebody else wants to do on this computer, once the user allows it. Its times are milliseconds since 1970. */
export type ApprovalItem = {
  id: string;
  kind: LaunchRequest["kind"] | "folder";
  /** The task's key; empty for a folder. */
  key: string;
  /** The task's title, or what the folder is for. */
  title: string;
  /** The agent and where it will run, as one text; empty for a folder. */
  agent: string;
  surface: Surface;
  folder: string;
  modelSettings: ModelSelection | null;
  /** Who asks, as a text. */
  from: string;
  /** What the agent is asked to change. */
  changes: string | null;
  /** What the task needs and the agent doesn't have here. */
  missing: string[];
  requestedAt: number;
  expiresAt: number;
};

/** What the user may have to look at now. The desktop app and every open page ask for it every few seconds. */
export type AppState = {
  /** Changes whenever something that the planner shows may have changed. */
  version: string;
  /** Sessions whose agent has handed the work back. */
  waiting: (NamedTask & {
    id: string;
    note: string | null;
    finishedAt: string | null;
    outcome: Outcome | null;
    questions: number;
  })[];
  /** Running sessions that need the user, with the event that says why. */
  attention: (NamedTask & {
    id: string;
    eventId: number;
    kind: AttentionKind;
    text: string;
    at: string;
    agent: Agent;
  })[];
  asks: (Pick<SessionAsk, "id" | "sessionId" | "kind" | "tool" | "text" | "remoteOk"> & {
    /** Whether the agent that asks waits on this computer. */
    here: boolean;
    expiresAt: number;
  })[];
  /** The folder only of a request for one. */
  approvals: (Pick<ApprovalItem, "id" | "kind" | "key" | "title" | "agent" | "from"> & { folder?: string })[];
  requests: (Pick<
    LaunchRequest,
    | "id"
    | "kind"
    | "taskId"
    | "agent"
    | "targetSessionId"
    | "sessionId"
    | "deviceId"
    | "status"
    | "note"
    | "expiresAt"
    | "decidedAt"
  > & { taskKey: string | null; taskTitle: string | null; deviceName: string | null; createdAt: string })[];
  codeFreshUntil: number | null;
  signedIn: boolean;
  /** Whose plan this is of: an account's user id, or "local". Null while somebody still has to sign in. */
  owner: string | null;
  floatingScope: string | null;
};

/** Null when the task is gone. */
type NamedTask = { key: string | null; title: string | null };
