"use client";

import { useSearchParams } from "next/navigation";
import { startTransition, useCallback, useEffect, useOptimistic, useRef, useState } from "react";
import type { SessionItem, SessionsData, StartableTask } from "../../../server/app/data/sessions.ts";
import { SHORT_AGENT } from "../../../server/domain/agents.ts";
import { wordsTo } from "../../sessions/answer-forms.tsx";
import { startSessionOrAsk } from "../../sessions/start.ts";
import { useAction } from "../../shell/action.ts";
import { useNowStamp } from "../../shell/clock.tsx";
import { GroupHead, ViewHeader } from "../../shell/heads.tsx";
import { useScrollPlace } from "../../shell/history.ts";
import { Icon } from "../../shell/icons.tsx";
import { hasTexts } from "../../shell/kept-text.ts";
import { useTranslation } from "../../shell/language.tsx";
import type { Packed } from "../../shell/packed.ts";
import { showAddress, useQuietRefresh } from "../../shell/refresh.ts";
import { Button, Menu } from "../../shell/ui.tsx";
import { usePacked } from "../../shell/use-packed.ts";
import { SessionDetail } from "./detail.tsx";
import { OutsideSessionRow, outsideTitle } from "./outside.tsx";
import { SentRequests } from "./sent-requests.tsx";
import { SessionRow } from "./session-row.tsx";

/** The user's agents at work: which wait for them, which go on and which have ended. */
export function SessionsView({ data }: { data: Packed<SessionsData> }) {
  const t = useTranslation();
  const list = useRef<HTMLDivElement>(null);
  useScrollPlace(list);
  const { groups, others, isLooking, initialId, startable, attachable, version } = usePacked(data);
  const now = useNowStamp();
  const [named, name] = useNamedSession();
  const items = groups.flatMap((group) => group.items);
  const isListed = (id: string | null) => items.some((item) => item.id === id);
  // Another session that finishes meanwhile mustn't take the place of the one that the user is reading.
  const [first, setFirst] = useState(initialId);
  if (first !== initialId && !isListed(first)) setFirst(initialId);
  const selected = items.find(({ id }) => id === (isListed(named) ? named : first));
  const [last, setLast] = useState(selected);
  // The one that the user is writing to may be deleted with its task: its pane keeps the words.
  const [deleted, setDeleted] = useState<SessionItem | null>(null);
  if (last !== selected) {
    setLast(selected);
    if (last && !isListed(last.id) && hasTexts(wordsTo(last.id))) setDeleted(last);
  }
  const shown = deleted ?? selected;
  const select = useCallback(
    (id: string | null) => {
      setDeleted(null);
      name(id);
    },
    [name],
  );
  const [folded, setFolded] = useState(() => {
    const earlier = groups.find(({ id }) => id === "earlier");
    return earlier?.items.some(({ id }) => id === initialId) ? [] : ["earlier"];
  });
  useRegularRefresh(isLooking ? 2_000 : others.length > 0 ? 30_000 : null);
  const fold = (id: string) =>
    setFolded(folded.includes(id) ? folded.filter((other) => other !== id) : [...folded, id]);

  return (
    <>
      <section className="view" aria-label={t("Sessions")}>
        <ViewHeader
          icon="terminal"
          title={t("Sessions")}
          subtitle={
            others.length > 0
              ? t("Claude Code and Codex sessions on your computers")
              : t("Claude Code and Codex sessions started from Tavrenly")
          }
        >
          <span className="flex-1" />
          {startable.length > 0 && <StartMenu tasks={startable} />}
        </ViewHeader>
        <div ref={list} className="scroll rows">
          <SentRequests />
          {groups.map((group) => (
            <section key={group.id} aria-label={t(group.name)}>
              <GroupHead
                title={t(group.name)}
                count={group.items.length}
                folded={folded.includes(group.id)}
                onFold={() => fold(group.id)}
              />
              {!folded.includes(group.id) &&
                group.items.map((item) => (
                  <SessionRow
                    key={item.id}
                    item={item}
                    now={now}
                    version={version}
                    selected={item === shown}
                    onSelect={select}
                  />
                ))}
            </section>
          ))}
          {others.map((group) => {
            const id = `other:${group.id}`;
            const title = outsideTitle(group, t);
            return (
              <section key={id} aria-label={title}>
                <GroupHead
                  title={title}
                  count={group.sessions.length}
                  folded={folded.includes(id)}
                  onFold={() => fold(id)}
                />
                {!folded.includes(id) &&
                  group.sessions.map((session) => (
                    <OutsideSessionRow
                      key={`${session.harness} ${session.ref}`}
                      computer={group.id}
                      {...{ session, attachable, now }}
                    />
                  ))}
              </section>
            );
          })}
          {groups.length + others.length === 0 && !isLooking && (
            <div className="empty-list">
              <p>{t("No sessions yet")}</p>
              <p className="max-w-120 text-mut2">
                {t(
                  "Sessions appear here when you start one from a task. Open a task and choose Start with Claude Code or Codex, or ask an agent in a chat to start one.",
                )}
              </p>
            </div>
          )}
        </div>
      </section>
      {shown && (
        <SessionDetail
          key={shown.id}
          item={shown}
          now={now}
          version={version}
          chosen={shown.id === named}
          isDeleted={shown === deleted}
          onClose={() => select(null)}
          agentFor={(taskId) => startable.find(({ id }) => id === taskId)?.agent}
        />
      )}
    </>
  );
}

/** No change of the plan tells of what happens outside it. The page rests while nobody sees it. */
function useRegularRefresh(every: number | null) {
  const refresh = useQuietRefresh();
  useEffect(() => {
    if (every === null) return;
    const refreshSeen = () => {
      if (document.visibilityState === "visible") refresh();
    };
    const timer = setInterval(refreshSeen, every);
    document.addEventListener("visibilitychange", refreshSeen);
    return () => {
      clearInterval(timer);
      document.removeEventListener("visibilitychange", refreshSeen);
    };
  }, [every, refresh]);
}

/** The session that the address names. Another one shows at once, and the server isn't asked. */
function useNamedSession() {
  const [named, show] = useOptimistic(useSearchParams().get("s"));
  const select = useCallback(
    (id: string | null) =>
      startTransition(() => {
        show(id);
        showAddress(id ? `?s=${id}` : location.pathname);
      }),
    [show],
  );
  return [named, select] as const;
}

/** Starts an agent on one of the tasks that are ready for it. */
function StartMenu({ tasks }: { tasks: readonly StartableTask[] }) {
  const t = useTranslation();
  const { run, pending } = useAction();
  return (
    <Menu
      align="right"
      width={340}
      trigger={
        <Button disabled={pending} aria-label={t("Start session")}>
          <Icon name="plus" size={14} />
          <span className="wide">{t("Start session")}</span>
        </Button>
      }
      items={tasks.map(({ id, key, title, agent }) => ({
        value: String(id),
        label: (
          <>
            <span className="key mr-2">{key}</span>
            {title}
          </>
        ),
        hint: SHORT_AGENT[agent],
      }))}
      onSelect={(chosen) => {
        const task = tasks.find(({ id }) => String(id) === chosen);
        if (task) run(() => startSessionOrAsk(task.id, task.agent));
      }}
    />
  );
}
