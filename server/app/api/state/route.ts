import { orSilence } from "../../../account/silence.ts";
import { followTimeZone } from "../../../process/time-zone.ts";
import { appState } from "../../data/app-state.ts";

export const GET = orSilence(async (request: Request) => {
  followTimeZone(request.headers.get("x-tavrenly-zone"));
  return Response.json(await appState(), { headers: { "Cache-Control": "no-store" } });
});
