"use client";

import Link from "next/link";
import { useTranslation } from "../shell/language.tsx";
import { Panel } from "./panel.tsx";

/** What is to know once the first authenticator works. */
export function TwoFactorOn({ next }: { next: string }) {
  const t = useTranslation();
  return (
    <Panel title={t("Two-factor sign-in is on")}>
      <p className="text-pretty">
        {t(
          "If you lose this phone you lose access to your account, so add a second authenticator now: another phone, a tablet or a password manager that makes codes. You can also do it later in Settings.",
        )}
      </p>
      <p className="text-pretty">
        {t(
          "To activate computer access, sign out and sign in again with your code. Reconnect any MCP connection you want to use for computer access.",
        )}
      </p>
      <div className="grid grid-cols-2 gap-2">
        <Link className="btn h-9" href="/login/setup?add=1" prefetch={false}>
          {t("Add a second one")}
        </Link>
        {/* No link within the planner: an agent's request can be read only once. */}
        <a className="btn primary h-9" href={next}>
          {t("Continue")}
        </a>
      </div>
    </Panel>
  );
}
