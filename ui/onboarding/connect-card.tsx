"use client";

import Link from "next/link";
import { usePathname } from "next/navigation";
import { useId, useState } from "react";
import { actions } from "../actions.ts";
import { CopyButton } from "../shell/copy-button.tsx";
import { useTranslation } from "../shell/language.tsx";
import { Button, cx } from "../shell/ui.tsx";
import { clientsFor } from "./agent-clients.ts";
import { OfferCard } from "./offer-card.tsx";

/** Tells how each common agent is connected, until one is; `url` is the account's MCP endpoint. */
export function AgentConnectCard({ url }: { url: string }) {
  const t = useTranslation();
  const panel = useId();
  const [isOpen, setOpen] = useState(true);
  const clients = clientsFor(url);
  const [chosen, setChosen] = useState(0);
  // The settings say the same there.
  if (usePathname().startsWith("/settings/mcp") || !isOpen) return null;

  const { name, instruction, commands, open, install, closing } = clients[chosen]!;
  const copied = commands?.join("\n") ?? url;
  return (
    <OfferCard title={t("Connect your agent")} width={470}>
      <p className="text-pretty">
        {t(
          "Claude Code, Codex, Cursor, ChatGPT and other agents can then plan your tasks and report on their work here. Pick yours:",
        )}
      </p>
      <div role="tablist" aria-label={t("Agents")} className="flex flex-wrap gap-1">
        {clients.map(({ name }, at) => (
          <button
            key={name}
            type="button"
            role="tab"
            aria-selected={at === chosen}
            aria-controls={panel}
            className={cx("btn h-small px-2 text-control", at !== chosen && "ghost")}
            onClick={() => setChosen(at)}
          >
            {t(name)}
          </button>
        ))}
      </div>
      <div id={panel} role="tabpanel" aria-label={t(name)} className="grid grid-cols-1 gap-2.5">
        <p className="text-pretty">{t(instruction)}</p>
        {open && (
          <a className="btn justify-self-start" href={open.href} target="_blank" rel="noreferrer">
            {t(open.label)}
          </a>
        )}
        {install ? (
          <a className="btn primary justify-self-start" href={install.href}>
            {t(install.label)}
          </a>
        ) : (
          <div className="flex items-start gap-2">
            <pre className="code wrap-anywhere my-0 min-w-0 flex-1">{copied}</pre>
            <CopyButton
              text={copied}
              name={commands ? t("Commands") : t("Address")}
              refusal="Couldn't copy: select the text instead"
            />
          </div>
        )}
        <p className="text-pretty">{t(closing, [t("Tavrenly opens in your browser: select Allow.")])}</p>
        <p className="text-pretty text-mut">
          {t(
            "Try: “What should I work on today?” Planning works before you set up two-factor sign-in; controlling computers requires it.",
          )}
        </p>
      </div>
      <div className="flex items-center gap-2">
        <Link className="link" href="/settings/mcp" prefetch={false}>
          {t("Settings → MCP server")}
        </Link>
        <Button
          variant="ghost"
          className="ml-auto"
          onClick={() => {
            setOpen(false);
            actions.dismissConnectCardAction().catch(() => {});
          }}
        >
          {t("Not now")}
        </Button>
      </div>
    </OfferCard>
  );
}
