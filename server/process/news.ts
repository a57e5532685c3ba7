import { processWide } from "./process-wide.ts";

/** News of a lower room, for upper rooms that it can't import. They begin to listen when the server starts. */
export function news<Told extends unknown[]>(name: string) {
  const listeners = processWide(`news ${name}`, () => new Set<(...told: Told) => unknown>());
  return {
    listen(listener: (...told: Told) => unknown): void {
      listeners.add(listener);
    },
    /** What a listener does, and whether it succeeds, is no matter of whoever tells. */
    tell(...told: Told): void {
      for (const listener of listeners) {
        const listening = async () => listener(...told);
        listening().catch((failure) => console.error(`[ombrisk] after news of ${name}`, failure));
      }
    },
  };
}
