import Link from "next/link";
import { AuthShell } from "../../../../ui/sign-in/auth-shell.tsx";
import { MODE } from "../../../process/mode.ts";
import { type Query, textOf } from "../../query.ts";
import { getTranslation } from "../../translation.ts";

/**
 * Where the system browser ends after it has signed the desktop app in: the app's own window goes on. A host says here why
 * a link didn't work, to people who are signed in already.
 */
export default async function DonePage({ searchParams }: { searchParams: Query<"error" | "confirmed"> }) {
  const [t, query] = await Promise.all([getTranslation(), searchParams]);
  const error = textOf(query.error)?.slice(0, 300);
  const isConfirmed = query.confirmed === "1";
  return (
    <AuthShell note={error ? t("That didn't work.") : isConfirmed ? t("Email confirmed.") : t("Done.")}>
      <p className="wrap-anywhere text-pretty rounded-card border border-line2 bg-panel p-5">
        {error || (
          <>
            {isConfirmed
              ? t("Go back to the Tavrenly app and sign in there.")
              : t("Go back to the Tavrenly app to continue.")}{" "}
            {t("You can close this tab.")}
          </>
        )}
      </p>
      {MODE === "web" && (
        <Link className="btn primary mt-3 h-9 w-full" href="/today" prefetch={false}>
          {t("Open Tavrenly")}
        </Link>
      )}
    </AuthShell>
  );
}
