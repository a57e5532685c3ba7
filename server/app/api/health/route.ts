import { MODE } from "../../../process/mode.ts";
import { proofFor } from "../../guard/window-key.ts";

/**
 * Answers that the server runs. With a nonce in `proof` it also shows that it knows the window key, so that the
 * desktop app can tell its own server from a foreign program on the same port.
 */
export function GET(request: Request) {
  const nonce = new URL(request.url).searchParams.get("proof");
  // Anybody may ask the hosted service, which has no window key and must not make one for them.
  if (nonce === null || MODE === "web") return Response.json({ ok: true });
  return Response.json({ ok: true, proof: proofFor(nonce) });
}
