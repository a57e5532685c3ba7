import type {
  Agent,
  AgentTools,
  Area,
  AskStatus,
  Attachment,
  CalendarEvent,
  ConnectedAgent,
  Device,
  DisplayInfo,
  EventKind,
  EventOccurrence,
  FolderRequest,
  ImageMime,
  LaunchRequest,
  LaunchStatus,
  NoteRequestStatus,
  OtherSession,
  Outcome,
  Preference,
  Project,
  PushKeyPair,
  PushSubscription,
  RemoteStart,
  ReportBrief,
  Session,
  SessionAsk,
  SessionEvent,
  SessionReport,
  SessionStatus,
  Settings,
  StoredImage,
  Surface,
  Task,
  TaskEdge,
  TaskNoteRequest,
} from "../domain/types.ts";

/** Inputs: a missing field keeps its value or takes its default, null clears it. */

type Given<Rec> = { [Field in keyof Rec]?: Rec[Field] | null };

export type AreaInput = Pick<Area, "name" | "color"> & Given<Pick<Area, "icon">>;
/** Here `picture` is the picture itself. */
export type AreaPatch = Partial<Omit<Area, "id" | "key" | "folder" | "repo">>;

export type ProjectPatch = Partial<Omit<Project, "id" | "repo">>;
export type ProjectInput = Pick<Project, "name" | "areaId"> &
  Given<Pick<Project, "targetDate" | "agent" | "color" | "folder" | "deviceId">>;

export type TaskFilter = { ids?: number[]; areaId?: string | null; projectId?: string | null };
export type TaskPatch = Partial<
  Omit<Task, "id" | "key" | "createdAt" | "updatedAt" | "completedAt" | "subtasks">
>;
export type TaskInput = Pick<Task, "title"> &
  Given<Omit<TaskPatch, "title" | "reminder" | "folder" | "sortOrder">> & {
    /** The titles of its sub-tasks, blank ones aside. */
    subtasks?: readonly string[] | null;
  };

export type EventInput = Omit<CalendarEvent, "id" | "doneOn" | "areaId" | "recurrence"> &
  Given<Pick<CalendarEvent, "areaId" | "recurrence">>;
export type EventPatch = Partial<EventInput>;

export type PreferenceInput = Pick<Preference, "topic" | "text" | "source">;
/** Whoever changes a preference becomes its source. */
export type PreferencePatch = Partial<PreferenceInput> & Pick<PreferenceInput, "source">;

export type SessionFilter = {
  taskId?: number;
  /** Some hundreds at most. */
  taskIds?: readonly number[];
  status?: readonly SessionStatus[];
  surface?: Surface;
  agent?: Agent;
  deviceId?: string | null;
};
export type SessionPatch = Partial<
  Omit<Session, "id" | "taskId" | "agent" | "surface" | "deviceId" | "startedAt">
>;
export type SessionInput = Pick<Session, "taskId" | "agent"> &
  Given<Omit<Session, "id" | "taskId" | "agent" | "endedAt" | "note" | "url" | "usage">>;

export type AskInput = Pick<SessionAsk, "sessionId" | "kind" | "text" | "expiresAt"> &
  Given<Pick<SessionAsk, "deviceId" | "tool" | "remoteOk">>;
export type AskFilter = { sessionIds?: string[]; status?: readonly AskStatus[]; kind?: SessionAsk["kind"] };

export type ReportInput = Pick<SessionReport, "sessionId" | "taskId" | "summary"> &
  Given<
    Pick<
      SessionReport,
      "outcome" | "details" | "criteria" | "verify" | "questions" | "links" | "createdAt" | "diff"
    >
  > & {
    /** The keys of tasks. */
    followUps?: string[] | null;
  };

export type AttachmentInput = Pick<Attachment, "taskId"> &
  Given<Pick<Attachment, "sessionId" | "reportId" | "caption">>;

export type NoteRequestInput = Pick<
  TaskNoteRequest,
  "deviceId" | "taskId" | "taskCreatedAt" | "displayId" | "remember"
>;

export type DeviceRowPatch = {
  name?: string;
  remoteStart?: RemoteStart;
  remoteCode?: boolean;
  /** It is on right now. */
  lastSeen?: true;
  appVersion?: string;
  otherSessions?: OtherSession[];
};

export type LaunchRequestInput = {
  deviceId: string;
  taskId: number;
  agent: Agent;
  via: string;
  kind?: "start" | "resume" | "changes";
  surface?: Surface | null;
  targetSessionId?: string | null;
  changes?: string | null;
};

