import { AGENT_LABEL, agentOf, TRUST_FIRST } from "../../server/domain/agents.ts";
import { isLiveSession } from "../../server/domain/sessions.ts";
import { RequestStatus } from "../sessions/request-chip.tsx";
import { useTranslation } from "../shell/language.tsx";
import { useClock, useComputer } from "../shell/launch-state.ts";
import { Dot } from "../shell/ui.tsx";
import type { PartProps } from "./part-props.ts";
import { SessionButtons } from "./session-buttons.tsx";
import { type Known, statusLine, type Tone } from "./session-words.ts";

/** How the task's latest session stands, what it handed back, and all that can be done with it. */
export function SessionCard(parts: PartProps) {
  const t = useTranslation();
  const { task, ctx, work, report, pager } = parts;
  const { session, elsewhere, asksTrust } = work;
  const computer = useComputer(session?.deviceId)?.name ?? t("its computer");
  if (!session) return null;
  const live = isLiveSession(session);
  const agent = agentOf(task, ctx.projects.find(({ id }) => id === task.projectId)?.agent);
  const name = AGENT_LABEL[session.agent];
  const place = [session.folder, session.branch].filter(Boolean).join(" · ");
  const isReportShown = report?.sessionId === session.id;
  return (
    <section className="card" aria-label={t("Session")}>
      <div className="card-head">
        <StatusLine {...work} session={session} />
        {isReportShown && pager}
      </div>
      {session.note && session.status !== "failed" && (
        <p className="mt-2 wrap-break-word">“{session.note}”</p>
      )}
      {place && (
        <p className="place-line" title={place}>
          {place}
        </p>
      )}
      <SessionButtons {...parts} {...{ session, agent, computer }} />
      {agent && agent !== session.agent && task.status !== "done" && (
        <p className="remark">
          {t("Done by is {0} for the next session.", [AGENT_LABEL[agent]])}{" "}
          {live
            ? t("Close the {0} session before starting a new one.", [name])
            : t(
                "Start a new session to switch agents. The previous {0} session keeps its conversation and history.",
                [name],
              )}
        </p>
      )}
      {elsewhere && <p className="remark">{t("This {0} session belongs to {1}.", [name, computer])}</p>}
      {asksTrust && !live && <p className="remark">{t(TRUST_FIRST)}</p>}
      <RequestStatus match={({ taskId }) => taskId === task.id} className="mt-2" />
    </section>
  );
}

const TONES: Record<Tone, string> = {
  accent: "var(--accent)",
  neutral: "var(--mut)",
  faint: "var(--faint)",
  dim: "var(--dim)",
  danger: "var(--danger)",
};

/** It changes with the time too: an agent that doesn't check in probably waits in its terminal. */
function StatusLine(known: Known) {
  const t = useTranslation();
  const { tone, text } = statusLine(known, new Date(useClock()), t);
  return (
    <>
      <Dot color={TONES[tone]} size={7} />
      <span className="min-w-0 flex-1 wrap-break-word">{text}</span>
    </>
  );
}
