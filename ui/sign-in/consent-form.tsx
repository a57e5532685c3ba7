"use client";

import { type ReactNode, useRef, useState } from "react";
import type { Translator } from "../../server/domain/translate.ts";
import { actions } from "../actions.ts";
import { useTranslation } from "../shell/language.tsx";
import { Button } from "../shell/ui.tsx";
import { AgentConnection } from "./agent-connection.tsx";
import { Note, useFormAction } from "./form.tsx";
import { PANEL } from "./panel.tsx";

type Props = {
  /** The agent's request. */
  id: string;
  /** Where the sign-in goes back to, when the service has let the agent through already. */
  held: string | null;
  name: string | null;
  /** Whether the agent waits on this computer. */
  local: boolean;
  /** What the person agrees to. */
  children: ReactNode;
};

const FAILED = "Tavrenly couldn't finish the request. Start connecting the agent again.";

/** Lets an agent in, or not, and hands its sign-in back to it. */
export function ConsentForm({ id, held, name, local, children }: Props) {
  const t = useTranslation();
  const { note, setNote, pending, run } = useFormAction();
  const [isDenied, setDenied] = useState(false);
  const [login, setLogin] = useState<string>();
  const handOver = useRef<Window>(null);

  function allow() {
    // Browsers open a window only while a click lasts.
    const small = local ? openSmallWindow(t) : null;
    setNote(null);
    run(async () => {
      const answer = await actions.approveAgentAction(id, held).catch(() => ({ ok: false, error: FAILED }));
      if (!("url" in answer && answer.url)) {
        small?.close();
        return answer;
      }
      const { url } = answer;
      if (answer.local && small && !small.closed) {
        small.location.replace(url);
        handOver.current = small;
      } else {
        small?.close();
        location.assign(url);
        // The page stays only when another app takes the address.
        if (/^https?:/i.test(url)) return new Promise<never>(() => {});
      }
      setLogin(answer.login);
      return answer;
    });
  }

  if (login) {
    return <AgentConnection login={login} name={name} onSettled={() => handOver.current?.close()} />;
  }
  return (
    <section className={PANEL}>
      {!isDenied && children}
      <Note note={note} />
      {!isDenied && (
        <div className="grid grid-cols-2 gap-2">
          <Button
            className="h-9"
            disabled={pending}
            onClick={() =>
              run(
                // `actions` has gone to the agent's address by then. Where another app takes that, this page stays.
                async () => ({ ...(await actions.denyAgentAction(id, held !== null)), redirect: undefined }),
                () => setDenied(true),
              )
            }
          >
            {t("Deny")}
          </Button>
          <Button variant="primary" className="h-9" disabled={pending} onClick={allow}>
            {t("Allow")}
          </Button>
        </div>
      )}
    </section>
  );
}

/** The agent's own page opens in it, so that this one can follow how it goes. Null where the browser blocks it. */
function openSmallWindow(t: Translator): Window | null {
  const small = open("about:blank", "_blank", "popup,width=480,height=360");
  if (!small) return null;
  const { body } = small.document;
  const colors = getComputedStyle(document.documentElement);
  small.document.title = t("Connecting · Tavrenly");
  body.textContent = t("Finishing your connection to Tavrenly…");
  Object.assign(body.style, {
    background: colors.getPropertyValue("--bg"),
    color: colors.getPropertyValue("--mut"),
    font: "14px system-ui",
    padding: "24px",
  });
  return small;
}
