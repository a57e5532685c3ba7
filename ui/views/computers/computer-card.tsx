import Link from "next/link";
import { type ReactNode, useState } from "react";
import type { Computer, Endpoint, SessionBrief } from "../../../server/app/data/computers-page.ts";
import { AGENT_LABEL } from "../../../server/domain/agents.ts";
import { platformName } from "../../../server/domain/computers.ts";
import { actions } from "../../actions.ts";
import { ComputerTag, PresenceDot } from "../../sessions/computer-facts.tsx";
import { useDeviceSetting } from "../../sessions/device-setting.ts";
import {
  fromElsewhereText,
  REMOTE_START_LABEL,
  remoteCodeLabel,
  remoteStartOptions,
} from "../../sessions/remote-start.ts";
import { type useAction, useOptimisticList } from "../../shell/action.ts";
import { AgentIcon, Icon, SurfaceIcon } from "../../shell/icons.tsx";
import { useTranslation } from "../../shell/language.tsx";
import { InlineName } from "../../shell/row-controls.tsx";
import { Button, cx, IconButton, Segmented, Switch } from "../../shell/ui.tsx";
import { surfacePhrase } from "../../tasks/session-words.ts";
import { StatusDot } from "../sessions/status-dot.tsx";
import { AgentPanel } from "./agent-panel.tsx";
import { askToConnect } from "./connect.ts";
import { sessionState, timeAgo } from "./words.ts";

const renamed = (_: string[], name: string) => [name];

type CardProps = {
  computer: Computer;
  isHere: boolean;
  isOnline: boolean;
  /** The computer belongs to one, with others or without. */
  account: boolean;
  now: number;
  /** Of this computer. */
  endpoint: Endpoint | null;
  /** One runner for all cards. */
  action: ReturnType<typeof useAction>;
  onSignOut: () => void;
};

/** One computer: what there is to know of it, its agents and what they do. */
export function ComputerCard(props: CardProps) {
  const { computer, isHere, isOnline, account, now, endpoint, action, onSignOut } = props;
  const t = useTranslation();
  const { pending, run } = action;
  const [[name = ""], showName] = useOptimisticList([computer.name], renamed);
  const { id, platform, appVersion, checkedAt, lastSeenAt, isDefault, sessions, more } = computer;
  const [renaming, setRenaming] = useState(false);
  const lastSeen = lastSeenAt ? t("Last seen {0}", [timeAgo(lastSeenAt, now, t)]) : t("Not seen yet");
  const whyDefault = t(
    "Sessions go to the default computer when neither the task nor its project names one.",
  );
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
              {isHere && <ComputerTag>{t("This computer")}</ComputerTag>}
              {account && isDefault && (
                <ComputerTag title={whyDefault}>
                  <Icon name="check" size={11} />
                  {t("Default")}
                </ComputerTag>
              )}
            </div>
            <p className="text-control text-mut">
              {account && (
                <>
                  <PresenceDot isOnline={isOnline} />
                  <span className={cx(isOnline && "text-fg2")}>{isOnline ? t("Online") : lastSeen}</span>
                  {" · "}
                </>
              )}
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
        <div className="flex flex-none flex-wrap gap-2 @max-xl/computers:pl-7.5 empty:hidden">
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
          {account && !isDefault && (
            <Button
              size="sm"
              disabled={pending}
              title={whyDefault}
              onClick={() => run(() => actions.setDefaultDeviceAction(id))}
            >
              {t("Make default")}
            </Button>
          )}
          {account && (
            <Button size="sm" disabled={pending} onClick={onSignOut}>
              {t("Sign out")}
            </Button>
          )}
        </div>
      </header>
      <AgentPanel
        cloud={endpoint?.cloud ?? false}
        computer={computer}
        pending={pending}
        connect={isHere && endpoint ? (agent) => askToConnect(agent, endpoint, run, t) : undefined}
      />
      {account && (isHere ? <AskedHere computer={computer} /> : <AskedThere computer={computer} />)}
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

/** What this computer does with sessions that are asked for from elsewhere. */
function AskedHere({ computer }: { computer: Computer }) {
  const t = useTranslation();
  const [mode, setMode] = useDeviceSetting("remoteStart", computer.remoteStart);
  const [needsCode, setNeedsCode] = useDeviceSetting("remoteCode", computer.remoteCode);
  return (
    <ElsewhereRow title={fromElsewhereText(mode, needsCode, "here", t)}>
      <Segmented value={mode} options={remoteStartOptions(t)} onChange={setMode} />
      <span className="flex items-center gap-2">
        <Switch on={needsCode} onChange={setNeedsCode} label={t("Ask for a two-factor code")} />
        {t("Two-factor code")}
      </span>
    </ElsewhereRow>
  );
}

function AskedThere({ computer: { remoteStart, remoteCode } }: { computer: Computer }) {
  const t = useTranslation();
  const meaning = fromElsewhereText(remoteStart, remoteCode, "there", t);
  return (
    <ElsewhereRow title={t("{0} It's set in Tavrenly on that computer.", [meaning])}>
      <span>
        {t(REMOTE_START_LABEL[remoteStart])}
        {remoteStart !== "off" && ` · ${remoteCodeLabel(remoteCode, t)}`}
      </span>
    </ElsewhereRow>
  );
}

function ElsewhereRow({ title, children }: { title: string; children: ReactNode }) {
  const t = useTranslation();
  const about = t(
    "Sessions asked for from the web app or another computer. Each computer sets this itself, in its desktop app.",
  );
  return (
    <Row label={t("From elsewhere")} title={about}>
      <div className="flex min-h-item flex-wrap items-center gap-x-3 gap-y-1.5 text-control" title={title}>
        {children}
      </div>
    </Row>
  );
}

function Row({ label, title, children }: { label: string; title?: string; children: ReactNode }) {
  return (
    <div className="flex @max-xl/computers:flex-col gap-x-4 px-4 py-2">
      <h4 className="flex h-item w-33 flex-none items-center text-control text-mut" title={title}>
        {label}
      </h4>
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
      <AgentIcon agent={agent} />
      <SurfaceIcon surface={surface} className="text-mut" />
      <span className="flex-none text-control text-mut">{sessionState(session, now, t)}</span>
    </Link>
  );
}
