import { type NextRequest, NextResponse } from "next/server";
import { guardDesktop } from "./app/guard/desktop.ts";
import { guardWeb } from "./app/guard/web.ts";
import { MODE } from "./process/mode.ts";

/** The framework cuts off what is longer, and then nothing could read it. */
const MOST_BYTES = 10 * 2 ** 20;

export async function proxy(request: NextRequest) {
  const verdict = MODE === "web" ? await hosted(request) : guardDesktop(request);
  if ("answer" in verdict) return verdict.answer;
  const isTooLong = Number(request.headers.get("content-length")) > MOST_BYTES;
  const response = isTooLong
    ? NextResponse.json({ error: "That is too long to be saved." }, { status: 413 })
    : NextResponse.next({ request: { headers: verdict.pass.request } });
  for (const [name, value] of verdict.pass.response) response.headers.set(name, value);
  for (const cookie of verdict.pass.cookies) response.cookies.set(cookie);
  // By it a page that goes knows that its tab gets another one.
  const isPage = request.headers.get("accept")?.includes("text/html");
  if (isPage) response.cookies.set("tn_page", String(Date.now()), { sameSite: "strict" });
  return response;
}

async function hosted(request: Request) {
  // The desktop's requests need nothing of it.
  const { readWebSession } = await import("./account/web-client.ts");
  return guardWeb(request, readWebSession);
}

// Static files pass by: a browser asks for some of them without any cookie.
export const config = {
  matcher: "/((?!_next/static/|_next/image|favicon\\.ico|brand/|sw\\.js$|manifest\\.webmanifest$).*)",
};
