/* not translated */
import { supabaseConfig } from "../../account/service.ts";
import { MODE } from "../../process/mode.ts";

type Service = { issuer: string };

/** Answers with what `describe` makes of the cloud service's own description of how agents sign in there. */
export async function agentSignIn(describe: (service: Service) => object): Promise<Response> {
  // On their own computer agents bring a token.
  if (MODE !== "web") return new Response(null, { status: 404 });
  try {
    const address = new URL("/.well-known/oauth-authorization-server/auth/v1", supabaseConfig().url);
    const answer = await fetch(address, { signal: AbortSignal.timeout(8_000) });
    if (!answer.ok) throw new Error(`it answered ${answer.status}`);
    return Response.json(describe(await answer.json()));
  } catch (failure) {
    console.error("[ombrisk] the cloud service doesn't tell how agents sign in", failure);
    return Response.json({ error: "temporarily_unavailable" }, { status: 503 });
  }
}
