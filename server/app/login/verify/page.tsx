import type { Metadata } from "next";
import { redirect } from "next/navigation";
import { AuthShell } from "../../../../ui/sign-in/auth-shell.tsx";
import { VerifyForm } from "../../../../ui/sign-in/verify-form.tsx";
import { nextStep, ownNext } from "../../../account/routing.ts";
import { authenticators } from "../../data/account.ts";
import { visitor } from "../../gate.ts";
import { type Query, textOf } from "../../query.ts";
import { getTranslation } from "../../translation.ts";
import { recoveryCodeAction, verifyAction } from "../actions.ts";

export async function generateMetadata(): Promise<Metadata> {
  const t = await getTranslation();
  return { title: t("Two-factor code · Tavrenly") };
}

export default async function VerifyPage({ searchParams }: { searchParams: Query<"next"> }) {
  const [t, state, query] = await Promise.all([getTranslation(), visitor(), searchParams]);
  const next = ownNext(textOf(query.next));
  const step = nextStep(state);
  if (!state || step !== "/login/verify") redirect(step ?? next ?? "/today");
  return (
    <AuthShell
      note={t("Signed in as {0}. Enter the code from your authenticator app.", [state.user.email ?? ""])}
    >
      <VerifyForm
        factors={authenticators(state, t)}
        backupCodes={state.hasRecoveryCodes}
        next={next}
        verify={verifyAction}
        enterBackupCode={recoveryCodeAction}
      />
    </AuthShell>
  );
}
