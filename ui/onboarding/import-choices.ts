import { AGENTS } from "../../server/domain/agents.ts";
import type { AreaCandidate, FolderCandidate, FoundWork } from "../../server/domain/found-work.ts";
import type { Agent } from "../../server/domain/types.ts";

/** What a folder of projects becomes: a new area, one project as a whole, or the workspace of the area with the id. */
export const NEW_AREA = "new";
export const ONE_PROJECT = "one";

/** What the user chose, by folder. */
export type Choices = {
  projects: ReadonlySet<string>;
  areas: ReadonlySet<string>;
  /** What the folders of projects become, where that was changed. */
  as: Readonly<Record<string, string>>;
  /** New projects, though they seem to belong to an existing one. */
  own: ReadonlySet<string>;
  projectNames: Readonly<Record<string, string>>;
  areaNames: Readonly<Record<string, string>>;
};

/** Whether there is anything to choose: a folder that isn't in the plan and could be. */
const isOpen = (found: { problem: string | null }, id: string | null) => !id && !found.problem;

export const isNewWork = ({ projects, areas }: FoundWork): boolean =>
  projects.some((project) => isOpen(project, project.projectId)) ||
  areas.some((area) => isOpen(area, area.areaId));

export function suggestedChoices({ projects, areas }: FoundWork): Choices {
  const suggested = (all: readonly { folder: string; suggested: boolean }[]) =>
    new Set(all.filter(({ suggested }) => suggested).map(({ folder }) => folder));
  return {
    projects: suggested(projects),
    areas: suggested(areas.filter((area) => isOpen(area, area.areaId))),
    as: {},
    own: new Set(),
    projectNames: {},
    areaNames: {},
  };
}

/** What follows from the choices. */
export function importPlan({ projects, areas }: FoundWork, choices: Choices) {
  const becomes = ({ folder, joins }: AreaCandidate) => choices.as[folder] ?? joins?.id ?? NEW_AREA;
  const isChosen = (area: AreaCandidate) => isOpen(area, area.areaId) && choices.areas.has(area.folder);
  const isWhole = (area: AreaCandidate) => !area.areaId && becomes(area) === ONE_PROJECT;
  const holders = new Map(areas.map((area) => [area.folder, area]));
  const holderOf = ({ area }: FolderCandidate) => (area === null ? undefined : holders.get(area));
  /** The folder that becomes the project's area. */
  const areaOf = (project: FolderCandidate) => {
    const holder = holderOf(project);
    return holder && (holder.areaId || (isChosen(holder) && !isWhole(holder))) ? holder.folder : null;
  };
  const joined = ({ folder, joins }: FolderCandidate) => (choices.own.has(folder) ? null : joins);

  const visible = projects.filter((project) => {
    const holder = holderOf(project);
    return !holder || !isChosen(holder) || !isWhole(holder);
  });
  const choosable = visible.filter((project) => isOpen(project, project.projectId));
  const chosen = choosable.filter(({ folder }) => choices.projects.has(folder));
  const chosenAreas = areas.filter(isChosen);
  const whole = chosenAreas.filter(isWhole);
  const workspaces = chosenAreas.filter((area) => !isWhole(area));
  const nameOf = (names: Choices["areaNames"], { folder, name }: { folder: string; name: string }) =>
    names[folder]?.trim() || name;

  return {
    becomes,
    isChosen,
    visible,
    isAnyOpen: choosable.length > 0 || areas.some(({ areaId }) => !areaId),
    joining: choosable.filter(joined).length,
    needsArea:
      chosen.some((project) => !joined(project) && !areaOf(project)) ||
      whole.some(({ asProject }) => !asProject),
    counts: {
      area: workspaces.filter((area) => becomes(area) === NEW_AREA).length,
      workspace: workspaces.filter((area) => becomes(area) !== NEW_AREA).length,
      project: chosen.length + whole.length,
    },
    /** What the server is asked to add. */
    projects: [
      ...chosen.map((project) => ({
        folder: project.folder,
        name: nameOf(choices.projectNames, project),
        agent: lastAgent(project),
        projectId: joined(project)?.id ?? null,
        area: areaOf(project),
      })),
      ...whole.map((area) => ({
        folder: area.folder,
        name: nameOf(choices.areaNames, area),
        agent: null,
        projectId: area.asProject?.id ?? null,
        area: null,
      })),
    ],
    areas: workspaces.map((area) => ({
      folder: area.folder,
      name: nameOf(choices.areaNames, area),
      areaId: becomes(area) === NEW_AREA ? null : becomes(area),
    })),
  };
}

export type ImportPlan = ReturnType<typeof importPlan>;

/** It is known of some work only that there was any: its time is 0. */
function lastAgent({ used }: FolderCandidate): Agent | null {
  const users = AGENTS.filter((agent) => used[agent] !== undefined);
  return users.sort((one, other) => used[other]! - used[one]!)[0] ?? null;
}
