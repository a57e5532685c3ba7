"use client";

import Link from "next/link";
import { type ReactNode, useState } from "react";
import type { Computer, ComputersPage } from "../../../server/app/data/computers-page.ts";
import { deviceOnline } from "../../../server/domain/computers.ts";
import { WEBSITE } from "../../../server/domain/website.ts";
import { actions } from "../../actions.ts";
import { useSignsOfLife } from "../../sessions/execution.tsx";
import { useAction } from "../../shell/action.ts";
import { useClock } from "../../shell/clock.tsx";
import { ConfirmDialog } from "../../shell/dialog.tsx";
import { Icon, type IconName } from "../../shell/icons.tsx";
import { useTranslation } from "../../shell/language.tsx";
import { ComputerCard } from "./computer-card.tsx";

/** The user's computers: their agents, and those agents' sessions that run or wait. */
export function ComputersView({ page }: { page: ComputersPage }) {
  const t = useTranslation();
  const { computers, hereId, account, registering, problem, endpoint, agentsSignIn } = page;
  // The clock may stand a little before the moment of which the page tells.
  const now = Math.max(useClock(30_000), page.now);
  const action = useAction();
  const [leaving, setLeaving] = useState<Computer | null>(null);
  useSignsOfLife();
  const online = computers.filter((computer) => computer.id === hereId || deviceOnline(computer, page.now));
  const nobody = registering ? t("Adding this computer") : t("None signed in yet");
  const known =
    computers.length > 0 ? t("{0} signed in · {1} online", [computers.length, online.length]) : nobody;

  return (
    <section aria-label={t("Computers")} className="@container/computers grid grid-cols-1 gap-4">
      <p
        className="text-control text-mut"
        title={
          account
            ? t(
                "What runs on a computer is decided there, in its desktop app. It's online when it checked in during the last two minutes.",
              )
            : undefined
        }
      >
        {account ? known : t("This computer")}
      </p>
      {registering && <Box icon="laptop">{t("Adding this computer to your account…")}</Box>}
      {problem && <Box icon="laptop">{t.generated(problem)}</Box>}
      {computers.map((computer) => (
        <ComputerCard
          key={computer.id}
          isHere={computer.id === hereId}
          isOnline={online.includes(computer)}
          onSignOut={() => setLeaving(computer)}
          {...{ computer, account, now, endpoint, action }}
        />
      ))}
      {account && computers.length === 0 && !registering && !problem && <NoComputers />}
      {!account && (
        <Box icon="cloud">
          <span className="min-w-0 flex-1 text-pretty">
            {t(
              "With Tavrenly Cloud your computers work together: each one shows up here with what it has and runs, and you can start a session on one from another, or from your phone.",
            )}
          </span>
          <Link href="/login" prefetch={false} className="btn flex-none">
            {t("Sign in")}
          </Link>
        </Box>
      )}
      {leaving && (
        <SignOutDialog
          computer={leaving}
          isHere={leaving.id === hereId}
          agentsSignIn={agentsSignIn}
          onCancel={() => setLeaving(null)}
          onConfirm={() => {
            setLeaving(null);
            action.run(() => actions.revokeDeviceAction(leaving.id));
          }}
        />
      )}
    </section>
  );
}

function Box({ icon, children }: { icon: IconName; children: ReactNode }) {
  return (
    <div className="flex @max-md/computers:flex-wrap items-center gap-3 rounded-card border border-line2 px-4 py-3.5 text-control text-mut">
      <Icon name={icon} size={18} className="flex-none" />
      {children}
    </div>
  );
}

function NoComputers() {
  const t = useTranslation();
  return (
    <div className="grid justify-items-center gap-2 rounded-card border border-line2 px-6 py-8 text-center">
      <Icon name="laptop" size={20} className="text-mut" />
      <p className="text-fg">{t("No computers yet")}</p>
      <p className="max-w-110 text-pretty text-control text-mut">
        {t(
          "Claude Code and Codex sessions run on your computers. Install the Tavrenly desktop app on one where you use them, and sign in there with this account: it shows up here within a minute.",
        )}
      </p>
      <p className="mt-2 flex flex-wrap justify-center gap-2">
        <a className="btn" href={`${WEBSITE}/download/windows`} target="_blank" rel="noreferrer">
          {t("Download for Windows")}
        </a>
        <a className="btn" href={`${WEBSITE}/download/mac`} target="_blank" rel="noreferrer">
          {t("Download for macOS")}
        </a>
      </p>
    </div>
  );
}

type SignOutProps = {
  computer: Computer;
  isHere: boolean;
  agentsSignIn: boolean;
  onConfirm: () => void;
  onCancel: () => void;
};

function SignOutDialog({ computer: { name, isDefault }, isHere, agentsSignIn, ...rest }: SignOutProps) {
  const t = useTranslation();
  return (
    <ConfirmDialog
      danger
      title={isHere ? t("Sign this computer out?") : t("Sign {0} out?", [name])}
      confirmLabel={t("Sign out")}
      {...rest}
    >
      {isHere
        ? t(
            "Your sign-in here ends at once, this computer's agents lose access to Tavrenly, and requests waiting for it are canceled. Tavrenly goes on here with this computer's own data until you sign in again.",
          )
        : t(
            "Its session ends at once: it can't read or change anything in your account from now on, and requests waiting for it are canceled. Within a minute it notices, and its agents lose access to Tavrenly.{0} To use it again, sign in there.",
            [isDefault ? t(" It stops being your default computer.") : ""],
          )}
      {agentsSignIn &&
        ` ${t("Agents connected to Tavrenly Cloud stay connected: Settings → MCP server disconnects them.")}`}
    </ConfirmDialog>
  );
}
