import { isSilence } from "../account/silence.ts";
import { isRandomId, isUuid } from "../device/random-id.ts";
import { readJson, recordOf } from "../domain/json.ts";
import { authorizeHook } from "./authorize.ts";

/** A call of an agent's hook. An agent must never wait because the planner refuses it: it gets an empty answer. */
export const nothing = () => new Response(null, { status: 204 });

type Hooked = { hookedId: string; cli: string | null };

/** What the address says; null when it isn't one that the hooks are given. */
export function addressOf(request: Request, id: string): Hooked | null {
  const cli = new URL(request.url).searchParams.get("cli");
  return isRandomId(id) && (cli === null || isUuid(cli)) ? { hookedId: id, cli } : null;
}

/** The session whose agent calls. */
export async function hookCaller(request: Request, authorize = authorizeHook): Promise<string | null> {
  const caller = await authorize(request).catch((failure) => {
    if (isSilence(failure)) return null;
    throw failure;
  });
  return caller?.kind === "session" ? caller.sessionId : null;
}

/** The call's JSON object, or null for a body that is longer, or none. */
export async function bodyOf(request: Request, longest: number): Promise<Record<string, unknown> | null> {
  const text = await request.text().catch(() => "");
  return text.length <= longest ? recordOf(readJson(text)) : null;
}
