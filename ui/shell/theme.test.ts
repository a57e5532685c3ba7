import { readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { AGENTS } from "../../server/domain/agents.ts";

type Colour = [number, number, number];

const css = readFileSync(join(import.meta.dirname, "theme.css"), "utf8");

test("every agent has its colour in both themes and in tinted blocks", () => {
  const patterns = readFileSync(join(import.meta.dirname, "patterns.css"), "utf8");
  const isMissing = (agent: string) =>
    css.split(`--${agent}: #`).length < 3 || !patterns.includes(`--agent: var(--${agent})`);
  expect(AGENTS.filter(isMissing)).toEqual([]);
});

function rolesOf(theme: string): (role: string) => Colour {
  const rules = css.split(`[data-theme="${theme}"] {`)[1]!.split("}")[0]!;
  return (role) => {
    const hex = new RegExp(`--${role}: #(\\w\\w)(\\w\\w)(\\w\\w);`).exec(rules)!;
    return [1, 2, 3].map((part) => Number.parseInt(hex[part]!, 16)) as Colour;
  };
}

const mix = (over: Colour, share: number, under: Colour) =>
  over.map((part, i) => part * share + under[i]! * (1 - share)) as Colour;

function luminance(colour: Colour): number {
  const [red, green, blue] = colour.map((part) => {
    const share = part / 255;
    return share <= 0.04045 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4;
  });
  return 0.2126 * red! + 0.7152 * green! + 0.0722 * blue!;
}

function contrast(one: Colour, other: Colour): number {
  const [dark, light] = [luminance(one), luminance(other)].sort((a, b) => a - b);
  return (light! + 0.05) / (dark! + 0.05);
}

test.each(["dark", "light"])("every text reads on every surface of the %s theme", (theme) => {
  const role = rolesOf(theme);
  const white: Colour = [255, 255, 255];
  const texts = ["fg", "fg2", "fg3", "mut", "mut2", "dim", "accent", "danger", ...AGENTS];
  const surfaces = ["bg", "panel", "raised", "hover", "sel", "fill", "strip", "shade"];
  const pairs: [string, Colour, Colour][] = [
    ...texts.flatMap((text) =>
      surfaces.map((surface): [string, Colour, Colour] => [
        `${text} on ${surface}`,
        role(text),
        role(surface),
      ]),
    ),
    ["a typed chip", role("accent"), mix(role("accent"), 0.14, role("raised"))],
    ["a tag", role("fg2"), mix(role("mut"), 0.16, role("panel"))],
    ["a primary button", white, role("accent-strong")],
    ["a primary button under the pointer", white, role("accent-strong").map((part) => part * 1.07) as Colour],
    ["a danger button", role("on-accent"), role("danger")],
    ["today in the calendar", role("on-accent"), role("accent")],
  ];
  const faint = pairs.filter(([, text, surface]) => contrast(text, surface) < 4.5).map(([name]) => name);
  expect(faint).toEqual([]);
});
