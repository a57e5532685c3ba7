import type { SessionAsk } from "../../domain/types.ts";
import type { AskInput } from "../contract.ts";
import { type Columns, pickColumns, type Table } from "./table.ts";

/** What the agent's side gives. */
const GIVEN = {
  sessionId: "session_id",
  deviceId: "device_id",
  kind: "kind",
  tool: "tool",
  text: "text",
  remoteOk: "remote_ok",
  expiresAt: "expires_at",
} satisfies Record<keyof AskInput, string>;

export const ASKS: Table<SessionAsk> = {
  name: "session_asks",
  columns: {
    id: "id",
    ...GIVEN,
    askedAt: "asked_at",
    status: "status",
    answer: "answer",
    answeredAt: "answered_at",
    answeredVia: "answered_via",
  },
  forms: { remoteOk: "flag" },
};

export const askOf = (row: SessionAsk): SessionAsk => ({
  ...row,
  kind: row.kind === "permission" ? "permission" : "question",
});

/** Only the first answer counts, and only while the agent still waits for it. */
export const ANSWERED = "This was answered already, or the agent stopped waiting for it.";

export const newAsk = (input: AskInput): Columns =>
  pickColumns({ ...input, remoteOk: input.remoteOk ?? false }, GIVEN);
