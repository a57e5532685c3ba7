import { useEffect } from "react";
import type { EventOccurrence } from "../../server/domain/types.ts";
import { type AddDefaults, send } from "../shell/events.ts";

/** Opens quick add with these values and no others: an empty record sets none, whatever the page is. */
export const openAdd = (defaults: AddDefaults = {}) => send("ombrisk:new", defaults);

/** Opens the editor on an activity as it falls on one day. */
export const openActivity = (occurrence: EventOccurrence) => send("ombrisk:activity", occurrence);

let shownProject: string | null = null;

/** The project that a view shows without its address saying so: tasks are added to it. */
export function useQuickAddProject(projectId: string | null): void {
  useEffect(() => {
    shownProject = projectId;
    return () => {
      if (shownProject === projectId) shownProject = null;
    };
  }, [projectId]);
}

export const quickAddProject = () => shownProject;
