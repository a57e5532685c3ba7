"use client";

import { repoLink } from "../../server/domain/repo-form.ts";
import type { Area } from "../../server/domain/types.ts";
import { actions } from "../actions.ts";
import { useAction } from "../shell/action.ts";
import { useTranslation } from "../shell/language.tsx";
import { useExecution } from "./execution.tsx";
import { FolderField } from "./folder-field.tsx";

/**
 * Of the two optional props, onSaved is called only after a save that succeeded, and bare changes
 * only what is shown, not how saving works.
 */
type AreaWorkspaceProps = {
  area: Area;
  onSaved?: () => void;
  /** Leaves out the heading. */
  bare?: boolean;
};

/** The folder on this computer for tasks of an area that have none of their own. */
export function AreaWorkspace({ area, onSaved, bare = false }: AreaWorkspaceProps) {
  const t = useTranslation();
  const { run, pending } = useAction();
  const { folders } = useExecution();
  // Without a link for the area's repo, the heading shows the name alone.
  const link = repoLink(area.repo);

  // Hands the action's answer back whether or not it succeeded, so that the caller can deal with a
  // failure; a failed save never reaches onSaved. The folder may be null, which is passed on as it
  // is.
  async function save(folder: string | null) {
    const answer = await actions.setAreaFolderAction(area.id, folder);
    if (answer.ok) onSaved?.();
    return answer;
  }

  // The field saves in two ways: onUse goes through run, while onChange gets save itself and with
  // it the promise of the answer. The pending flag belongs to this run, which the second way
  // doesn't go through. Until folders is there, found is undefined.
  return (
    <div className="grid min-w-0 gap-1.5">
      {!bare && (
        <p className="min-w-0 truncate text-control text-mut">
          {t("Workspace for")} <span className="text-fg2">{area.name}</span>{" "}
          {link && (
            <a className="link" href={link.url} target="_blank" rel="noreferrer">
              {link.label}
            </a>
          )}
        </p>
      )}
      <FolderField
        name={`area ${area.id} folder`}
        label={t("Workspace for {0}", [area.name])}
        value={area.folder}
        own=""
        empty={t("Tavrenly's folder per task")}
        emptyTitle={t("No folder: Tavrenly makes an empty folder for each task, in its data folder")}
        clear={t("Remove the workspace")}
        found={folders?.areas[area.id]}
        onUse={(folder) => run(() => save(folder))}
        onChange={save}
        disabled={pending}
      />
    </div>
  );
}
