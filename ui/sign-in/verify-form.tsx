"use client";

import { useState } from "react";
import type { recoveryCodeAction, verifyAction } from "../../server/app/login/actions.ts";
import { CodeField } from "../shell/code-field.tsx";
import { useTranslation } from "../shell/language.tsx";
import { Picker } from "../shell/picker.tsx";
import { Field, Form, field, LARGE_CODE, SignOut, TextButton, useFormAction } from "./form.tsx";

type Props = {
  /** The authenticators to choose from. */
  factors: { id: string; name: string }[];
  backupCodes: boolean;
  /** Where to go on afterwards. */
  next?: string;
  verify: typeof verifyAction;
  enterBackupCode: typeof recoveryCodeAction;
};

/** The second step of a sign-in. */
export function VerifyForm({ factors, backupCodes, next, verify, enterBackupCode }: Props) {
  const t = useTranslation();
  /** Until one is chosen, the code may be of any. */
  const [factorId, setFactorId] = useState("");
  const [isBackup, setBackup] = useState(false);
  const { note, pending, run } = useFormAction();

  return (
    <Form
      title={t("Two-factor code")}
      onSubmit={(typed) =>
        run(() => (isBackup ? enterBackupCode(typed("backup"), next) : verify(typed("code"), factorId, next)))
      }
      note={note}
      submit={t("Continue")}
      disabled={pending}
      foot={
        <>
          {backupCodes && (
            <TextButton onClick={() => setBackup(!isBackup)}>
              {isBackup ? t("Use the authenticator app") : t("Use a backup code")}
            </TextButton>
          )}
          <SignOut run={run} />
        </>
      }
    >
      {factors.length > 1 && !isBackup && (
        <Field label={t("Authenticator")}>
          <Picker
            className="h-9"
            label={t("Authenticator")}
            values={[factorId || factors[0]!.id]}
            options={factors.map(({ id, name }) => ({ value: id, label: name }))}
            onChange={([id]) => setFactorId(id!)}
          />
        </Field>
      )}
      {isBackup ? (
        <Field key="backup" label={t("Backup code")}>
          <input
            className={field}
            name="backup"
            required
            maxLength={40}
            // biome-ignore lint/a11y/noAutofocus: nothing else is asked for
            autoFocus
            autoComplete="one-time-code"
            placeholder={/* not translated */ "xxxx-xxxx-xxxx-xxxx"}
          />
        </Field>
      ) : (
        <Field key="app" label={t("Code from your authenticator app")}>
          <CodeField className={LARGE_CODE} name="code" required autoFocus />
        </Field>
      )}
    </Form>
  );
}
