import { orSilence } from "../../../../account/silence.ts";
import { readJson } from "../../../../domain/json.ts";
import { MODE } from "../../../../process/mode.ts";
import { isUiKey, UI_HEADER } from "../../../guard/window-key.ts";
import { exchangeNotes, exchangeSchema, noteScope, openTasks } from "../../../notes/exchange.ts";

const LONGEST = 24_000;

const refused = (status: number) => new Response(null, { status });

/** The desktop app's own process. A page names its origin, and has the key only in a cookie. */
const isDesktop = ({ headers }: Request) =>
  MODE === "desktop" && !headers.has("origin") && isUiKey(headers.get(UI_HEADER));

/** Whose notes this computer shows, and unless only that is asked, the tasks for them. */
export const GET = orSilence(async (request: Request) => {
  if (!isDesktop(request)) return refused(403);
  const scope = await noteScope();
  const onlyScope = new URL(request.url).searchParams.get("scope") === "1";
  const answer = onlyScope ? { scope } : { scope, tasks: scope === null ? [] : await openTasks() };
  return Response.json(answer, { headers: { "Cache-Control": "no-store" } });
});

export const POST = orSilence(async (request: Request) => {
  if (!isDesktop(request)) return refused(403);
  if (Number(request.headers.get("content-length")) > LONGEST) return refused(413);
  const body = await request.text();
  if (body.length > LONGEST) return refused(413);
  const told = exchangeSchema.safeParse(readJson(body));
  return told.success ? Response.json(await exchangeNotes(told.data)) : refused(400);
});
