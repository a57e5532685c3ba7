import { DRIVERS } from "../../../../../agents/driver.ts";
import { addressOf, bodyOf, hookCaller, nothing } from "../../../../../sessions/hook-request.ts";
import { followToNext, goesOnWithout } from "../../../../../sessions/living.ts";
import { noteEnded } from "../../../../../sessions/signals.ts";
import { store } from "../../../../../store/facade.ts";

export async function POST(request: Request, { params }: { params: Promise<{ id: string }> }) {
  const address = addressOf(request, (await params).id);
  const sessionId = address && (await hookCaller(request));
  if (!sessionId) return nothing();
  const payload = (await bodyOf(request, 65_536)) ?? {};
  const log = (failure: unknown) => console.error("[ombrisk] session end", failure);
  const end = async () => {
    const session = await store.getSession(sessionId);
    if (!session) return;
    const { goesOn, conversation } = DRIVERS[session.agent].hooks.hear("ended", payload, null) ?? {};
    // It only goes on once it has this answer.
    if (goesOn) followToNext(sessionId).catch(log);
    // Whoever resumed the session meanwhile has given it another token.
    else if (!(await goesOnWithout(session, conversation)) && (await hookCaller(request))) {
      await noteEnded(sessionId, address.hookedId);
    }
  };
  await end().catch(log);
  return nothing();
}