export type FolderRequestInput = {
  deviceId: string;
  target: FolderRequest["target"];
  folder: string;
  via: string;
};

/**
 * The operations that the local and the cloud store both have. Records are shared between callers: a list may
 * be changed, a record in it may not.
 */
export type StoreFacade = {
  listAreas(): Promise<Area[]>;
  areaPicture(areaId: string): Promise<string | null>;
  createArea(input: AreaInput): Promise<Area>;
  /** Writes only over the place that was `seen`, else it fails with `Outdated`. */
  updateArea(areaId: string, patch: AreaPatch, seen?: Pick<Area, "sort">): Promise<void>;
  deleteArea(areaId: string): Promise<void>;
  setAreaRepo(areaId: string, repo: string | null): Promise<void>;
  listProjects(): Promise<Project[]>;
  getProject(projectId: string): Promise<Project | null>;
  createProject(input: ProjectInput): Promise<Project>;
  /** As with an area. */
  updateProject(projectId: string, patch: ProjectPatch, seen?: Pick<Project, "sort">): Promise<void>;
  deleteProject(projectId: string): Promise<void>;
  setProjectRepo(projectId: string, repo: string | null): Promise<void>;
  mergeProject(fromProjectId: string, intoProjectId: string): Promise<void>;

  listTasks(filter?: TaskFilter): Promise<Task[]>;
  getTask(idOrKey: number | string): Promise<Task | null>;
  createTask(input: TaskInput): Promise<Task>;
  /** Writes only over what was `seen` of the task, else it fails with `Outdated`. */
  updateTask(taskId: number, patch: TaskPatch, seen?: TaskPatch): Promise<void>;
  deleteTask(taskId: number): Promise<void>;
  addSubtask(taskId: number, title: string): Promise<void>;
  setSubtaskDone(subtaskId: number, done: boolean): Promise<void>;
  deleteSubtask(subtaskId: number): Promise<void>;
  listEdges(): Promise<TaskEdge[]>;
  createEdge(fromTaskId: number, toTaskId: number): Promise<TaskEdge | null>;
  deleteEdge(edgeId: number): Promise<void>;

  listEvents(): Promise<CalendarEvent[]>;
  getEvent(eventId: number): Promise<CalendarEvent | null>;
  createEvent(input: EventInput): Promise<number>;
  /** As with a task. */
  updateEvent(eventId: number, patch: EventPatch, seen?: EventPatch): Promise<void>;
  deleteEvent(eventId: number): Promise<void>;
  /** Fails with `Outdated` where other days were marked meanwhile. */
  setEventDone(eventId: number, day: string, done: boolean): Promise<void>;
  occurrences(fromDay: string, toDay: string): Promise<EventOccurrence[]>;
  getSettings(): Promise<Settings>;
  setSettings(patch: Partial<Settings>): Promise<void>;
  listPreferences(): Promise<Preference[]>;
  addPreference(input: PreferenceInput): Promise<Preference | null>;
  /** As with a task. */
  updatePreference(
    preferenceId: number,
    patch: PreferencePatch,
    seen?: Pick<Preference, "text">,
  ): Promise<Preference | null>;
  deletePreference(preferenceId: number): Promise<boolean>;

  listSessions(filter?: SessionFilter): Promise<Session[]>;
  getSession(sessionId: string): Promise<Session | null>;
  latestSession(taskId: number): Promise<Session | null>;
  createSession(input: SessionInput): Promise<Session>;
  /** As with a task. */
  updateSession(sessionId: string, patch: SessionPatch, seen?: Pick<Session, "status">): Promise<void>;
  addSessionEvent(sessionId: string, kind: EventKind, text?: string): Promise<void>;
  sessionEvents(sessionId: string): Promise<SessionEvent[]>;
  sessionEventsFor(sessionIds: string[]): Promise<Record<string, SessionEvent[]>>;
  doneTimes(): Promise<Map<string, string>>;
  attachedSessions(): Promise<string[]>;
  createAsk(input: AskInput): Promise<SessionAsk>;
  getAsk(askId: string): Promise<SessionAsk | null>;
  listAsks(filter?: AskFilter): Promise<SessionAsk[]>;
  answerAsk(askId: string, answer: string): Promise<SessionAsk>;
  settleAsk(askId: string, status: AskStatus): Promise<void>;

  createReport(input: ReportInput): Promise<number>;
  setReportChanges(reportId: number, changes: string | null, changesAt: string | null): Promise<void>;
  deleteReport(reportId: number): Promise<void>;
  latestReport(taskId: number): Promise<SessionReport | null>;
  latestSessionReport(sessionId: string): Promise<SessionReport | null>;
  reportBriefs(sessionIds: string[]): Promise<Map<string, ReportBrief>>;
  reportsForSessions(sessionIds: string[]): Promise<Map<string, SessionReport[]>>;
  reportsForTasks(taskIds: number[], each?: number): Promise<Map<number, SessionReport[]>>;
  heldOutcomes(): Promise<Map<number, Outcome>>;
  addAttachment(image: StoredImage, input: AttachmentInput): Promise<Attachment>;
  attachmentFile(attachmentId: string): Promise<{ file: string; mime: ImageMime; here: boolean } | null>;
  countSessionImages(sessionId: string): Promise<number>;
  pendingImages(sessionIds: string[]): Promise<Map<string, Attachment[]>>;

  createTaskNoteRequest(input: NoteRequestInput): Promise<TaskNoteRequest>;
  listTaskNoteRequests(deviceId: string): Promise<TaskNoteRequest[]>;
  settleTaskNoteRequest(
    requestId: string,
    expected: NoteRequestStatus,
    status: NoteRequestStatus,
    note?: string | null,
  ): Promise<boolean>;
  getTaskNoteDisplays(deviceId: string): Promise<DisplayInfo | null>;
  saveTaskNoteDisplays(deviceId: string, displays: DisplayInfo): Promise<void>;

  /** Changes whenever stored data changes. */
  stateVersion(): Promise<number>;

  listDevices(): Promise<Device[]>;
  getDevice(deviceId: string): Promise<Device | null>;
  registerDevice(name: string, platform: string): Promise<string>;
  claimDevice(deviceId: string, before: string | null): Promise<void>;
  revokeDevice(deviceId: string): Promise<void>;
  renameDevice(deviceId: string, name: string): Promise<void>;
  setDefaultDevice(deviceId: string): Promise<void>;
  saveDeviceTools(deviceId: string, tools: Record<Agent, AgentTools>): Promise<void>;
  updateDeviceRow(deviceId: string, patch: DeviceRowPatch): Promise<void>;
  listLaunchRequests(filter?: {
    deviceId?: string;
    status?: readonly LaunchStatus[];
    taskId?: number;
    targetSessionId?: string;
    since?: string;
    limit?: number;
  }): Promise<LaunchRequest[]>;
  createLaunchRequest(input: LaunchRequestInput): Promise<LaunchRequest>;
  settleLaunchRequest(
    requestId: string,
    status: LaunchStatus,
    outcome?: { sessionId?: string | null; note?: string | null },
  ): Promise<void>;
  createFolderRequest(input: FolderRequestInput): Promise<FolderRequest>;
  listFolderRequests(filter?: {
    deviceId?: string;
    status?: readonly string[];
    ids?: string[];
  }): Promise<FolderRequest[]>;
  settleFolderRequest(requestId: string, status: string, note: string | null): Promise<void>;
  pushKeys(): Promise<PushKeyPair | null>;
  savePushKeys(keys: PushKeyPair): Promise<void>;
  listPushSubscriptions(): Promise<PushSubscription[]>;
  addPushSubscription(input: Omit<PushSubscription, "createdAt">): Promise<void>;
  removePushSubscription(endpoint: string): Promise<void>;
  listConnectedAgents(): Promise<ConnectedAgent[]>;
  disconnectAgent(loginId: string): Promise<void>;
};

/** The operations whose effect lies in the plan alone, so that several can be one step. */
type Joinable =
  | "updateArea"
  | "setAreaRepo"
  | "updateProject"
  | "setProjectRepo"
  | "mergeProject"
  | "createTask"
  | "updateTask"
  | "addSubtask"
  | "setSubtaskDone"
  | "deleteSubtask"
  | "updateEvent"
  | "addPreference"
  | "updatePreference"
  | "deletePreference"
  | "updateSession"
  | "addSessionEvent"
  | "createReport"
  | "setReportChanges"
  | "addAttachment";

/** One operation with its input. */
export type Write = {
  [Name in Joinable]: readonly [operation: Name, ...input: Parameters<StoreFacade[Name]>];
}[Joinable];

type Answers<Writes extends readonly Write[]> = {
  -readonly [At in keyof Writes]: Awaited<ReturnType<StoreFacade[Writes[At][0]]>>;
};

export type Store = StoreFacade & {
  /** Does all of the writes in their order, or none. */
  together<const Writes extends readonly Write[]>(...writes: Writes): Promise<Answers<Writes>>;
};
