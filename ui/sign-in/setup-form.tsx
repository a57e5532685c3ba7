"use client";

import { useRouter } from "next/navigation";
import { useEffect, useEffectEvent, useState } from "react";
import type { confirmEnrollAction, startEnrollAction } from "../../server/app/login/actions.ts";
import { CodeField } from "../shell/code-field.tsx";
import { useTranslation } from "../shell/language.tsx";
import { Button } from "../shell/ui.tsx";
import { Field, Form, LARGE_CODE, SignOut, TextButton, useFormAction } from "./form.tsx";

type Enrollment = NonNullable<Awaited<ReturnType<typeof startEnrollAction>>["enrollment"]>;

type Props = {
  /** The account's first authenticator: any other takes a code of one that it has. */
  first: boolean;
  email: string;
  /** Where to go on after the first, or without it. */
  next: string;
  start: typeof startEnrollAction;
  confirm: typeof confirmEnrollAction;
};

const NOT_STARTED = "Couldn't start setting up the app.";

/** Adds an authenticator to the account. */
export function SetupForm({ first, email, next, start, confirm }: Props) {
  const t = useTranslation();
  const { push } = useRouter();
  const { note, setNote, pending, run } = useFormAction();
  const [enrollment, setEnrollment] = useState<Enrollment | null>(null);
  const [isWhole, setWhole] = useState(false);

  const begin = useEffectEvent(async (isShown: () => boolean) => {
    const answer = await start().catch(() => null);
    if (!isShown()) return;
    if (answer?.enrollment) setEnrollment(answer.enrollment);
    else setNote({ text: answer?.error || NOT_STARTED, error: true });
  });
  useEffect(() => {
    if (!first) return;
    let isShown = true;
    begin(() => isShown);
    return () => {
      isShown = false;
    };
  }, [first]);

  if (!first && !enrollment) {
    return (
      <Form
        key="code"
        title={t("Add another authenticator")}
        onSubmit={(typed) =>
          run(
            () => start(typed("code")),
            ({ enrollment }) => {
              if (!enrollment) return;
              setEnrollment(enrollment);
              setNote(null);
            },
          )
        }
        note={note}
        submit={t("Continue")}
        disabled={pending || !isWhole}
      >
        <Field label={t("Code from an authenticator you already have")}>
          <CodeField
            className={LARGE_CODE}
            name="code"
            required
            autoFocus
            onChange={(code) => setWhole(code.length === 6)}
          />
        </Field>
      </Form>
    );
  }

  return (
    <Form
      key="enrollment"
      title={first ? t("Set up two-factor sign-in") : t("Add another authenticator")}
      onSubmit={(typed) => enrollment && run(() => confirm(enrollment.factorId, typed("code"), next))}
      note={note}
      submit={t("Turn on")}
      disabled={pending || !enrollment}
      foot={
        first && (
          <>
            <TextButton disabled={pending} onClick={() => push(next)}>
              {t("Set up later")}
            </TextButton>
            <SignOut run={run} />
          </>
        )
      }
    >
      <ol className="grid list-decimal gap-1 pl-5 text-fg2 marker:text-mut2">
        <li>
          {t(
            "Open an authenticator app: Google Authenticator, Microsoft Authenticator, 1Password, Bitwarden or similar.",
          )}
        </li>
        <li>{t("Scan this code, or type the key by hand.")}</li>
        <li>{t("Enter the 6-digit code the app shows.")}</li>
      </ol>
      {/* White in both themes: cameras need it. */}
      <div className="grid size-46 place-items-center justify-self-center rounded-control bg-white text-[#61616e]">
        {enrollment ? (
          <img src={enrollment.qr} width={168} height={168} alt={t("QR code for Tavrenly ({0})", [email])} />
        ) : (
          t("Preparing…")
        )}
      </div>
      {enrollment && (
        <Key
          {...enrollment}
          onRefused={() =>
            setNote({ text: "Couldn't copy the key. Type it into the app by hand.", error: true })
          }
        />
      )}
      <Field label={t("Code from the app")}>
        <CodeField className={LARGE_CODE} name="code" required />
      </Field>
    </Form>
  );
}

/** The same as the QR code, for whoever can't scan it. */
function Key({ uri, secret, onRefused }: Enrollment & { onRefused: () => void }) {
  const t = useTranslation();
  const [isShown, setShown] = useState(false);
  const [isCopied, setCopied] = useState(false);
  return (
    <div className="grid justify-items-center gap-2">
      <a
        href={uri}
        className="btn hidden h-auto min-h-9 w-full whitespace-normal py-1.5 text-center pointer-coarse:inline-flex"
      >
        {t("Add to an authenticator app on this device")}
      </a>
      <Button size="sm" onClick={() => setShown(!isShown)}>
        {isShown ? t("Hide the key") : t("Can't scan it? Show the key")}
      </Button>
      {isShown && (
        <div className="flex w-full items-center gap-2">
          <code className="key flex-1 select-all whitespace-normal text-fg2">
            {secret.match(/.{1,4}/g)?.join(" ")}
          </code>
          <Button
            size="sm"
            onClick={() => navigator.clipboard.writeText(secret).then(() => setCopied(true), onRefused)}
          >
            {isCopied ? t("Copied") : t("Copy")}
          </Button>
        </div>
      )}
    </div>
  );
}
