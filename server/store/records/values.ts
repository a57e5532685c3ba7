import { matches, readJson } from "../../domain/json.ts";
import { cut, strings } from "../../domain/text.ts";
import type { Columns } from "./table.ts";

/** Makes the value of one column fit. It takes any value, and undefined for a column that the row lacks. */
type Rule = (value: unknown) => unknown;

const textOf = (value: unknown) => String(value ?? "");

export const text =
  (max: number, instead = ""): Rule =>
  (value) =>
    cut(textOf(value).trim(), max) || instead;

/** With the white space around it. */
export const raw =
  (max: number): Rule =>
  (value) =>
    cut(textOf(value), max);

export const nullable =
  (max: number): Rule =>
  (value) =>
    value === null || value === undefined ? null : cut(String(value), max);

export const match =
  (form: RegExp): Rule =>
  (value) =>
    matches(value, form) ? value : null;

const STAMP = /^\d{4}-\d{2}-\d{2}T\d{2}:\d{2}:\d{2}$/;

export const stamp = match(STAMP);
export const stampOr =
  (instead: string): Rule =>
  (value) =>
    matches(value, STAMP) ? value : instead;

export const oneOf =
  (list: readonly string[], instead: string | null = null): Rule =>
  (value) =>
    list.includes(value as string) ? value : instead;

export const number =
  (min: number, max: number, instead: number): Rule =>
  (value) => {
    const given = value === undefined ? Number.NaN : Number(value);
    return Number.isNaN(given) ? instead : Math.max(min, Math.min(max, Math.round(given)));
  };

export const list =
  (max: number) =>
  (value: unknown): string[] =>
    strings(readJson(value))
      .slice(0, 50)
      .map((item) => cut(item, max));

/** Some of the row's columns, each by its rule. */
export const byRules = (rules: Record<string, Rule>, row: Columns): Columns =>
  Object.fromEntries(Object.entries(rules).map(([column, rule]) => [column, rule(row[column])]));
