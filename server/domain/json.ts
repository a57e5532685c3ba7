/** Reading values that came from outside or from a stored column: nothing is known of their shape. */

/** Damaged JSON reads as null. Anything but text is taken as read already. */
export function readJson(value: unknown): unknown {
  if (typeof value !== "string") return value;
  try {
    return JSON.parse(value);
  } catch {
    return null;
  }
}

export function recordOf(value: unknown): Record<string, unknown> | null {
  return typeof value === "object" && value !== null && !Array.isArray(value)
    ? (value as Record<string, unknown>)
    : null;
}

/** The records among a list's first `most` items. */
export function recordsOf(value: unknown, most?: number): Record<string, unknown>[] {
  if (!Array.isArray(value)) return [];
  return value
    .slice(0, most)
    .map(recordOf)
    .filter((item) => item !== null);
}

/** A number from 0 to `most`; 0 for anything else. */
export function amountOf(value: unknown, most: number): number {
  return Number.isFinite(value) && (value as number) >= 0 ? Math.min(value as number, most) : 0;
}

export const textOf = (value: unknown) => (typeof value === "string" && value ? value : null);

/** In milliseconds that a date can have; 0 if unknown. */
export function timeOf(value: unknown): number {
  const time = typeof value === "string" ? Date.parse(value) : value;
  return typeof time === "number" && Math.abs(time) <= 8.64e15 ? time : 0;
}

export function matches(value: unknown, form: RegExp): value is string {
  return typeof value === "string" && form.test(value);
}

/** What agents and other computers report, made safe to store and to show. */

export const UTC_TIME = /^\d{4}-\d{2}-\d{2}T[\d:.]{8,12}Z$/;
