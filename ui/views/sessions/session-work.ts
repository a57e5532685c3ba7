import type { SessionWork } from "../../../server/app/data/sessions.ts";
import { lookUps, useFound } from "../../shell/look-ups.ts";

const works = lookUps<string, SessionWork>((sessionId) => `/api/sessions/${sessionId}/work`);

export const lookUpSessionWork = works.lookUp;

/** Null until the first answer is there. */
export const useSessionWork = (sessionId: string, version: number) => useFound(works, sessionId, version);
