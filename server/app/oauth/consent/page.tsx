import type { Metadata } from "next";
import { notFound, redirect } from "next/navigation";
import type { ReactNode } from "react";
import { sentence } from "../../../../ui/shell/sentence.tsx";
import { AuthShell } from "../../../../ui/sign-in/auth-shell.tsx";
import { ConsentForm } from "../../../../ui/sign-in/consent-form.tsx";
import { PANEL_TITLE, Panel } from "../../../../ui/sign-in/panel.tsx";
import { computerAccessProblem, supabase } from "../../../account/connection.ts";
import { isLoopbackCallback, isRequestId, returnPlace } from "../../../account/return-address.ts";
import { nextStep, withNext } from "../../../account/routing.ts";
import { cloudMcpUrl } from "../../../account/service.ts";
import { answerOf } from "../../../account/service-requests.ts";
import { shownName } from "../../../domain/text.ts";
import { MODE } from "../../../process/mode.ts";
import { orSayWhy, visitor } from "../../gate.ts";
import type { Query } from "../../query.ts";
import { getTranslation } from "../../translation.ts";

export async function generateMetadata(): Promise<Metadata> {
  const t = await getTranslation();
  return { title: t("Connect an agent · Tavrenly") };
}

const COMMAND = "key whitespace-normal text-fg2";

/** Where people let an agent into their account. The sign-in service sends the browser here when one asks. */
export default async function ConsentPage({ searchParams }: { searchParams: Query<"authorization_id"> }) {
  if (MODE !== "web") notFound();
  const [t, state, { authorization_id: id }] = await Promise.all([getTranslation(), visitor(), searchParams]);
  if (!isRequestId(id)) {
    return (
      <Notice note={t("Connect an agent to Tavrenly.")} title={t("That link isn't complete")}>
        {t("Start connecting the agent again from Claude Code, Codex or the app you use.")}
      </Notice>
    );
  }
  const step = nextStep(state);
  if (step) redirect(withNext(step, `/oauth/consent?authorization_id=${id}`));

  const { oauth } = (await supabase()).auth;
  const request = await orSayWhy(() => answerOf(oauth.getAuthorizationDetails(id)));
  if (!request) {
    return (
      <Notice note={t("Connect an agent to Tavrenly.")} title={t("This request has expired")}>
        {sentence(
          t(
            "It was already used, or it waited too long. Start connecting the agent again: in Claude Code, {0}; in Codex, {1}.",
            ["\n", "\n"],
          ),
          <code className={COMMAND}>{/* not translated */ "/mcp"}</code>,
          <code className={COMMAND}>{/* not translated */ "codex mcp login tavrenly"}</code>,
        )}
      </Notice>
    );
  }

  // Who was allowed before gets in at once, and nothing tells its name.
  const held = "redirect_url" in request ? request.redirect_url : null;
  const name = ("client" in request && shownName(request.client.name)) || null;
  const returnsTo = "redirect_uri" in request ? request.redirect_uri : held;
  const isLocal = isLoopbackCallback(returnsTo);
  const place = <code className={COMMAND}>{returnPlace(returnsTo) ?? t("an unknown address")}</code>;
  const hasComputers = (await computerAccessProblem()) === null;
  return (
    <AuthShell liveRefresh={false} note={t("Signed in as {0}.", [state?.user.email ?? ""])}>
      <ConsentForm id={id} held={held} name={name} local={isLocal}>
        <h1 className={`${PANEL_TITLE} wrap-anywhere text-balance`}>
          {name ? t("Allow {0} to use Tavrenly?", [name]) : t("Allow this agent to use Tavrenly again?")}
        </h1>
        <p className="text-pretty">
          {t(
            "It will act as you in Tavrenly Cloud: read and change your areas, projects, tasks and calendar, and report on agent sessions. It can't answer for you, change your computers or delete your account.",
          )}
        </p>
        <p className="text-pretty">
          {hasComputers
            ? t(
                "It may ask computers that accept requests without a fresh code to start sessions or use folders. Each computer's own settings and approvals still apply.",
              )
            : t(
                "This connection has planner access only. To let it request sessions or folders on computers later, set up two-factor sign-in, sign in again and reconnect it.",
              )}
        </p>
        <div className="wrap-anywhere grid gap-1.5 rounded-control border border-line2 px-3 py-2.5 text-control">
          <p>
            {sentence(
              t("Connects to {0} (Tavrenly Cloud)", ["\n"]),
              <code className={COMMAND}>{new URL(cloudMcpUrl()).host}</code>,
            )}
          </p>
          <p>
            {isLocal
              ? sentence(
                  t(
                    "Hands the sign-in back to the agent on this computer {0}, where it waits for it only while it signs in",
                    ["\n"],
                  ),
                  place,
                )
              : sentence(t("Hands the sign-in back to {0}", ["\n"]), place)}
          </p>
          {!isLocal && <p>{t("Only allow an agent that returns somewhere you recognize.")}</p>}
        </div>
        <p className="text-pretty text-caption text-mut">
          {t(
            "Only allow this if you just connected an agent yourself. You can disconnect it any time in Settings.",
          )}
        </p>
      </ConsentForm>
    </AuthShell>
  );
}

function Notice({ note, title, children }: { note: string; title: string; children: ReactNode }) {
  return (
    <AuthShell liveRefresh={false} note={note}>
      <Panel title={title}>
        <p className="text-pretty">{children}</p>
      </Panel>
    </AuthShell>
  );
}
