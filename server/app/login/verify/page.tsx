import type { Metadata } from "next";
import { redirect } from "next/navigation";
import { AuthShell } from "../../../../ui/sign-in/auth-shell.tsx";
import { VerifyForm } from "../../../../ui/sign-in/verify-form.tsx";
import { authState } from "../../../account/connection.ts";
import { nextStep } from "../../../account/routing.ts";
import { authenticators } from "../../data/account.ts";
import type { Query } from "../../data/planning-pages.ts";
import { orSayWhy } from "../../gate.ts";
import { getTranslation } from "../../translation.ts";
import { recoveryCodeAction, verifyAction } from "../actions.ts";
import { targetOf } from "../target.ts";

export async function generateMetadata(): Promise<Metadata> {
  const t = await getTranslation();
  return { title: t("Two-factor code · Tavrenly") };
}

export default async function VerifyPage({ searchParams }: { searchParams: Query<"next"> }) {
  const [t, state, query] = await Promise.all([getTranslation(), orSayWhy(authState), searchParams]);
  const next = targetOf(query.next);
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
