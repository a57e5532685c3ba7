import { computersOff } from "../../agents/this-device.ts";
import { asFarAsKnown } from "../../domain/computers.ts";
import type { Task } from "../../domain/types.ts";
import { MODE } from "../../process/mode.ts";
import { oncePerRequest } from "../../process/request.ts";
import { store } from "../../store/facade.ts";

/** Each caller gets a list of its own, which it may sort. */
function shared<T>(read: () => Promise<T[]>): () => Promise<T[]> {
  const once = oncePerRequest(read);
  return async () => [...(await once())];
}

const devices = shared(() => store.listDevices());

const sessions = shared(() => store.listSessions());

const tasks = shared(() => store.listTasks());

/**
 * What the frame of a page and the page itself both need, read once for them: an account's plan is far away. For pages
 * alone, since an action reads what it has just changed.
 */
export const pagePlan = {
  tasks,
  /** Those of an area or a project, or of none. On a host whoever moves between pages reads no frame, and so not all. */
  async tasksIn(place: Partial<Pick<Task, "areaId" | "projectId">>) {
    if (MODE === "web") return store.listTasks(place);
    const { areaId, projectId } = place;
    return (await tasks()).filter(
      (task) =>
        (areaId === undefined || task.areaId === areaId) &&
        (projectId === undefined || task.projectId === projectId),
    );
  },
  projects: shared(() => store.listProjects()),
  areas: shared(() => store.listAreas()),
  sessions,
  /** For what is drawn of agents' work. */
  async runs() {
    const [all, off] = await Promise.all([sessions(), pagePlan.computersOff()]);
    return off.length > 0 ? all.map((session) => asFarAsKnown(session, off)) : all;
  },
  devices,
  computersOff: async () => computersOff(await devices()),
};
