import type { McpTool } from "../registry.ts";
import { getAgenda, rescheduleDay } from "./agenda.ts";
import { createArea, deleteArea, listAreas, updateArea } from "./areas.ts";
import { listComputers, setFolder } from "./computers.ts";
import { createEvent, deleteEvent, listEvents, updateEvent } from "./events.ts";
import { closeSession, finishTask } from "./hand-back.ts";
import { requestChanges, startSession } from "./launch.ts";
import { getOverview } from "./overview.ts";
import { getPreferences, updatePreferences } from "./preferences.ts";
import { createProject, deleteProject, getProject, listProjects, updateProject } from "./projects.ts";
import { connectTasks, disconnectTasks, getNextTask, reorderTasks } from "./roadmap.ts";
import { listSessions } from "./sessions.ts";
import { getSettings, updateSettings } from "./settings.ts";
import { bulkUpdateTasks, updateTask } from "./task-changes.ts";
import { listTaskNoteDisplays, showTaskNote } from "./task-notes.ts";
import { createTask, createTasks, deleteTask, getTask, listTasks } from "./tasks.ts";
import { askUser, attachImage, reportProgress, startTask } from "./work.ts";

/** In the order in which clients list them. */
export const TOOLS: readonly McpTool[] = [
  getOverview,
  listAreas,
  createArea,
  updateArea,
  deleteArea,
  listProjects,
  getProject,
  createProject,
  updateProject,
  deleteProject,
  listTasks,
  getTask,
  createTask,
  createTasks,
  updateTask,
  bulkUpdateTasks,
  deleteTask,
  reorderTasks,
  getPreferences,
  updatePreferences,
  listEvents,
  createEvent,
  updateEvent,
  deleteEvent,
  getAgenda,
  rescheduleDay,
  getSettings,
  updateSettings,
  listComputers,
  setFolder,
  listTaskNoteDisplays,
  showTaskNote,
  connectTasks,
  disconnectTasks,
  listSessions,
  startSession,
  closeSession,
  requestChanges,
  getNextTask,
  startTask,
  attachImage,
  reportProgress,
  askUser,
  finishTask,
];
