import { AsyncLocalStorage } from "node:async_hooks";
import { headers } from "next/headers.js";
import { processWide } from "./process-wide.ts";

type BackgroundWork = { goesOn: boolean };

const background = processWide("background-work", () => new AsyncLocalStorage<BackgroundWork>());

/** Does background work as one request: what is read once for each request is read once in it. */
export async function asOneRequest<T>(work: () => Promise<T>): Promise<T> {
  const identity = { goesOn: true };
  try {
    return await background.run(identity, work);
  } finally {
    // Timers that it leaves behind run on for hours, and would go by what was so now.
    identity.goesOn = false;
  }
}

/** The request being answered, as an identity; null for work that no request started. */
async function currentRequest(): Promise<object | null> {
  const work = background.getStore();
  if (work) return work.goesOn ? work : null;
  try {
    // The framework gives the same object to everything that runs for one request: layouts, pages and routes.
    return await headers();
  } catch (error) {
    if (error instanceof Error && error.message.includes("outside a request scope")) return null;
    throw error;
  }
}

/** The name that a page gives to a change: the same when it heard no answer and asks again. */
export async function receiptOfRequest(): Promise<string | null> {
  const request = await currentRequest();
  return request instanceof Headers ? request.get("x-tavrenly-receipt") : null;
}

/**
 * `read`, done once for each request: later calls get the same answer or the same failure, until one asks `anew`.
 * Background work outside of `asOneRequest` reads anew each time. React's `cache` would only hold while a page renders.
 */
export function oncePerRequest<T>(read: () => Promise<T>) {
  const answers = new WeakMap<object, Promise<T>>();
  async function ask(anew: boolean): Promise<T> {
    const request = await currentRequest();
    if (!request) return read();
    const answer = (!anew && answers.get(request)) || read();
    answers.set(request, answer);
    return answer;
  }
  /** The request's answer if it has asked before, else one that is for this caller alone. */
  async function passing(): Promise<T> {
    const request = await currentRequest();
    return (request && answers.get(request)) || read();
  }
  return Object.assign(() => ask(false), { anew: () => ask(true), passing });
}
