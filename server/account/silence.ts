import { errorText } from "../device/failures.ts";
import { UNVERIFIED } from "./not-signed-in.ts";
import { NO_ANSWER } from "./refusals.ts";

/** Whether the account gave no answer: what was asked may well succeed later. */
export const isSilence = (failure: unknown) =>
  failure instanceof Error && [UNVERIFIED, NO_ANSWER].includes(failure.message);

/**
 * A route that says so when the account gives no answer, in plain text: an open page would take JSON for news, and an
 * agent reads nothing else.
 */
export const orSilence =
  <Given extends unknown[]>(answer: (...given: Given) => Promise<Response>) =>
  (...given: Given): Promise<Response> =>
    answer(...given).catch((failure) => {
      if (!isSilence(failure)) throw failure;
      return new Response(errorText(failure), { status: 503 });
    });
