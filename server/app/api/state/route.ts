import { authState } from "../../../account/connection.ts";
import { errorText } from "../../../device/failures.ts";
import { followTimeZone } from "../../../process/time-zone.ts";
import { appState } from "../../data/app-state.ts";

export async function GET(request: Request) {
  followTimeZone(request.headers.get("x-tavrenly-zone"));
  // Told that nobody is signed in, every open page would go, each time that the service is slow for a moment.
  const doubt = await authState().then(() => null, errorText);
  if (doubt) return new Response(doubt, { status: 503 });
  return Response.json(await appState(), { headers: { "Cache-Control": "no-store" } });
}
