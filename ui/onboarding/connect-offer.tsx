"use client";

import { useState } from "react";
import { AGENT_LABEL } from "../../server/domain/agents.ts";
import { listOf } from "../../server/domain/translate.ts";
import type { Agent } from "../../server/domain/types.ts";
import { actions } from "../actions.ts";
import { useAction } from "../shell/action.ts";
import { useTranslation } from "../shell/language.tsx";
import { Button } from "../shell/ui.tsx";
import { OfferCard } from "./offer-card.tsx";

/** Offers once to connect the agents on this computer to the account. */
export function CloudConnectOffer({ agents }: { agents: readonly Agent[] }) {
  const t = useTranslation();
  const { pending, run } = useAction();
  const [isOpen, setOpen] = useState(true);
  if (!isOpen) return null;

  function answer(accepted: boolean) {
    setOpen(false);
    run(() => actions.cloudConnectOfferAction(accepted));
  }

  const names = agents.map((agent) => AGENT_LABEL[agent]);
  return (
    <OfferCard title={t("Connect your agents to Tavrenly Cloud")} width={360}>
      <p className="text-pretty">
        {t(
          "{0} on this computer can then plan your tasks and report on their work from any folder, in their terminals and apps. Each signs in with your account in the browser; no token goes into their settings.",
          [listOf(names, t)],
        )}
      </p>
      <div className="flex justify-end gap-2">
        <Button variant="ghost" disabled={pending} onClick={() => answer(false)}>
          {t("Not now")}
        </Button>
        <Button variant="primary" disabled={pending} onClick={() => answer(true)}>
          {t("Connect")}
        </Button>
      </div>
    </OfferCard>
  );
}
