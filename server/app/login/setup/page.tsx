import type { Metadata } from "next";
import { redirect } from "next/navigation";
import { AuthShell } from "../../../../ui/sign-in/auth-shell.tsx";
import { SetupForm } from "../../../../ui/sign-in/setup-form.tsx";
import { nextStep, ownNext, withNext } from "../../../account/routing.ts";
import { visitor } from "../../gate.ts";
import { type Query, textOf } from "../../query.ts";
import { getTranslation } from "../../translation.ts";
import { confirmEnrollAction, startEnrollAction } from "../actions.ts";

export async function generateMetadata(): Promise<Metadata> {
  const t = await getTranslation();
  return { title: t("Two-factor sign-in · Tavrenly") };
}

export default async function SetupPage({ searchParams }: { searchParams: Query<"next" | "add"> }) {
  const [t, state, query] = await Promise.all([getTranslation(), visitor(), searchParams]);
  const next = ownNext(textOf(query.next));
  const step = nextStep(state);
  if (!state || step) redirect(withNext(step ?? "/login", next));
  const first = !state.mfaEnabled;
  if (!first && query.add !== "1") redirect(next ?? "/settings/security");

  const email = state.user.email ?? "";
  const note = first
    ? t(
        "Protect {0} and unlock sessions on your computers. You can keep using the planner and MCP and set this up later.",
        [email],
      )
    : t("A second authenticator keeps you in if you lose the first one.");
  return (
    <AuthShell note={note}>
      <SetupForm
        key={first ? "first" : "another"}
        first={first}
        email={email}
        next={next ?? "/today"}
        start={startEnrollAction}
        confirm={confirmEnrollAction}
      />
    </AuthShell>
  );
}
