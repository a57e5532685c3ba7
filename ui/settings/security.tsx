"use client";

import { type ComponentProps, type FormEvent, useState } from "react";
import type { AccountInfo } from "../../server/app/data/account.ts";
import { actions } from "../actions.ts";
import { useAction } from "../shell/action.ts";
import { CodeField } from "../shell/code-field.tsx";
import { useTranslation } from "../shell/language.tsx";
import { Button, cx, toast } from "../shell/ui.tsx";
import { SettingsRow, SettingsSection } from "./blocks.tsx";

/** The account's second factor and its password. */
export function SecuritySettings({ account }: { account: AccountInfo }) {
  return (
    <>
      <Authenticators account={account} />
      <ChangePassword mfaEnabled={account.mfaEnabled} />
    </>
  );
}

function Authenticators({ account: { mfaEnabled, factors, backupCodes } }: { account: AccountInfo }) {
  const t = useTranslation();
  const { pending, run } = useAction();
  /** The one that is being removed, with a code of another. */
  const [removed, setRemoved] = useState<{ id: string; code: string } | null>(null);
  const isOnly = factors.length < 2;

  async function remove(id: string, code: string) {
    const answer = await actions.removeFactorAction(id, code);
    if (answer.ok) setRemoved(null);
    return answer;
  }

  return (
    <SettingsSection
      title={t("Two-factor sign-in")}
      note={
        mfaEnabled
          ? t(
              "Two-factor sign-in is on. Every sign-in asks for a code. Keep a second authenticator in case you lose your phone.",
            )
          : t(
              "Optional for planning and MCP. Turn it on to start sessions and control your computers, then sign out and in once to activate computer access.",
            )
      }
    >
      {factors.map(({ id, name, added }) => (
        <SettingsRow key={id} label={name}>
          <span className={cx("min-w-0 flex-1", removed?.id === id && "basis-64")}>
            {removed?.id === id
              ? t(
                  "Takes a code of another authenticator. Devices that signed in with this one have to sign in again.",
                )
              : t("Added {0}", [added])}
          </span>
          {removed?.id === id ? (
            <form
              className="contents"
              onSubmit={(event) => {
                event.preventDefault();
                run(() => remove(id, removed.code));
              }}
            >
              <CodeField
                className="max-w-28"
                placeholder={t("Code")}
                aria-label={t("A code from your other authenticator")}
                autoFocus
                onChange={(code) => setRemoved({ id, code })}
              />
              <Button type="submit" size="sm" disabled={pending}>
                {t("Remove")}
              </Button>
              <Button size="sm" variant="ghost" onClick={() => setRemoved(null)}>
                {t("Cancel")}
              </Button>
            </form>
          ) : (
            <Button
              size="sm"
              disabled={isOnly}
              title={isOnly ? t("Add another authenticator first") : undefined}
              onClick={() => setRemoved({ id, code: "" })}
            >
              {t("Remove")}
            </Button>
          )}
        </SettingsRow>
      ))}
      <SettingsRow label={t("Add")}>
        <span className="min-w-0 flex-1">
          {!mfaEnabled
            ? t("You can set this up whenever you're ready.")
            : isOnly
              ? t("Add a second authenticator as a backup.")
              : t("Another phone or password manager.")}
        </span>
        <Button
          size="sm"
          onClick={() =>
            location.assign(mfaEnabled ? "/login/setup?add=1" : "/login/setup?next=%2Fsettings%2Fsecurity")
          }
        >
          {mfaEnabled ? t("Add authenticator") : t("Set up 2FA")}
        </Button>
      </SettingsRow>
      {backupCodes && <SettingsRow label={t("Backup codes")}>{t("Set up")}</SettingsRow>}
    </SettingsSection>
  );
}

const EMPTY = { current: "", next: "", again: "", code: "" };

function ChangePassword({ mfaEnabled }: { mfaEnabled: boolean }) {
  const t = useTranslation();
  const { pending, run } = useAction();
  const [typed, setTyped] = useState(EMPTY);
  const { current, next, again, code } = typed;
  const password = (name: keyof typeof EMPTY): ComponentProps<"input"> => ({
    className: "field max-w-60",
    type: "password",
    maxLength: 72,
    autoComplete: name === "current" ? "current-password" : "new-password",
    value: typed[name],
    onChange: (event) => setTyped({ ...typed, [name]: event.target.value }),
  });

  function change(event: FormEvent) {
    event.preventDefault();
    if (next !== again) return toast("The two passwords don't match", "error");
    run(async () => {
      const answer = await actions.changePasswordAction(current, next, code);
      if (answer.ok) setTyped(EMPTY);
      return answer;
    });
  }

  return (
    <form onSubmit={change}>
      <SettingsSection
        title={t("Password")}
        note={
          mfaEnabled
            ? t(
                "Changing it needs your current password and a current two-factor code, and signs out your other devices.",
              )
            : t("Changing it needs your current password and signs out your other devices.")
        }
      >
        <SettingsRow label={t("Current")}>
          <input {...password("current")} aria-label={t("Current password")} />
        </SettingsRow>
        <SettingsRow label={t("New password")}>
          <input
            {...password("next")}
            aria-label={t("New password")}
            placeholder={t("At least 12 characters")}
          />
        </SettingsRow>
        <SettingsRow label={t("Again")}>
          <input {...password("again")} aria-label={t("New password again")} />
        </SettingsRow>
        <SettingsRow label={mfaEnabled ? t("Code") : t("Save")}>
          {mfaEnabled && (
            <CodeField
              className="max-w-28"
              aria-label={t("Two-factor code")}
              value={code}
              onChange={(code) => setTyped({ ...typed, code })}
            />
          )}
          <Button type="submit" disabled={pending || !current || !next || (mfaEnabled && code.length < 6)}>
            {t("Change password")}
          </Button>
        </SettingsRow>
      </SettingsSection>
    </form>
  );
}
