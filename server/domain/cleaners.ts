/*
 * Turns untrusted values into the short, single-line texts and records that the rest of the
 * program keeps, or refuses them. Cleaners return a usable value, possibly empty, while the
 * functions that name a problem return a sentence, or null when there is none. Preference rows
 * pass through the text cleaners before they become records that can be sorted. Pictures are
 * judged from their encoded header alone, without decoding the image.
 */
import { PREFERENCE_TEXT_MAX, PREFERENCE_TOPIC_MAX, topicOrder } from "./labels.ts";
import { cut, oneLine } from "./text.ts";
import type { Preference, Settings } from "./types.ts";

export const DEFAULT_SETTINGS: Settings = {
  workStart: "09:00",
  workEnd: "17:00",
  lunchStart: "12:30",
  lunchEnd: "13:30",
  workDays: [1, 2, 3, 4, 5],
};

/**
 * `Object.keys` is typed as plain strings, hence the cast. It holds because the defaults are
 * written out here with the keys of `Settings`.
 */
export const SETTING_KEYS = Object.keys(DEFAULT_SETTINGS) as (keyof Settings)[];

/** A Codex cloud environment's label or id. */
export const CODEX_ENV = /^[A-Za-z0-9][A-Za-z0-9 ._/:-]{0,99}$/;

/**
 * Between 1 and 1000 characters must follow the scheme, without whitespace, quotes or angle
 * brackets.
 */
export const SESSION_URL = /^https:\/\/[^\s<>"']{1,1000}$/;

/**
 * One to four groups of digits, then an optional suffix. The pattern alone would admit 60
 * characters, so `appVersionOk` limits the length as well.
 */
const APP_VERSION = /^\d{1,6}(\.\d{1,6}){0,3}([-+][A-Za-z0-9.+-]{1,32})?$/;

export function codexEnvProblem(text: string): string | null {
  if (CODEX_ENV.test(text)) return null;
  return "Use the environment's label or id: letters, digits, spaces and . _ / : - (up to 100 characters).";
}

export function appVersionOk(text: string): boolean {
  return text.length <= 40 && APP_VERSION.test(text);
}

export function cleanDeviceName(name: string): string {
  return oneLine(name, 80);
}

export function cleanDoneWhen(items: readonly string[]): string[] {
  const clean = items.map((item) => cut(item.replace(/\s+/g, " ").trim(), 400)).filter((item) => item !== "");
  // Duplicates go before the limit applies, so repeats don't use up the 50 places. The first of
  // equal items keeps its position.
  return [...new Set(clean)].slice(0, 50);
}

export function cleanPreference(text: unknown): string {
  // Trimmed after the cut too, as a cut just behind a space would leave it at the end.
  return oneLine(text, PREFERENCE_TEXT_MAX).trim();
}

export function cleanTopic(topic: unknown): string {
  return oneLine(topic, PREFERENCE_TOPIC_MAX).trim();
}

/** Null for a row without a topic or a text, which is no preference. */
export function preferenceOf(row: {
  id: unknown;
  topic: unknown;
  text: unknown;
  source: unknown;
  updated_at?: unknown;
}): Preference | null {
  const topic = cleanTopic(row.topic);
  const text = cleanPreference(row.text);
  if (!topic || !text) return null;
  const source = row.source === "agent" ? "agent" : "you";
  return { id: Number(row.id), topic, text, source, updatedAt: String(row.updated_at ?? "") };
}

export function byTopic(a: Preference, b: Preference): number {
  return topicOrder(a.topic, b.topic) || a.id - b.id;
}

/** An area's own picture is a small PNG, kept as base64 text. */
export function areaPictureProblem(picture: string): string | null {
  // Counts base64 characters, not bytes: 32,768 of them hold at most 24,576 bytes.
  if (picture.length > 32_768) return "That picture is too big.";
  const size = pngSize(picture);
  if (!size) return "That isn't a PNG picture.";
  const fits = size.every((side) => side >= 1 && side <= 64);
  return fits ? null : "A picture is 64 pixels wide and high at most.";
}

export function areaPictureOf(value: unknown): string | null {
  return typeof value === "string" && value !== "" && !areaPictureProblem(value) ? value : null;
}

function pngSize(base64: string): [width: number, height: number] | null {
  // Whole groups of four, the right alphabet and padding only at the end: `atob` would throw on
  // malformed text.
  if (base64.length % 4 !== 0 || !/^iVBORw0KGgo[A-Za-z0-9+/]*={0,2}$/.test(base64)) return null;
  // 32 characters decode to 24 bytes, just enough to reach the end of the height.
  const head = atob(base64.slice(0, 32));
  if (head.slice(12, 16) !== "IHDR") return null;
  // Reads four bytes, highest first: 0, 0, 1, 44 gives 300. Bytes past the end count as 0, so a
  // header cut short yields a side that `areaPictureProblem` refuses.
  const number = (at: number) =>
    [0, 1, 2, 3].reduce((sum, i) => sum * 256 + (head.charCodeAt(at + i) || 0), 0);
  return [number(16), number(20)];
}
