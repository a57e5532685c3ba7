import { orSilence } from "../../../../../account/silence.ts";
import { store } from "../../../../../store/facade.ts";
import { pictureHash } from "../../../../../store/records/picture-hash.ts";
import { signInStep } from "../../../../gate.ts";

export const GET = orSilence(async (request: Request, { params }: { params: Promise<{ id: string }> }) => {
  if (await signInStep()) return new Response(null, { status: 401 });
  const picture = await store.areaPicture((await params).id);
  if (!picture) return new Response(null, { status: 404 });
  // An address names one picture, so only the current one may stay in the browser.
  const isCurrent = new URL(request.url).searchParams.get("v") === pictureHash(picture);
  return new Response(Buffer.from(picture, "base64"), {
    headers: {
      "Content-Type": "image/png",
      "Cache-Control": isCurrent ? "private, max-age=31536000, immutable" : "no-store",
    },
  });
});
