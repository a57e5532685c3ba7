import { redirect } from "next/navigation";
import { AuthShell } from "../../../../../ui/sign-in/auth-shell.tsx";
import { TwoFactorOn } from "../../../../../ui/sign-in/two-factor-on.tsx";
import { nextStep, ownNext } from "../../../../account/routing.ts";
import { visitor } from "../../../gate.ts";
import { type Query, textOf } from "../../../query.ts";
import { getTranslation } from "../../../translation.ts";

export { generateMetadata } from "../page.tsx";

/** It stays until the person goes on. */
export default async function SetupDonePage({ searchParams }: { searchParams: Query<"next"> }) {
  const [t, state, query] = await Promise.all([getTranslation(), visitor(), searchParams]);
  if (!state?.mfaEnabled || nextStep(state)) redirect("/login/setup");
  return (
    <AuthShell note={t("Signed in as {0}.", [state.user.email ?? ""])}>
      <TwoFactorOn next={ownNext(textOf(query.next)) ?? "/today"} />
    </AuthShell>
  );
}
