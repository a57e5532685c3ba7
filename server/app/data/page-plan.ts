import { oncePerRequest } from "../../process/request.ts";
import { store } from "../../store/facade.ts";

/** Each caller gets a list of its own, which it may sort. */
function shared<T>(read: () => Promise<T[]>): () => Promise<T[]> {
  const once = oncePerRequest(read);
  return async () => [...(await once())];
}

/**
 * What the frame of a page and the page itself both need, read once for them: an account's plan is far away. For pages
 * alone, since an action reads what it has just changed.
 */
export const pagePlan = {
  tasks: shared(() => store.listTasks()),
  projects: shared(() => store.listProjects()),
  areas: shared(() => store.listAreas()),
  sessions: shared(() => store.listSessions()),
  devices: shared(() => store.listDevices()),
};
