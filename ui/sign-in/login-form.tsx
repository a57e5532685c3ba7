"use client";

import { useRef, useState } from "react";
import type {
  sendResetAction,
  signInAction,
  signInWithGoogleAction,
  signUpAction,
} from "../../server/app/login/actions.ts";
import { desktop } from "../shell/bridge.ts";
import { useTranslation } from "../shell/language.tsx";
import { Button } from "../shell/ui.tsx";
import { Divider, Field, Form, field, TextButton, useFormAction } from "./form.tsx";
import { GoogleMark } from "./google-mark.tsx";
import { NewPassword } from "./new-password.tsx";

type Props = {
  initialError?: string | null;
  /** The e-mail address has just been confirmed. */
  confirmed: boolean;
  /** Begins with a new account. */
  create: boolean;
  /** Where to go on afterwards. */
  next?: string;
  /** Whether people can sign in with Google. */
  google: boolean;
  signIn: typeof signInAction;
  signUp: typeof signUpAction;
  signInWithGoogle: typeof signInWithGoogleAction;
  sendReset: typeof sendResetAction;
};

const MODES = {
  signin: { title: "Sign in", submit: "Sign in" },
  signup: { title: "Create your account", submit: "Create account" },
  reset: { title: "Reset your password", submit: "Email me a link" },
};

/** The ways in: with a password, with Google, with a new account, or with a link when the password is forgotten. */
export function LoginForm(props: Props) {
  const { initialError, confirmed, create, next, google } = props;
  const t = useTranslation();
  const [mode, setMode] = useState<keyof typeof MODES>(create ? "signup" : "signin");
  const emailField = useRef<HTMLInputElement>(null);
  const { note, setNote, pending, run } = useFormAction(
    initialError
      ? { text: initialError, error: true }
      : confirmed
        ? { text: "Your email is confirmed. Sign in to continue.", error: false }
        : null,
  );

  function change(to: keyof typeof MODES) {
    setMode(to);
    setNote(null);
    // The button that was pressed goes.
    emailField.current!.focus();
  }

  function submit(typed: (name: string) => string) {
    const [email, password] = [typed("email"), typed("password")];
    if (mode === "reset") return run(() => props.sendReset(email));
    if (mode === "signin") return run(() => props.signIn(email, password, next));
    if (password !== typed("again")) return setNote({ text: "The two passwords don't match.", error: true });
    return run(() => props.signUp(email, password, next));
  }

  const goToGoogle = () =>
    run(
      () => props.signInWithGoogle(next),
      ({ url, message }) => {
        if (!url) return;
        // The sign-in ends on a page that says to close it. The desktop app opens it in a browser of its own accord.
        const another = message && !desktop() && window.open(url);
        if (!another) location.assign(url);
      },
    );

  return (
    <Form
      title={t(MODES[mode].title)}
      onSubmit={submit}
      note={note}
      submit={t(MODES[mode].submit)}
      disabled={pending}
      foot={
        mode === "signin" ? (
          <>
            <TextButton onClick={() => change("reset")}>{t("Forgot your password?")}</TextButton>
            <span className="text-control">
              {t("New to Tavrenly?")}{" "}
              <TextButton onClick={() => change("signup")}>{t("Create an account")}</TextButton>
            </span>
          </>
        ) : (
          <TextButton onClick={() => change("signin")}>{t("Back to sign in")}</TextButton>
        )
      }
    >
      {google && mode !== "reset" && (
        <>
          <Button className="h-9" disabled={pending} onClick={goToGoogle}>
            <GoogleMark />
            {t("Continue with Google")}
          </Button>
          <Divider>{t("or with your email")}</Divider>
        </>
      )}
      <Field label={t("Email")}>
        <input
          ref={emailField}
          className={field}
          name="email"
          type="email"
          required
          maxLength={254}
          autoComplete="email"
          placeholder={/* not translated */ "you@example.com"}
        />
      </Field>
      {mode === "signin" && (
        <Field label={t("Password")}>
          <input
            className={field}
            name="password"
            type="password"
            required
            maxLength={72}
            autoComplete="current-password"
          />
        </Field>
      )}
      {mode === "signup" && (
        <>
          <NewPassword
            label={t("Password")}
            again={t("Password again")}
            hint={t("At least 12 characters. A passphrase of a few words works well.")}
          />
          <p className="text-pretty text-control text-mut">
            {t(
              "Confirm your email to start planning and connect MCP. Two-factor sign-in can be set up later in Settings; it is needed before starting sessions on your computers.",
            )}
          </p>
        </>
      )}
    </Form>
  );
}
