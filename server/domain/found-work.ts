import type { Agent, Harness } from "./types.ts";

/** What this computer's folders offer to the plan. Times are in milliseconds, 0 when unknown. */
export type FoundWork = { projects: FolderCandidate[]; areas: AreaCandidate[] };

type Named = { id: string; name: string };

/** What tells that a folder belongs to a project or an area. */
export type FolderMatch = "marker" | "repo" | "projects" | "name";

/** A folder that is a project, or could be one. */
export type FolderCandidate = {
  folder: string;
  name: string;
  /** Where agents worked in it. */
  sources: Harness[];
  used: Partial<Record<Agent, number>>;
  /** When its repositories last changed. */
  touched: number;
  /** The project that works here already. */
  projectId: string | null;
  /** The project without a folder on this computer that seems to belong here. */
  joins: Named | null;
  suggested: boolean;
  /** Why no agent can work here. */
  problem: string | null;
  repo: string | null;
  /** The folder of the area candidate that holds it. */
  area: string | null;
  /** How many repositories it stands for, when more than one. */
  holds: number;
  /** What stands for the same repository already. */
  copyOf: string | null;
};

/** A folder of projects that is the workspace of an area, or could be one. */
export type AreaCandidate = {
  folder: string;
  name: string;
  /** The area that has its workspace here already. */
  areaId: string | null;
  joins: (Named & { how: FolderMatch }) | null;
  /** The project that the folder could be as a whole. */
  asProject: Named | null;
  problem: string | null;
  suggested: boolean;
};

/** A folder on this computer that may belong to a project or an area without one. */
export type FoundFolder = {
  folder: string;
  /** As far as the match tells. */
  repo: string | null;
  how: FolderMatch;
};

/** By the ids of projects and areas, the best first. */
export type FoundFolders = {
  projects: Record<string, FoundFolder[]>;
  areas: Record<string, FoundFolder[]>;
};

/** A project or an area of the account, and the one folder here that must be its. */
export type LinkOfferItem = {
  kind: "project" | "area";
  id: string;
  name: string;
  folder: string;
  how: FolderMatch;
};

/** By which an offer that the user has answered is known again. */
export const linkOfferKey = ({ id, folder }: Pick<LinkOfferItem, "id" | "folder">) => `${id}>${folder}`;
