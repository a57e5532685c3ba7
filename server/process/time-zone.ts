import { MODE } from "./mode.ts";

let followed = "";

/**
 * Takes over the time zone in which a window of this computer shows its page: a laptop travels, and its planner isn't
 * started again for that. On Windows the runtime learns of another zone only through this variable, which mustn't stay:
 * programs that agents run would read it in ways of their own.
 */
export function followTimeZone(zone: string | null): void {
  if (!zone || zone === followed || MODE === "web" || process.env.TZ !== undefined) return;
  followed = zone;
  try {
    new Intl.DateTimeFormat("en", { timeZone: zone });
  } catch {
    return;
  }
  process.env.TZ = zone;
  delete process.env.TZ;
}
