import { Fragment } from "react";
import { deviceOnline, platformName } from "../../server/domain/computers.ts";
import { missingOn, toolsOn } from "../../server/domain/needs.ts";
import { listOf } from "../../server/domain/translate.ts";
import type { Agent, Device } from "../../server/domain/types.ts";
import { AgentIcon } from "../shell/icons.tsx";
import { useTranslation } from "../shell/language.tsx";
import { cx } from "../shell/ui.tsx";
import { ComputerTag, PresenceDot } from "./computer-facts.tsx";
import { REMOTE_START_LABEL } from "./remote-start.ts";
import { lastSeenText, toolFacts } from "./run-words.ts";

type ComputerProps = { computer: Device; agent: Agent | null; needs: readonly string[]; now: number };

/** What speaks for and against a computer. */
export function ComputerFacts({ computer, agent, needs, now }: ComputerProps) {
  const t = useTranslation();
  const { name, platform, isDefault, remoteStart, remoteCode, lastSeenAt } = computer;
  const isOnline = deviceOnline(computer, now);
  return (
    <div className="grid grid-cols-1 gap-0.5 text-caption text-mut">
      <p className="flex items-center gap-1.5">
        <span className="min-w-0 truncate text-body text-fg">{name}</span>
        {isDefault && <ComputerTag>{t("Default")}</ComputerTag>}
        <span className="flex-1" />
        {!remoteCode && remoteStart !== "off" && (
          <ComputerTag title={t("Asking it for a session needs no two-factor code")}>
            {t("No code")}
          </ComputerTag>
        )}
        <ComputerTag title={t(WHAT_IT_DOES[remoteStart])}>{t(REMOTE_START_LABEL[remoteStart])}</ComputerTag>
      </p>
      <p>
        <PresenceDot isOnline={isOnline} />
        {isOnline ? t("Online") : lastSeenText(lastSeenAt, now, t)} · {platformName(platform)}
      </p>
      {agent && <ToolsLine computer={computer} agent={agent} />}
      {agent && needs.length > 0 && <NeedsLine {...{ computer, agent, needs }} />}
    </div>
  );
}

const WHAT_IT_DOES: Record<Device["remoteStart"], string> = /* translated */ {
  off: "Refuses sessions asked for from elsewhere",
  ask: "Asks you at that computer first",
  auto: "Acts right away; anything in the agent's cloud still asks",
};

function ToolsLine({ computer, agent }: { computer: Device; agent: Agent }) {
  const t = useTranslation();
  if (!computer.checkedAt) return <p>{t("Hasn't said what it has installed yet")}</p>;
  return (
    <p>
      <AgentIcon agent={agent} size={12} className="mr-1.5 inline align-[-1.5px]" />
      {toolFacts(agent, computer.agents[agent], t).map(({ text, isThere }, index) => (
        <Fragment key={text}>
          {index > 0 && " · "}
          <span className={cx(!isThere && "text-dim")}>{text}</span>
        </Fragment>
      ))}
    </p>
  );
}

function NeedsLine({ computer, agent, needs }: Omit<ComputerProps, "now"> & { agent: Agent }) {
  const t = useTranslation();
  if (!toolsOn(computer, agent))
    return <p className="text-dim">{t("Hasn't said which MCP servers it has")}</p>;
  const missing = missingOn(needs, computer, agent);
  if (missing.length === 0) return <p>{t("Has {0}", [listOf(needs, t)])}</p>;
  return <p className="text-dim">{t("Doesn't have {0}", [listOf(missing, t)])}</p>;
}
