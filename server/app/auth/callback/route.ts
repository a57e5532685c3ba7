import { finishRoundTrip } from "../../../account/round-trip.ts";
import { safeNext } from "../../../account/routing.ts";
import { MODE } from "../../../process/mode.ts";

/** Where Google and the links in e-mails send the browser back to. */
export async function GET(request: Request) {
  const { searchParams: query } = new URL(request.url);
  if (MODE === "web" && query.get("native") === "1") return toCompanion(query);
  return new Response(null, { status: 307, headers: { Location: await finishRoundTrip(query) } });
}

/** The companion app began this, and only it can finish it. */
function toCompanion(query: URLSearchParams): Response {
  const handed = new URLSearchParams();
  for (const name of ["code", "via", "error", "error_code"]) {
    const value = query.get(name)?.slice(0, 2048);
    if (value) handed.set(name, value);
  }
  handed.set("next", safeNext(query.get("next")));
  const headers = {
    Location: `/auth/native?${handed}`,
    "Cache-Control": "no-store",
    "Referrer-Policy": "no-referrer",
  };
  return new Response(null, { status: 303, headers });
}
