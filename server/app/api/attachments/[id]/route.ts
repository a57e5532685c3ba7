import { readFile } from "node:fs/promises";
import { orSilence } from "../../../../account/silence.ts";
import { attachmentPath } from "../../../../device/images.ts";
import { store } from "../../../../store/facade.ts";
import { signInStep } from "../../../gate.ts";

/** An image that an agent attached, from the computer that holds its file. */
export const GET = orSilence(async (_request: Request, { params }: { params: Promise<{ id: string }> }) => {
  if (await signInStep()) return new Response(null, { status: 401 });
  const image = await store.attachmentFile((await params).id);
  const bytes = image?.here ? await readFile(attachmentPath(image.file)).catch(() => null) : null;
  if (!image || !bytes) return new Response(null, { status: 404 });
  // An image never changes under its id.
  return new Response(bytes, {
    headers: { "Content-Type": image.mime, "Cache-Control": "private, max-age=31536000, immutable" },
  });
});
