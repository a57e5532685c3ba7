"use client";

import Link from "next/link";
import { type ReactNode, useEffect, useEffectEvent, useState } from "react";
import type { Connection } from "../../server/app/actions/consent.ts";
import { actions } from "../actions.ts";
import { Icon } from "../shell/icons.tsx";
import { useTranslation } from "../shell/language.tsx";
import { Button } from "../shell/ui.tsx";
import { PANEL, PANEL_TITLE } from "./panel.tsx";

/** In milliseconds: how long the page follows an agent, and how often it asks. */
const PATIENCE = 60_000;
const PAUSE = 1_500;

type Props = {
  login: string;
  name: string | null;
  /** The agent has its sign-in, or never will. */
  onSettled: () => void;
};

/** Whether an agent that was let in has taken up its sign-in. */
export function AgentConnection({ login, name, onSettled }: Props) {
  const t = useTranslation();
  const [state, setState] = useState<Connection | "unconfirmed">("waiting");
  const settle = useEffectEvent((now: Connection | "unconfirmed") => {
    if (now !== "unconfirmed") onSettled();
    setState(now);
  });

  useEffect(() => {
    if (state !== "waiting") return;
    let isOver = false;
    let next: ReturnType<typeof setTimeout> | undefined;
    const end = () => {
      isOver = true;
      clearTimeout(next);
      clearTimeout(last);
    };
    const finish = (now: Connection | "unconfirmed") => {
      if (isOver) return;
      end();
      settle(now);
    };
    const ask = () =>
      actions.agentConnectionAction(login).then(
        (now) => {
          if (now !== "waiting") finish(now);
          else if (!isOver) next = setTimeout(ask, PAUSE);
        },
        () => finish("unconfirmed"),
      );
    const last = setTimeout(() => finish("unconfirmed"), PATIENCE);
    ask();
    return end;
  }, [state, login]);

  if (state === "waiting") {
    return (
      <Result
        icon={<span className="size-5 animate-spin rounded-full border-2 border-track border-t-mut" />}
        title={t("Finishing connection…")}
      >
        <p>{t("Your agent is completing its sign-in. Its temporary window will close when it’s ready.")}</p>
      </Result>
    );
  }
  if (state === "connected") {
    return (
      <Result icon={<Icon name="check" size={20} />} title={t("Connected to Tavrenly")}>
        <p>{t("{0} can now use your Tavrenly Cloud planner.", [name ?? t("Your agent")])}</p>
        <p>{t("Return to {0} to continue. You can close this tab.", [name ?? t("your agent")])}</p>
        <div className="grid gap-2">
          <Link className="btn primary h-9" href="/today" prefetch={false}>
            {t("Open Tavrenly")}
          </Link>
          <Link className="btn h-9" href="/settings/mcp" prefetch={false}>
            {t("Manage connected agents")}
          </Link>
        </div>
      </Result>
    );
  }
  return (
    <Result icon={<Icon name="terminal" size={20} />} title={t("Connection not confirmed")}>
      {state === "ended" ? (
        <p>{t("This sign-in has ended. Start connecting the agent again.")}</p>
      ) : (
        <>
          <p>{t("Check your agent’s sign-in window. If it finished, check the connection again.")}</p>
          <Button className="h-9" onClick={() => setState("waiting")}>
            {t("Check connection")}
          </Button>
        </>
      )}
    </Result>
  );
}

function Result({ icon, title, children }: { icon: ReactNode; title: string; children: ReactNode }) {
  return (
    <section role="status" className={`${PANEL} wrap-anywhere text-pretty`}>
      <span className="flex text-mut">{icon}</span>
      <h1 className={PANEL_TITLE}>{title}</h1>
      {children}
    </section>
  );
}
