import { appState } from "../../server/app/data/app-state.ts";
import { store } from "../../server/store/facade.ts";
import type { Measurements } from "../bench.ts";

const measurements: Measurements = (app) => {
  const answer = (path: string) => async () => (await app.request(path)).text();
  return [
    { name: "what waits for the user", run: appState, least: () => store.stateVersion() },
    { name: "the same for an open window", run: answer("/api/state"), least: answer("/api/health") },
  ];
};

export default measurements;
