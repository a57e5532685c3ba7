"use client";

import type { setNewPasswordAction } from "../../server/app/login/actions.ts";
import { useTranslation } from "../shell/language.tsx";
import { Form, useFormAction } from "./form.tsx";
import { NewPassword } from "./new-password.tsx";

/** After a reset link. */
export function NewPasswordForm({ save }: { save: typeof setNewPasswordAction }) {
  const t = useTranslation();
  const { note, setNote, pending, run } = useFormAction();

  function submit(typed: (name: string) => string) {
    if (typed("password") === typed("again")) return run(() => save(typed("password")));
    setNote({ text: "The two passwords don't match.", error: true });
  }

  return (
    <Form
      title={t("Choose a new password")}
      onSubmit={submit}
      note={note}
      submit={t("Save password")}
      disabled={pending}
    >
      <NewPassword
        label={t("New password")}
        again={t("New password again")}
        hint={t("At least 12 characters. Other devices are signed out when it changes.")}
        autoFocus
      />
    </Form>
  );
}
