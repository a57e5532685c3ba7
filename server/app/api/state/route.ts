import { isSilence, orSilence } from "../../../account/silence.ts";
import { errorText } from "../../../device/failures.ts";
import { logFailure } from "../../../process/log-failure.ts";
import { followTimeZone } from "../../../process/time-zone.ts";
import { appState } from "../../data/app-state.ts";

export const GET = orSilence(async (request: Request) => {
  followTimeZone(request.headers.get("x-tavrenly-zone"));
  try {
    return Response.json(await appState(), { headers: { "Cache-Control": "no-store" } });
  } catch (failure) {
    if (isSilence(failure)) throw failure;
    logFailure("reading the state", failure);
    return new Response(errorText(failure), { status: 500 });
  }
});
