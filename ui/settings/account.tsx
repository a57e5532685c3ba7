"use client";

import { type FormEvent, useState } from "react";
import type { accountPage } from "../../server/app/data/account.ts";
import { actions } from "../actions.ts";
import { useAction } from "../shell/action.ts";
import { userAgrees } from "../shell/agreement.ts";
import { CodeField } from "../shell/code-field.tsx";
import { useTranslation } from "../shell/language.tsx";
import { signOut } from "../shell/sign-out.ts";
import { Button } from "../shell/ui.tsx";
import { OpenComputersLink, SettingsNote, SettingsRow, SettingsSection } from "./blocks.tsx";

type Account = NonNullable<Awaited<ReturnType<typeof accountPage>>>;

/** Who is signed in, if anybody. */
export function AccountSettings({ account }: { account: Account | null }) {
  return account ? <SignedIn account={account} /> : <SignedOut />;
}

function SignedOut() {
  const t = useTranslation();
  return (
    <SettingsSection
      title={/* not translated */ "Tavrenly Cloud"}
      note={t(
        "Your tasks, projects and calendar are stored on this computer. Sign in to Tavrenly Cloud to use them on your other computers and in the browser too. Once you're signed in, Settings → Data moves them into your account.",
      )}
    >
      <SettingsRow label={t("Account")}>
        <span className="min-w-0 flex-1">{t("Not signed in")}</span>
        <Button size="sm" onClick={() => location.assign("/login")}>
          {t("Sign in")}
        </Button>
      </SettingsRow>
    </SettingsSection>
  );
}

function SignedIn({ account }: { account: Account }) {
  const t = useTranslation();
  const { pending, run } = useAction();
  const { email, computers, online, usualComputer } = account;
  return (
    <>
      <SettingsSection note={t("Your tasks, projects and calendar are stored in your Tavrenly account.")}>
        <SettingsRow label={t("Signed in as")}>
          <span className="min-w-0 flex-1 truncate text-fg" title={email ?? undefined}>
            {email ?? t("Unknown")}
          </span>
          <Button size="sm" disabled={pending} onClick={() => run(signOut)}>
            {t("Sign out")}
          </Button>
        </SettingsRow>
        <SettingsRow label={t("Everywhere")}>
          <span className="min-w-0 flex-1">{t("Sign out every browser and computer, this one too.")}</span>
          <Button
            size="sm"
            disabled={pending}
            onClick={async () =>
              (await userAgrees(t("Sign out everywhere, including here?"))) &&
              run(() => actions.signOutEverywhereAction())
            }
          >
            {t("Sign out all")}
          </Button>
        </SettingsRow>
      </SettingsSection>

      <SettingsSection
        title={t("Computers")}
        action={<OpenComputersLink />}
        note={t(
          "The Computers page shows what each computer has of Claude Code and Codex, and its sessions. There you rename computers, choose the default and sign one out.",
        )}
      >
        <SettingsRow label={t("Signed in")}>
          {computers > 0
            ? t("{0}, {1} online", [t.count(computers, "computer"), online])
            : t("None yet. Sign in to the desktop app on a computer to add it.")}
        </SettingsRow>
        {computers > 0 && <SettingsRow label={t("Default")}>{usualComputer ?? t("None")}</SettingsRow>}
      </SettingsSection>

      <DeleteAccount account={account} pending={pending} run={run} />
    </>
  );
}

type DeleteProps = { account: Account } & ReturnType<typeof useAction>;

function DeleteAccount({ account: { email, mfaEnabled }, pending, run }: DeleteProps) {
  const t = useTranslation();
  const [typed, setTyped] = useState("");
  /** A code with two-factor sign-in, else the password, or nothing after the e-mailed link. */
  const [proof, setProof] = useState("");

  async function erase(event: FormEvent) {
    event.preventDefault();
    if (await userAgrees(t("Delete your Tavrenly account and all its data for good?"))) {
      run(() => actions.deleteAccountAction(proof, typed));
    }
  }

  return (
    <form onSubmit={erase}>
      <SettingsSection
        title={t("Delete account")}
        note={t(
          "Deletes your account and everything in it: areas, projects, tasks, calendar, sessions and computers. It can't be undone.",
        )}
      >
        <SettingsRow label={t("Your email")}>
          <input
            className="field max-w-90"
            aria-label={t("Type your email to confirm")}
            placeholder={email ?? undefined}
            autoComplete="off"
            spellCheck={false}
            value={typed}
            onChange={(event) => setTyped(event.target.value)}
          />
        </SettingsRow>
        {!mfaEnabled && (
          <SettingsNote>
            {t(
              "Confirm with your current password, or open an email confirmation link and leave the password blank. Confirmation lasts five minutes.",
            )}
          </SettingsNote>
        )}
        <SettingsRow label={mfaEnabled ? t("Code") : t("Password")}>
          {mfaEnabled ? (
            <CodeField className="max-w-28" aria-label={t("Two-factor code")} onChange={setProof} />
          ) : (
            <input
              className="field max-w-60"
              type="password"
              aria-label={t("Current password for account deletion")}
              placeholder={t("Current password")}
              autoComplete="current-password"
              value={proof}
              onChange={(event) => setProof(event.target.value)}
            />
          )}
          <Button
            type="submit"
            variant="danger"
            disabled={pending || !typed.trim() || (mfaEnabled && proof.length < 6)}
          >
            {t("Delete account")}
          </Button>
        </SettingsRow>
        {!mfaEnabled && (
          <div className="px-4 py-2">
            <Button size="sm" disabled={pending} onClick={() => run(() => actions.sendDeletionLinkAction())}>
              {t("Confirm by email instead")}
            </Button>
          </div>
        )}
      </SettingsSection>
    </form>
  );
}
