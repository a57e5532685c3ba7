import { safeNext } from "../../account/routing.ts";

/** Where an address asks to go on to, unless that is where everybody goes. */
export function targetOf(next: string | string[] | undefined): string | undefined {
  const target = typeof next === "string" ? safeNext(next) : "/today";
  return target === "/today" ? undefined : target;
}
