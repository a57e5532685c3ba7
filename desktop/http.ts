import { createHmac, randomBytes } from "node:crypto";
import { recordOf } from "../server/domain/json.ts";
import type { Desktop } from "./state.ts";

export const PORT = 4319;
export const ORIGIN = `http://127.0.0.1:${PORT}`;

/** What the server answers, or null: whoever asks tries again in a moment. */
async function answerTo(path: string, request: RequestInit = {}, patience = 1500): Promise<unknown> {
  try {
    const response = await fetch(ORIGIN + path, {
      ...request,
      redirect: "error",
      signal: AbortSignal.timeout(patience),
    });
    return response.status === 200 ? (await response.json()) || null : null;
  } catch {
    return null;
  }
}

/** Asks as the planner's own window. Before the server has proved itself, another program would get the key. */
export const getJson = async (
  { serverReady, windowKey }: Desktop,
  path: string,
  patience?: number,
): Promise<unknown> =>
  serverReady ? answerTo(path, { headers: { "x-tavrenly-ui": windowKey } }, patience) : null;

export const postJson = async (
  { serverReady, windowKey }: Desktop,
  path: string,
  body: object,
): Promise<unknown> => {
  const headers = { "x-tavrenly-ui": windowKey, "content-type": "application/json" };
  return serverReady ? answerTo(path, { method: "POST", headers, body: JSON.stringify(body) }, 10_000) : null;
};

export const somebodyAnswers = async (): Promise<boolean> => (await answerTo("/api/health")) !== null;

/** Whether the server that answers was started in this run: only that one knows the window key. */
export async function isOurServer(windowKey: string): Promise<boolean> {
  const nonce = randomBytes(16).toString("hex");
  const proof = createHmac("sha256", windowKey).update(nonce).digest("hex");
  return recordOf(await answerTo(`/api/health?proof=${nonce}`))?.proof === proof;
}
