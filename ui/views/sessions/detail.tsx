import Link from "next/link";
import { type RefObject, useDeferredValue, useLayoutEffect, useRef, useState } from "react";
import type { SessionItem } from "../../../server/app/data/sessions.ts";
import { planOf } from "../../../server/domain/attention.ts";
import { isLiveSession } from "../../../server/domain/sessions.ts";
import type { Agent } from "../../../server/domain/types.ts";
import { wordsTo } from "../../sessions/answer-forms.tsx";
import { AskCard, useIsAsked } from "../../sessions/ask-card.tsx";
import { Gallery } from "../../sessions/gallery.tsx";
import { SessionPlan, SessionReport } from "../../sessions/report.tsx";
import { ReportPager } from "../../sessions/report-pager.tsx";
import { useScrollPlace } from "../../shell/history.ts";
import { Icon } from "../../shell/icons.tsx";
import { useTranslation } from "../../shell/language.tsx";
import { isWriting, leaveField, useEscape } from "../../shell/layers.ts";
import { cx, IconButton } from "../../shell/ui.tsx";
import { DeletedTask, useLeftWords } from "../../tasks/deleted-task.tsx";
import { DetailActions } from "./detail-actions.tsx";
import { EventLog, Facts } from "./detail-facts.tsx";
import { useSessionWork } from "./session-work.ts";
import { StatusDot } from "./status-dot.tsx";
import { statusSentence } from "./words.ts";

type DetailProps = {
  item: SessionItem;
  now: string;
  version: number;
  /** The user opened it. Until then a narrow window shows the list. */
  chosen: boolean;
  /** With its task. */
  isDeleted: boolean;
  onClose: () => void;
  agentFor: (taskId: number) => Agent | undefined;
};

/** One session in full. Its host gives it the session's id as key. */
export function SessionDetail({ item, now, version, chosen, isDeleted, onClose, agentFor }: DetailProps) {
  const t = useTranslation();
  const pane = useRef<HTMLElement>(null);
  const body = useRef<HTMLDivElement>(null);
  const work = useSessionWork(item.id, version);
  const [older, setOlder] = useState(0);
  const { agent, status, task, href, note } = item;
  // Some sessions tell a lot: what stands above the log doesn't wait for it.
  const events = useDeferredValue(work?.events ?? null, null);
  const reports = work?.reports ?? [];
  const index = Math.max(0, Math.min(older, reports.length - 1));
  const report = reports[index];
  const live = isLiveSession(item);
  const plan = live && work && planOf(work.events);
  const left = useLeftWords(pane, isDeleted, [wordsTo(item.id)]);
  const isAsked = useIsAsked(item.id);
  const title = task?.title ?? t("Deleted task");
  // The keyboard scrolls a text by what it can reach in it, or else by the text itself.
  const [hasControls, setHasControls] = useState(true);
  useLayoutEffect(() => setHasControls(body.current?.querySelector("a, button, input, textarea") !== null));
  usePaneFocus(pane, chosen, onClose);
  useScrollPlace(body, item.id, events !== null);

  return (
    <aside
      ref={pane}
      tabIndex={-1}
      className={cx("panel", !chosen && "max-md:hidden")}
      aria-label={t("Session details")}
    >
      <header className="panel-head">
        <span className="truncate">{item.project?.name ?? t("No project")}</span>
        <span className="text-dim">›</span>
        <span className="key">{task?.key ?? "—"}</span>
        <span className="flex-1" />
        {href && !left && (
          <Link href={href} prefetch={false} className="btn ghost">
            {t("Open task")}
          </Link>
        )}
        <IconButton className={cx(!left && "md:hidden")} label={t("Back to sessions")} onClick={onClose}>
          <Icon name="x" />
        </IconButton>
      </header>
      {left ? (
        <DeletedTask title={title} {...left} />
      ) : (
        <>
          <div
            ref={body}
            tabIndex={hasControls ? undefined : 0}
            className="panel-body focus-visible:-outline-offset-2"
          >
            <h2 className="panel-title wrap-break-word">{title}</h2>
            <div className="mt-1.5 flex items-start gap-2 text-control *:first:mt-[7px]">
              <StatusDot status={status} needsUser={item.attention !== null} />
              {/* A hosted server may stand in another time zone than who looks. */}
              <span
                className={cx("min-w-0 flex-1", isAsked ? "truncate" : "wrap-break-word")}
                suppressHydrationWarning
              >
                {statusSentence(item, now, t)}
              </span>
              <ReportPager count={reports.length} index={index} onChange={setOlder} />
            </div>
            {note && status !== "failed" && (
              <p className="mt-3 whitespace-pre-line wrap-break-word">“{note}”</p>
            )}
            <AskCard session={item} attention={item.attention} />
            {work && (
              <>
                {report && (
                  <SessionReport key={report.id} report={report} criteria={report.criteria} working={live} />
                )}
                {plan && <SessionPlan plan={plan} />}
                {work.pending.length > 0 && (
                  <>
                    <h3 className="section-head">{t("Images so far")}</h3>
                    <Gallery images={work.pending} />
                  </>
                )}
                <hr className="rule mt-5" />
                <Facts item={item} work={work} now={now} />
                <hr className="rule" />
                <EventLog events={events} agent={agent} today={now.slice(0, 10)} />
              </>
            )}
          </div>
          <DetailActions item={item} work={work} agentFor={agentFor} />
        </>
      )}
    </aside>
  );
}

/** Whoever opens a session by key goes on in its pane, and Escape leads back to its row. */
function usePaneFocus(pane: RefObject<HTMLElement | null>, chosen: boolean, onClose: () => void) {
  useLayoutEffect(() => {
    if (chosen && document.activeElement?.matches(".session-row:focus-visible")) pane.current!.focus();
  }, [pane, chosen]);
  useEscape(({ target }) => {
    const element = pane.current!;
    // In a narrow window the pane lies over the list.
    const isOver = chosen && getComputedStyle(element).position === "fixed";
    const { activeElement, body } = document;
    // A button that did its work is gone, and the focus with it.
    const isHere = element.contains(activeElement) || (chosen && activeElement === body);
    if (isWriting(target)) return leaveField(pane);
    if (!isOver && !isHere) return;
    document.querySelector<HTMLElement>(".session-row[aria-current]")?.focus();
    if (isOver) onClose();
  });
}
