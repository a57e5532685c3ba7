import { authState } from "../../../account/connection.ts";
import { planOwner } from "../../../account/scope.ts";
import { orSilence } from "../../../account/silence.ts";
import { logFailure } from "../../../process/log-failure.ts";
import { followTimeZone } from "../../../process/time-zone.ts";
import { appState } from "../../data/app-state.ts";

export const GET = orSilence(async (request: Request) => {
  followTimeZone(request.headers.get("x-tavrenly-zone"));
  try {
    return Response.json(await appState(), { headers: { "Cache-Control": "no-store" } });
  } catch (failure) {
    // By its name: the framework loads its module more than once.
    if ((failure as Error).name !== "PlanFileLost") throw failure;
    logFailure("reading the state", failure);
    // To open pages it is another version: read again, they say why there is none before somebody goes on writing.
    return Response.json({ owner: planOwner(await authState()) }, { status: 500 });
  }
});
