import { type FolderExtras, folderExtras, serverChoices } from "../../agents/extras.ts";
import { breathe } from "../../agents/pace.ts";
import { projectServers } from "../../device/bindings.ts";
import { withinReach } from "../../device/folders.ts";
import type { Agent, Area, Project } from "../../domain/types.ts";
import { unmarked } from "../../folders/markers.ts";
import { MODE } from "../../process/mode.ts";
import { pagePlan } from "./page-plan.ts";

/** What the agents of a project's sessions get besides the planner's own server. */
export type ServersView = {
  /** What the project's folder adds to them; null without one. */
  extras: FolderExtras | null;
  /** The MCP servers that each agent could be given. */
  choices: Record<Agent, string[]>;
  /** The chosen ones; null for all. */
  servers: string[] | null;
};

export type ProjectSettingsData = {
  projects: Project[];
  areas: Area[];
  /** By the projects' ids. Null on a host, which has no folders: neither has it agents. */
  agents: Record<string, ServersView> | null;
  /** How many linked folders don't tell the user's other computers yet what they are. */
  unmarked: number;
};

export async function projectSettings(): Promise<ProjectSettingsData> {
  const [projects, areas, missing] = await Promise.all([
    pagePlan.projects(),
    pagePlan.areas(),
    MODE === "web" ? null : unmarked(),
  ]);
  if (!missing) return { projects, areas, agents: null, unmarked: 0 };
  const areaFolders = new Map(areas.map(({ id, folder }) => [id, folder]));
  const folderOf = ({ folder, areaId }: Project) => folder ?? areaFolders.get(areaId) ?? null;
  const inReach = new Set(await withinReach(projects.flatMap((project) => folderOf(project) ?? [])));

  const known = new Map<string | null, Omit<ServersView, "servers">>();
  const agents: Record<string, ServersView> = {};
  for (const project of projects) {
    const folder = folderOf(project);
    const place = folder && inReach.has(folder) ? folder : null;
    let view = known.get(place);
    if (!view) {
      await breathe();
      const extras = place ? folderExtras(place) : null;
      view = { extras, choices: serverChoices(place, extras) };
      known.set(place, view);
    }
    agents[project.id] = { ...view, servers: projectServers(project.id) };
  }
  return { projects, areas, agents, unmarked: missing.projects.length + missing.areas.length };
}
