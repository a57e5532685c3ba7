import { authState } from "../../../account/connection.ts";
import { MODE } from "../../../process/mode.ts";
import { followTimeZone } from "../../../process/time-zone.ts";
import { appState } from "../../data/app-state.ts";

export async function GET(request: Request) {
  followTimeZone(request.headers.get("x-tavrenly-zone"));
  if (await isInDoubt()) return new Response(null, { status: 503 });
  return Response.json(await appState(), { headers: { "Cache-Control": "no-store" } });
}

/** Told that nobody is signed in, every open page would go, each time that the service is slow for a moment. */
async function isInDoubt(): Promise<boolean> {
  if (MODE === "desktop" || (await authState())) return false;
  const { verifiedSignIn } = await import("../../../account/web-client.ts");
  return verifiedSignIn().then(
    (signIn) => signIn !== null,
    () => true,
  );
}
