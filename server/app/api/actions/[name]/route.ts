import { computerAccessProblem } from "../../../../account/connection.ts";
import { isNotSignedIn } from "../../../../account/not-signed-in.ts";
import { isSilence } from "../../../../account/silence.ts";
import { errorText } from "../../../../device/failures.ts";
import type { ActionResult } from "../../../../domain/types.ts";
import { processWide } from "../../../../process/process-wide.ts";
import { PLAN_REPLACED } from "../../../../store/outdated.ts";
import { planInWindow } from "../../../../store/whole-plan/plan-in-use.ts";
import { guardAction, refreshAndAnswer, refuse, requireDesktopWindow } from "../../../actions/guard.ts";
import { CONTROLS_COMPUTERS, NEEDS_NO_SIGN_IN, plannerActions } from "../../../actions/index.ts";

type Action = (...given: unknown[]) => Promise<unknown>;

/** By this cookie the browser knows what was done for a page that is gone. The desktop app may stay closed for days. */
const RECEIPT = /^tn_saved_\w+$/;
const WEEK = 7 * 24 * 60 * 60;

/** The latest answers by receipt: a page may ask again while the call of the one before is still on its way. */
const answers = processWide("answers by receipt", () => new Map<string, Promise<unknown>>());
const MOST_ANSWERS = 100;

/** Does it, unless the same was asked before and didn't fail. */
async function once(receipt: string | undefined, act: () => Promise<unknown>): Promise<unknown> {
  if (!receipt) return act();
  const answer = answers.get(receipt) ?? act();
  answers.set(receipt, answer);
  if (answers.size > MOST_ANSWERS) answers.delete(answers.keys().next().value!);
  const result = await answer.catch(() => null);
  if (!(result as Partial<ActionResult> | null)?.ok) answers.delete(receipt);
  return answer;
}

const fail = (status: number, error: string) => Response.json({ error }, { status });

/** A page of another origin can send a form here with the user's cookies, but neither JSON nor this origin. */
function isOwnPage(headers: Headers): boolean {
  const origin = headers.get("origin") ?? "";
  return URL.canParse(origin) && new URL(origin).host === headers.get("host");
}

export async function POST(request: Request, { params }: { params: Promise<{ name: string }> }) {
  if (!isOwnPage(request.headers)) return fail(403, "Only Tavrenly's own window can do that.");
  if (!request.headers.get("content-type")?.startsWith("application/json")) return fail(415, "Send JSON.");

  // Positions and meanings of arguments may have changed since an older page was loaded.
  const build = request.headers.get("x-tavrenly-build");
  if (build && build !== process.env.TAVRENLY_BUILD) return fail(409, "This page is older than the server.");

  const { name } = await params;
  if (!Object.hasOwn(plannerActions, name)) return fail(404, "There is no such action.");
  const action = (plannerActions as Record<string, Action>)[name]!;
  const given: unknown = await request.json().catch(() => null);
  if (!Array.isArray(given)) return fail(400, "Send the arguments as a list.");

  try {
    if (NEEDS_NO_SIGN_IN.has(name)) await requireDesktopWindow();
    else {
      await guardAction();
      // The records that this page shows are gone, and others may have their numbers.
      const plan = request.headers.get("x-tavrenly-plan");
      if (plan && plan !== (await planInWindow())) {
        return Response.json({ error: PLAN_REPLACED, refresh: true }, { status: 412 });
      }
    }
    const access = CONTROLS_COMPUTERS.has(name) && (await computerAccessProblem());
    if (access) return Response.json(refuse(access));

    const receipt = RECEIPT.exec(request.headers.get("x-tavrenly-receipt") ?? "")?.[0];
    if (receipt && request.headers.get("cookie")?.includes(receipt)) return Response.json(refreshAndAnswer());
    const answer = (await once(receipt, () => action(...given))) ?? null;
    const isDone = receipt && (answer as Partial<ActionResult> | null)?.ok;
    const cookie = `${receipt}=1; Path=/; Max-Age=${WEEK}; SameSite=Strict`;
    return Response.json(answer, isDone ? { headers: { "Set-Cookie": cookie } } : {});
  } catch (failure) {
    const why = errorText(failure);
    // The page sends again what the account didn't refuse.
    if (isSilence(failure)) return fail(503, why);
    if (isNotSignedIn(failure)) return fail(401, why);
    console.error(`[ombrisk] ${name} failed`, failure);
    return fail(500, why);
  }
}
