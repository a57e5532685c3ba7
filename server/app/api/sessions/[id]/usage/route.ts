import { gunzipSync } from "node:zlib";
import { authorizeUsage } from "../../../../../sessions/authorize.ts";
import { addressOf, hookCaller } from "../../../../../sessions/hook-request.ts";
import { recordUsage } from "../../../../../sessions/telemetry.ts";

const MOST_BYTES = 2_097_152;

/** Takes what an agent exports of its use. It hears of no failure, as it could only try again. */
export async function POST(request: Request, { params }: { params: Promise<{ id: string }> }) {
  const address = addressOf(request, (await params).id);
  if (!address) return new Response(null, { status: 400 });
  try {
    const sessionId = await hookCaller(request, authorizeUsage);
    if (sessionId) await recordUsage(sessionId, await metricsOf(request), address.cli);
  } catch (failure) {
    if (!isUnreadable(failure)) console.error("[ombrisk] session usage", failure);
  }
  return Response.json({});
}

async function metricsOf(request: Request): Promise<unknown> {
  const header = (name: string) => request.headers.get(name)?.toLowerCase() ?? "";
  if (!header("content-type").includes("json") || Number(header("content-length")) > MOST_BYTES) return null;
  const body = await bodyOf(request);
  if (!body) return null;
  const isPacked = header("content-encoding").includes("gzip");
  return JSON.parse((isPacked ? gunzipSync(body, { maxOutputLength: MOST_BYTES }) : body).toString("utf8"));
}

/** Null for a body that is too long, whatever its headers said. */
async function bodyOf(request: Request): Promise<Buffer | null> {
  const parts: Uint8Array[] = [];
  let size = 0;
  for await (const part of request.body ?? []) {
    size += part.length;
    if (size > MOST_BYTES) return null;
    parts.push(part);
  }
  return Buffer.concat(parts);
}

/** Broken JSON, or a small body that unpacks to a huge one. */
const isUnreadable = (failure: unknown) => {
  const { name, code } = failure as NodeJS.ErrnoException;
  return name === "SyntaxError" || code === "ERR_BUFFER_TOO_LARGE";
};
