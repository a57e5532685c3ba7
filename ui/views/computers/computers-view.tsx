"use client";

import Link from "next/link";
import { type ReactNode, useState } from "react";
import type { Computer, ComputersPage, SessionBrief } from "../../../server/app/data/computers-page.ts";
import { AGENT_LABEL } from "../../../server/domain/agents.ts";
import { platformName } from "../../../server/domain/computers.ts";
import { actions } from "../../actions.ts";
import { useAction, useOptimisticList } from "../../shell/action.ts";
import { AgentIcon, Icon, SurfaceIcon } from "../../shell/icons.tsx";
import { useTranslation } from "../../shell/language.tsx";
import { useClock } from "../../shell/live-state.ts";
import { InlineName } from "../../shell/row-controls.tsx";
import { Button, IconButton } from "../../shell/ui.tsx";
import { surfacePhrase } from "../../tasks/session-words.ts";
import { StatusDot } from "../sessions/status-dot.tsx";
import { AgentPanel } from "./agent-panel.tsx";
import { askToConnect } from "./connect.ts";
import { sessionState, timeAgo } from "./words.ts";

const renamed = (_: string[], name: string) => [name];

/** The user's computers: their agents, and those agents' sessions that run or wait. */
export function ComputersView({ page }: { page: ComputersPage }) {
  const t = useTranslation();
  const now = useClock(30_000, page.now);
  return (
    <section aria-label={t("Computers")} className="@container/computers grid gap-4">
      {page.computers.map((computer) => (
        <ComputerCard
          key={computer.id}
          computer={computer}
          isHere={computer.id === page.hereId}
          now={now}
          mcpUrl={page.mcpUrl}
        />
      ))}
    </section>
  );
}

type CardProps = { computer: Computer; isHere: boolean; now: number; mcpUrl: string | null };

function ComputerCard({ computer, isHere, now, mcpUrl }: CardProps) {
  const t = useTranslation();
  const { pending, run } = useAction();
  const [[name = ""], showName] = useOptimisticList([computer.name], renamed);
  const { id, platform, appVersion, checkedAt, sessions, more } = computer;
  const [renaming, setRenaming] = useState(false);
  const version = appVersion ? /* not translated */ `Tavrenly ${appVersion}` : t("Tavrenly version unknown");

  return (
    <article className="divide-y divide-line rounded-card border border-line2">
      <header className="flex @max-xl/computers:flex-col items-start gap-3 px-4 py-3.5">
        <div className="flex w-full min-w-0 flex-1 gap-3">
          <Icon name="laptop" size={18} className="mt-0.5 flex-none text-mut" />
          <div className="min-w-0 flex-1">
            <div className="flex min-h-6 flex-wrap items-center gap-x-2">
              {renaming ? (
                <InlineName
                  initial={name}
                  placeholder={t("Computer name")}
                  className="max-w-70"
                  onCancel={() => setRenaming(false)}
                  onSave={(typed) => {
                    setRenaming(false);
                    run(() => {
                      showName(typed);
                      return actions.renameDeviceAction(id, typed);
                    });
                  }}
                />
              ) : (
                <div className="flex min-w-0 items-center gap-2">
                  <h3 className="truncate font-medium text-fg text-view" title={name}>
                    {name}
                  </h3>
                  <IconButton
                    label={t("Rename {0}", [name])}
                    title={t("Rename")}
                    className="size-small"
                    onClick={() => setRenaming(true)}
                  >
                    <Icon name="pen" size={13} />
                  </IconButton>
                </div>
              )}
              {isHere && (
                <span className="rounded-mark border border-line2 px-1.5 text-caption text-mut">
                  {t("This computer")}
                </span>
              )}
            </div>
            <p className="text-control text-mut">
              {platformName(platform)} · {version}
              {checkedAt && (
                <span
                  title={t(
                    "When it last looked for Claude Code and Codex: when it starts and every half hour",
                  )}
                >
                  {" · "}
                  {t("checked")} {timeAgo(checkedAt, now, t)}
                </span>
              )}
            </p>
          </div>
        </div>
        {isHere && (
          <Button
            size="sm"
            disabled={pending}
            title={t("Looks for Claude Code and Codex on this computer again")}
            onClick={() => run(() => actions.checkDeviceAction())}
          >
            <Icon name="refresh" size={13} />
            {t("Check again")}
          </Button>
        )}
      </header>
      <AgentPanel
        computer={computer}
        pending={pending}
        connect={isHere && mcpUrl ? (agent) => askToConnect(agent, mcpUrl, run, t) : undefined}
      />
      <Row label={t("Sessions")}>
        {sessions.length === 0 && (
          <p className="flex h-item items-center text-mut">{t("Nothing running or waiting")}</p>
        )}
        {sessions.map((session) => (
          <SessionLine key={session.id} session={session} now={now} />
        ))}
        {more > 0 && (
          <Link
            href="/sessions"
            prefetch={false}
            className="link my-1.5 justify-self-start text-control text-mut"
          >
            {more} {t("more in Sessions")}
          </Link>
        )}
      </Row>
    </article>
  );
}

function Row({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div className="flex @max-xl/computers:flex-col gap-x-4 px-4 py-2">
      <h4 className="flex h-item w-33 flex-none items-center text-control text-mut">{label}</h4>
      <div className="grid w-full min-w-0 flex-1">{children}</div>
    </div>
  );
}

function SessionLine({ session, now }: { session: SessionBrief; now: number }) {
  const t = useTranslation();
  const { id, status, agent, surface, key, title } = session;
  return (
    <Link
      href={`/sessions?s=${id}`}
      prefetch={false}
      title={`${AGENT_LABEL[agent]} ${surfacePhrase(agent, surface, t)}`}
      className="-mx-2 flex h-item min-w-0 items-center gap-2 rounded-control px-2 hover:bg-hover"
    >
      {/* A ring until the agent is at work. */}
      <StatusDot status={status === "starting" ? "closed" : status} />
      {key && <span className="key">{key}</span>}
      <span className="min-w-0 flex-1 truncate text-fg2">{title ?? t("Deleted task")}</span>
      <AgentIcon agent={agent} className={agent === "claude" ? "text-claude" : "text-codex"} />
      <SurfaceIcon surface={surface} className="text-mut" />
      <span className="flex-none text-control text-mut">{sessionState(session, now, t)}</span>
    </Link>
  );
}
