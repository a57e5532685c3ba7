import type { Metadata } from "next";
import { redirect } from "next/navigation";
import { Button } from "../../../ui/shell/ui.tsx";
import { AuthShell } from "../../../ui/sign-in/auth-shell.tsx";
import { Divider } from "../../../ui/sign-in/form.tsx";
import { LoginForm } from "../../../ui/sign-in/login-form.tsx";
import { takeNewsOfEnd } from "../../account/ended-sign-in.ts";
import { googleSignIn, nextStep, ownNext, takeNext, withNext } from "../../account/routing.ts";
import { MODE } from "../../process/mode.ts";
import { visitor } from "../gate.ts";
import { type Query, textOf } from "../query.ts";
import { getTranslation } from "../translation.ts";
import {
  continueWithoutAccountAction,
  sendResetAction,
  signInAction,
  signInWithGoogleAction,
  signUpAction,
} from "./actions.ts";

export async function generateMetadata(): Promise<Metadata> {
  const t = await getTranslation();
  // Without page scripts the browser sends the form itself, and names this origin only where a referrer may.
  return { title: t("Sign in · Tavrenly"), referrer: "same-origin" };
}

type Props = { searchParams: Query<"next" | "error" | "confirmed" | "create"> };

export default async function LoginPage({ searchParams }: Props) {
  const [t, state, query] = await Promise.all([getTranslation(), visitor(), searchParams]);
  const isDesktop = MODE === "desktop";
  // The desktop's window goes on to what a link or Google left for it.
  const next = isDesktop ? undefined : ownNext(textOf(query.next));
  const step = nextStep(state);
  if (step === "/login/verify") redirect(withNext(step, next));
  const error = textOf(query.error)?.slice(0, 300);
  if (!step) {
    if (isDesktop) redirect(takeNext());
    // Such as a link that was opened a second time.
    redirect(error ? `/auth/done?error=${encodeURIComponent(error)}` : (next ?? "/today"));
  }

  const note = next?.startsWith("/oauth/consent")
    ? t("Sign in to Tavrenly to connect your agent.")
    : isDesktop
      ? t(
          "Sign in to Tavrenly Cloud to use your tasks on all your computers, or use Tavrenly on this computer without an account.",
        )
      : t("Sign in to plan your week and follow your agent sessions.");
  return (
    <AuthShell note={note}>
      <LoginForm
        initialError={error ?? takeNewsOfEnd()}
        confirmed={query.confirmed === "1"}
        create={query.create === "1"}
        next={next}
        google={await googleSignIn()}
        signIn={signInAction}
        signUp={signUpAction}
        signInWithGoogle={signInWithGoogleAction}
        sendReset={sendResetAction}
      />
      {isDesktop && (
        <form action={continueWithoutAccountAction} className="mt-5 grid gap-3">
          <Divider>{t("or")}</Divider>
          <Button type="submit" className="h-9">
            {t("Continue without an account")}
          </Button>
          <p className="text-balance text-center text-caption text-mut2">
            {t("Your tasks stay on this computer. You can sign in later from the top of the window.")}
          </p>
        </form>
      )}
    </AuthShell>
  );
}
