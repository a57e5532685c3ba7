import type { Project } from "../../server/domain/types.ts";
import { actions } from "../actions.ts";
import { useAction } from "../shell/action.ts";
import { useTranslation } from "../shell/language.tsx";
import { useExecution } from "./execution.tsx";
import { FolderField } from "./folder-field.tsx";

type ProjectFolderProps = {
  project: Project;
  /** The workspace of its area. */
  areaFolder: string | null | undefined;
  variant?: "box" | "row";
  /** Names the project where a folder that was found is offered. */
  named?: boolean;
  /** Told once it is saved. */
  message?: string;
};

/** The folder on this computer in which agents work on a project. */
export function ProjectFolder({ project, areaFolder, variant, named, message }: ProjectFolderProps) {
  const t = useTranslation();
  const { run } = useAction();
  const { folders } = useExecution();
  const { id, name, folder } = project;
  return (
    <FolderField
      variant={variant}
      name={`project ${id} folder`}
      label={t("Folder for {0}", [name])}
      value={folder}
      own=""
      inherited={areaFolder ? { folder: areaFolder, from: t("area's") } : null}
      empty={t("Tavrenly's folder per task")}
      emptyTitle={t("No folder: Tavrenly makes an empty folder for each task, in its data folder")}
      clear={areaFolder ? t("Use the area's workspace again") : t("Remove its folder")}
      found={folders?.projects[id]}
      foundFor={named ? name : undefined}
      onUse={(found) => run(() => actions.linkFoundFolderAction(id, found))}
      onChange={async (chosen) => ({
        message,
        ...(await actions.updateProjectAction(id, { folder: chosen })),
      })}
    />
  );
}
