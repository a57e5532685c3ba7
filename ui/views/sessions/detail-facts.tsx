import { memo, type ReactNode } from "react";
import type { SessionItem, SessionWork } from "../../../server/app/data/sessions.ts";
import { AGENT_LABEL, APP_LABEL, CLOUD_LABEL, SHORT_AGENT } from "../../../server/domain/agents.ts";
import { endedByYou, environmentText, eventLine, mcpProblemsOf } from "../../../server/domain/attention.ts";
import { dateOnly, fmtSpan } from "../../../server/domain/dates.ts";
import type { Translator } from "../../../server/domain/translate.ts";
import type { Agent, SessionEvent } from "../../../server/domain/types.ts";
import { sessionTokens, tokensLine, tokenTotal } from "../../../server/domain/usage.ts";
import { longWhen } from "../../sessions/sentences.ts";
import { AgentIcon, SurfaceIcon } from "../../shell/icons.tsx";
import { useTranslation } from "../../shell/language.tsx";
import { cx } from "../../shell/ui.tsx";
import { durationText } from "./words.ts";

const CONVERSATION: Record<Agent, string> = { claude: "Claude session", codex: "Codex session" };

type FactsProps = { item: SessionItem; work: SessionWork; now: string };

/** What is known of a session, each fact a line. */
export function Facts({ item, work: { usage, events, isOutside }, now }: FactsProps) {
  const t = useTranslation();
  const { id, agent, surface, folder, branch, startedAt, cliSessionId } = item;
  const tokens = sessionTokens(usage);
  const environment = textOf(events, "environment")?.replace(/^.*? says it /s, "");
  const origin = isOutside ? t("outside Tavrenly") : t("from Tavrenly");
  return (
    <dl className="fields grid-cols-[96px_minmax(0,1fr)]">
      <Fact label={t("Agent")} icon={<AgentIcon agent={agent} />} value={AGENT_LABEL[agent]} />
      <Fact label={t("Runs in")} icon={<SurfaceIcon surface={surface} />} value={placeOf(item, t)} />
      <Fact label={t("Folder")} value={folder ?? "—"} mono />
      <Fact label={t("Branch")} value={branch ?? "—"} mono />
      <Fact label={t("Started")} value={`${longWhen(startedAt, now, t)} ${origin}`} />
      <Fact label={t("Duration")} value={durationText(item, now, t)} />
      <Fact label={t("Working")} value={usage?.activeSeconds ? fmtSpan(usage.activeSeconds * 1000) : null} />
      <Fact label={t("Tokens")} value={tokenTotal(tokens) > 0 ? tokensLine(tokens, t.language) : null} />
      <Fact label={t("Model")} value={usage?.models.join(", ")} mono />
      <Fact label={t("Client")} value={textOf(events, "connected")?.replace(/^Connected from /, "")} />
      <Fact label={t("Agent says")} value={environment && environmentText(environment, t)} />
      <Fact label={t("Not available")} value={mcpProblemsOf(events)} />
      <Fact label={t("Session")} value={id} mono />
      <Fact label={t(CONVERSATION[agent])} value={cliSessionId} mono />
    </dl>
  );
}

const textOf = (events: readonly SessionEvent[], kind: string) =>
  events.findLast((event) => event.kind === kind)?.text;

function placeOf({ agent, surface, device }: SessionItem, t: Translator): string {
  if (surface === "cloud") return t(CLOUD_LABEL[agent]);
  const place = surface === "desktop" ? t(APP_LABEL[agent]) : t("Terminal");
  return device ? `${place}${t(" on {0}", [device])}` : place;
}

type FactProps = { label: string; icon?: ReactNode; value: string | null | undefined; mono?: boolean };

/** Nothing where there is no value. */
function Fact({ label, icon, value, mono }: FactProps) {
  if (!value) return null;
  return (
    <>
      <dt>{label}</dt>
      <dd className="value select-text">
        {icon && <span className="icon">{icon}</span>}
        <span className={mono ? "truncate font-mono text-code" : "truncate"} title={value}>
          {value}
        </span>
      </dd>
    </>
  );
}

type LogProps = {
  /** Null until they are known. */
  events: readonly SessionEvent[] | null;
  agent: Agent;
  today: string;
};

/** All that was heard from a session. */
export const EventLog = memo(function EventLog({ events, agent, today }: LogProps) {
  const t = useTranslation();
  const isToday = events?.every(({ at }) => dateOnly(at) === today);
  return (
    <>
      <h3 className="section-head">{t("What Tavrenly heard")}</h3>
      {events?.length === 0 && <p className="text-caption text-mut">{t("Nothing yet.")}</p>}
      <ul className="log grid-cols-1">
        {events?.map((event) => (
          // There may be thousands: the browser lays out those in sight. They can't share columns then.
          <li
            key={event.id}
            className="flex gap-2.5 [contain-intrinsic-height:auto_18px] [content-visibility:auto]"
          >
            <time className={cx("time", !isToday && "w-20")} dateTime={event.at}>
              {t.date(event.at, isToday ? "HH:mm" : "d MMM HH:mm")}
            </time>
            <span className="min-w-0 flex-1 wrap-break-word">{lineOf(event, agent, t)}</span>
          </li>
        ))}
      </ul>
    </>
  );
});

const lineOf = (event: SessionEvent, agent: Agent, t: Translator) =>
  event.kind === "finished" && !endedByYou(event)
    ? t("{0} marked it finished", [SHORT_AGENT[agent]])
    : eventLine(event, t.language);
