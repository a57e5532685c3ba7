import type { Metadata } from "next";
import { redirect } from "next/navigation";
import { Button } from "../../../ui/shell/ui.tsx";
import { AuthShell } from "../../../ui/sign-in/auth-shell.tsx";
import { authState } from "../../account/connection.ts";
import { nextStep, takeNext } from "../../account/routing.ts";
import { MODE } from "../../process/mode.ts";
import { getTranslation } from "../translation.ts";
import { continueWithoutAccountAction } from "./actions.ts";

export async function generateMetadata(): Promise<Metadata> {
  const t = await getTranslation();
  // Without page scripts the browser sends the form itself, and names this origin only where a referrer may.
  return { title: t("Sign in · Tavrenly"), referrer: "same-origin" };
}

export default async function LoginPage() {
  const [t, state] = await Promise.all([getTranslation(), authState()]);
  const step = nextStep(state);
  if (step !== "/login") redirect(step ?? (MODE === "desktop" ? takeNext() : "/today"));
  if (MODE === "web") {
    return (
      <AuthShell note={t("Sign in to plan your week and follow your agent sessions.")}>{null}</AuthShell>
    );
  }
  return (
    <AuthShell note={t("Plan your week and follow your agent sessions on this computer.")}>
      <form action={continueWithoutAccountAction} className="grid gap-3">
        <Button type="submit" variant="primary" className="h-9">
          {t("Continue without an account")}
        </Button>
        <p className="text-center text-caption text-mut2">{t("Your tasks stay on this computer.")}</p>
      </form>
    </AuthShell>
  );
}
