import type { Metadata } from "next";
import { redirect } from "next/navigation";
import { AuthShell } from "../../../../ui/sign-in/auth-shell.tsx";
import { NewPasswordForm } from "../../../../ui/sign-in/new-password-form.tsx";
import { nextStep } from "../../../account/routing.ts";
import { visitor } from "../../gate.ts";
import { getTranslation } from "../../translation.ts";
import { setNewPasswordAction } from "../actions.ts";

export async function generateMetadata(): Promise<Metadata> {
  const t = await getTranslation();
  return { title: t("New password · Tavrenly") };
}

/** Where a reset link leads. */
export default async function NewPasswordPage() {
  const [t, state] = await Promise.all([getTranslation(), visitor()]);
  const step = nextStep(state);
  if (step) redirect(step === "/login" ? step : `${step}?next=/login/new-password`);
  return (
    <AuthShell note={t("Signed in as {0}.", [state?.user.email ?? ""])}>
      <NewPasswordForm save={setNewPasswordAction} />
    </AuthShell>
  );
}
