import { withEarlierProjects } from "../../../server/domain/order.ts";
import type { Project } from "../../../server/domain/types.ts";

/* What starts after what: projects in a chain, and the tasks of one in their order. */

export const followersOf = (projects: readonly Project[], projectId: string) =>
  projects.filter(({ afterProjectId }) => afterProjectId === projectId);

/** The projects that this one could start after: not itself, and none that waits for it. */
export const possibleFirsts = (projects: readonly Project[], projectId: string) =>
  projects.filter(({ id }) => !withEarlierProjects(projects, id).has(projectId));

/** The projects that could start after this one: not itself, and none that it waits for. */
export function possibleFollowers(projects: readonly Project[], projectId: string) {
  const earlier = withEarlierProjects(projects, projectId);
  return projects.filter(({ id }) => !earlier.has(id));
}
