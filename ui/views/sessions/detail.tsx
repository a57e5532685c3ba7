import type { SessionItem } from "../../../server/app/data/sessions.ts";
import type { Agent } from "../../../server/domain/types.ts";
import { Icon } from "../../shell/icons.tsx";
import { useTranslation } from "../../shell/language.tsx";
import { cx, IconButton } from "../../shell/ui.tsx";
import { useSessionWork } from "./session-work.ts";

type DetailProps = {
  item: SessionItem;
  now: string;
  version: number;
  /** The user opened it. Until then a narrow window shows the list. */
  chosen: boolean;
  onClose: () => void;
  agentFor: (taskId: number) => Agent | undefined;
};

/** One session in full. */
export function SessionDetail({ item, version, chosen, onClose }: DetailProps) {
  const t = useTranslation();
  const work = useSessionWork(item.id, version);
  return (
    <aside className={cx("panel", !chosen && "max-md:hidden")} aria-label={t("Session details")}>
      <header className="panel-head">
        <span className="truncate">{item.project?.name ?? t("No project")}</span>
        <span className="flex-1" />
        <IconButton className="md:hidden" label={t("Back to sessions")} onClick={onClose}>
          <Icon name="x" />
        </IconButton>
      </header>
      <div className="panel-body">
        <h2 className="panel-title">{item.task?.title ?? t("Deleted task")}</h2>
        <p>{work?.reports[0]?.summary}</p>
      </div>
    </aside>
  );
}
