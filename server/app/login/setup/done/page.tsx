import { redirect } from "next/navigation";
import { AuthShell } from "../../../../../ui/sign-in/auth-shell.tsx";
import { TwoFactorOn } from "../../../../../ui/sign-in/two-factor-on.tsx";
import { authState } from "../../../../account/connection.ts";
import { nextStep } from "../../../../account/routing.ts";
import type { Query } from "../../../data/planning-pages.ts";
import { orSayWhy } from "../../../gate.ts";
import { getTranslation } from "../../../translation.ts";
import { targetOf } from "../../target.ts";

export { generateMetadata } from "../page.tsx";

/** It stays until the person goes on. */
export default async function SetupDonePage({ searchParams }: { searchParams: Query<"next"> }) {
  const [t, state, query] = await Promise.all([getTranslation(), orSayWhy(authState), searchParams]);
  if (!state?.mfaEnabled || nextStep(state)) redirect("/login/setup");
  return (
    <AuthShell note={t("Signed in as {0}.", [state.user.email ?? ""])}>
      <TwoFactorOn next={targetOf(query.next) ?? "/today"} />
    </AuthShell>
  );
}
