"use client";

import { useRouter } from "next/navigation";
import type { Project } from "../../server/domain/types.ts";
import { actions } from "../actions.ts";
import { useAction } from "../shell/action.ts";
import { Icon } from "../shell/icons.tsx";
import { useTranslation } from "../shell/language.tsx";
import { Button, cx } from "../shell/ui.tsx";
import { useExecution } from "./execution.tsx";
import { folderDialog, folderName, useTavrenlyFolder } from "./folders.ts";

const SETTINGS = "/settings/projects";

type ProjectFolderChipProps = {
  project: Pick<Project, "id" | "name" | "folder">;
  /** The workspace of its area. */
  areaFolder: string | null;
};

/** Where agents work on a project on this computer. */
export function ProjectFolderChip({ project, areaFolder }: ProjectFolderChipProps) {
  const t = useTranslation();
  const { push } = useRouter();
  const { run, pending } = useAction();
  const { desktop, folders } = useExecution();
  const isTavrenlys = useTavrenlyFolder();
  if (!desktop) return null;

  const { id, name, folder } = project;
  const found = folder ? undefined : folders?.projects[id]?.[0]?.folder;
  if (found) {
    return (
      <Chip
        text={t("Found here · Use")}
        title={t("Found on this computer: {0}\nClick to use it for {1}", [found, name])}
        disabled={pending}
        onClick={() => run(() => actions.linkFoundFolderAction(id, found))}
      />
    );
  }

  function choose() {
    const pick = folderDialog();
    if (!pick) return push(SETTINGS);
    run(async () => {
      const chosen = await pick(folder ?? areaFolder);
      if (!chosen || chosen === folder) return;
      return { message: t("Folder saved"), ...(await actions.updateProjectAction(id, { folder: chosen })) };
    });
  }

  let text = areaFolder ? t("Area's workspace") : t("Not on this computer");
  if (folder) text = isTavrenlys(folder) ? t("Tavrenly's folder") : folderName(folder);
  const place =
    folder ??
    (areaFolder
      ? t("No folder of its own: the area's workspace, {0}", [areaFolder])
      : t("No folder on this computer: each task gets its own Tavrenly folder"));
  return (
    <Chip
      text={text}
      muted={!folder}
      title={t("{0}\nClick to choose {1}'s folder", [place, name])}
      disabled={pending}
      onClick={choose}
    />
  );
}

type ChipProps = { text: string; title: string; muted?: boolean; disabled: boolean; onClick: () => void };

function Chip({ text, muted, ...rest }: ChipProps) {
  return (
    // Its words give way before the project's name does.
    <Button
      size="sm"
      className={cx("min-w-control max-w-55 shrink-9999", muted && "text-mut")}
      aria-label={text}
      {...rest}
    >
      <Icon name="folder" size={13} />
      <span className="wide truncate">{text}</span>
    </Button>
  );
}
