import { AGENT_LABEL, agentOf, TRUST_FIRST } from "../../server/domain/agents.ts";
import { needOf, planOf } from "../../server/domain/attention.ts";
import { isLiveSession } from "../../server/domain/sessions.ts";
import { sameText } from "../../server/domain/text.ts";
import type { SessionReport as Report, Task } from "../../server/domain/types.ts";
import { AskCard, useIsAsked } from "../sessions/ask-card.tsx";
import { useComputerOff } from "../sessions/execution.tsx";
import { Gallery } from "../sessions/gallery.tsx";
import { SessionPlan, SessionReport } from "../sessions/report.tsx";
import { RequestStatus } from "../sessions/request-chip.tsx";
import { useClock } from "../shell/clock.tsx";
import { Icon } from "../shell/icons.tsx";
import { useTranslation } from "../shell/language.tsx";
import { cx, Dot } from "../shell/ui.tsx";
import type { PartProps } from "./part-props.ts";
import { SessionActions } from "./session-actions.tsx";
import { type Known, statusLine, type Tone } from "./session-words.ts";

/** How the task's latest session stands, what it handed back, and all that can be done with it. */
export function SessionCard(parts: PartProps) {
  const t = useTranslation();
  const { task, ctx, work, report, pager } = parts;
  const { session, events, pending, elsewhere, asksTrust } = work;
  const computer = work.computer ?? t("its computer");
  if (!session) return null;
  const live = isLiveSession(session);
  const project = ctx.projects.find(({ id }) => id === task.projectId);
  const agent = agentOf(task, project?.agent);
  const name = AGENT_LABEL[session.agent];
  const place = [session.folder, session.branch].filter(Boolean).join(" · ");
  const shown = report?.sessionId === session.id ? report : undefined;
  const plan = live && planOf(events);
  return (
    <section className="card" aria-label={t("Session")}>
      <div className="card-head">
        <StatusLine {...work} session={session} task={task} />
        {shown && pager}
      </div>
      <AskCard key={session.id} session={session} attention={needOf(session, events)} />
      {shown ? (
        <SessionReport key={shown.id} report={shown} criteria={otherCriteria(shown, task)} working={live} />
      ) : (
        session.note &&
        session.status !== "failed" && <p className="mt-2 wrap-break-word">“{session.note}”</p>
      )}
      {plan && <SessionPlan plan={plan} />}
      {pending.length > 0 && (
        <>
          <h3 className="section-head">{t("Images so far")}</h3>
          <Gallery images={pending} />
        </>
      )}
      {place && (
        <p className="place-line" title={place}>
          {place}
        </p>
      )}
      <SessionActions {...parts} {...{ project, session, agent, computer }} />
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

/** The report on an earlier session of the task. */
export function ReportCard({ task, work, report, pager }: PartProps) {
  const t = useTranslation();
  if (!report || report.sessionId === work.session?.id) return null;
  const when = t.date(report.createdAt, "d MMM HH:mm");
  return (
    <section className="card" aria-label={t("Report")}>
      <div className="card-head">
        <Icon name="terminal" size={14} className="text-mut" />
        <span className="min-w-0 flex-1 truncate">
          {t("{0}'s report, {1}", [AGENT_LABEL[report.agent], when])}
        </span>
        {pager}
      </div>
      <SessionReport key={report.id} report={report} criteria={otherCriteria(report, task)} working={false} />
    </section>
  );
}

/** The task's own Done when items show what the report says about them. */
const otherCriteria = ({ criteria }: Report, { doneWhen }: Task) =>
  criteria.filter(({ text }) => !doneWhen.some((item) => sameText(item, text)));

const TONES: Record<Tone, string> = {
  accent: "var(--accent)",
  neutral: "var(--mut)",
  faint: "var(--faint)",
  dim: "var(--dim)",
  danger: "var(--danger)",
};

/** It changes with the time too: an agent that doesn't check in probably waits in its terminal. */
function StatusLine(known: Omit<Known, "off">) {
  const t = useTranslation();
  const off = useComputerOff(known.session);
  const { tone, text } = statusLine({ ...known, off }, new Date(useClock()), t);
  const isAsked = useIsAsked(known.session.id);
  return (
    <span className="flex min-w-0 flex-1 gap-2">
      <span className="flex h-lh items-center">
        <Dot color={TONES[tone]} size={7} />
      </span>
      <span className={cx("min-w-0 flex-1", isAsked ? "truncate" : "wrap-break-word")}>{text}</span>
    </span>
  );
}
