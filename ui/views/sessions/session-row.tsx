import { memo } from "react";
import type { SessionItem } from "../../../server/app/data/sessions.ts";
import { AGENT_LABEL } from "../../../server/domain/agents.ts";
import { isLiveSession } from "../../../server/domain/sessions.ts";
import { AgentIcon, Icon, SurfaceIcon } from "../../shell/icons.tsx";
import { useTranslation } from "../../shell/language.tsx";
import { cx } from "../../shell/ui.tsx";
import { lookUpSessionWork } from "./session-work.ts";
import { StatusDot } from "./status-dot.tsx";
import { placePhrase, rowStatus } from "./words.ts";

type RowProps = {
  item: SessionItem;
  now: string;
  version: number;
  selected: boolean;
  onSelect: (id: string) => void;
};

export const SessionRow = memo(function SessionRow({ item, now, version, selected, onSelect }: RowProps) {
  const t = useTranslation();
  const { id, status, agent, surface, task, project, attention, images } = item;
  const agentName = t(AGENT_LABEL[agent]);
  const needsUser = status === "finished" || attention !== null;
  const isOver = status !== "finished" && !isLiveSession(item);
  const stands = rowStatus(item, now, t);
  const lookUp = () => lookUpSessionWork(id, version);
  return (
    <button
      type="button"
      className={cx("session-row", needsUser && "needs", isOver && "ended")}
      aria-current={selected || undefined}
      onPointerDown={lookUp}
      onFocus={lookUp}
      onClick={() => onSelect(id)}
    >
      <StatusDot status={status} needsUser={attention !== null} />
      <span className="key">{task?.key ?? "—"}</span>
      <span className="title truncate">{task?.title ?? t("Deleted task")}</span>
      <span className="project truncate">{project?.name ?? t("No project")}</span>
      <span className="fact who" title={`${agentName}${t(" in {0}", [placePhrase(item, t)])}`}>
        <AgentIcon agent={agent} />
        {agentName}
        <SurfaceIcon surface={surface} size={13} strokeWidth={2} />
      </span>
      {images > 0 && (
        <span className="fact" title={t("{0} image{1}", [images, images === 1 ? "" : "s"])}>
          <Icon name="image" size={13} strokeWidth={2} />
          {images}
        </span>
      )}
      <span className="state" title={stands}>
        {stands}
      </span>
    </button>
  );
});
