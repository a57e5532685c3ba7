import { expect, test } from "vitest";
import { checkedModelSelection, modelCatalogOf, modelSelectionOf, modelSelectionProblem } from "./models.ts";

test("a choice is clean or none, and a malformed one is refused", () => {
  const clean = { agent: "claude", model: "opus-5", effort: null, speed: null };
  expect(modelSelectionOf({ agent: "claude", model: "opus-5", extra: 1 })).toEqual(clean);
  expect(modelSelectionOf({ ...clean, model: "m".repeat(120) })).not.toBeNull();
  const malformed = [
    { ...clean, effort: 5 },
    { ...clean, speed: "fast & more" },
    { ...clean, model: "m".repeat(121) },
    { ...clean, model: "-m" },
    { ...clean, agent: "human" },
    "claude",
  ];
  for (const value of malformed) {
    expect(modelSelectionOf(value)).toBeNull();
    expect(() => checkedModelSelection(value)).toThrow("Invalid model settings. Select the model again.");
  }
  expect([checkedModelSelection(null), checkedModelSelection(undefined)]).toEqual([null, null]);
});

test("a model list is kept within its bounds", () => {
  const ids = (count: number) => Array.from({ length: count }, (_, i) => ({ id: `s${i}` }));
  const catalog = modelCatalogOf({
    checkedAt: "2026-03-05T10:00:00Z",
    available: true,
    models: [
      {
        id: "m",
        name: `A\tmodel${"x".repeat(80)}`,
        efforts: ["low", "low", "no way", ...ids(15).map(({ id }) => id)],
        speeds: [{ id: "?" }, ...ids(9)],
      },
      { id: "m", name: "Again" },
      ...ids(60),
    ],
  })!;
  expect(catalog.available).toBe(true);
  expect(catalog.models).toHaveLength(49);
  expect(catalog.models[0]!.name).toBe(`A model${"x".repeat(73)}`);
  expect(catalog.models[0]!.efforts).toEqual(["low", ...ids(11).map(({ id }) => id)]);
  expect(catalog.models[0]!.speeds).toEqual(ids(7).map(({ id }) => ({ id, name: id })));
  expect(modelCatalogOf({ checkedAt: "2026-03-05", available: true, models: [] })?.available).toBe(false);
  expect([modelCatalogOf({ models: ids(1) }), modelCatalogOf(null)]).toEqual([undefined, undefined]);
});

test("a launch is refused with the first thing wrong with its choice", () => {
  const catalog = {
    checkedAt: "",
    available: true,
    models: [{ id: "opus", name: "Opus", efforts: ["high"], speeds: [{ id: "fast", name: "Fast" }] }],
  };
  const choice = { agent: "claude", model: "opus", effort: "high", speed: "fast" };
  const cases: [problem: string, selection: unknown, ...Partial<[string, object | null]>][] = [
    ["none", null, "cloud", null],
    ["none", choice],
    ["Invalid model settings.", { ...choice, effort: 1 }],
    ["The model was selected for another agent.", { ...choice, agent: "codex" }, "cloud"],
    ["Model settings can be applied to terminal sessions.", choice, "desktop"],
    ["Couldn't check this account's models on this computer.", choice, "terminal", null],
    ["Couldn't check this account's models", choice, "terminal", { ...catalog, available: false }],
    ["This model is no longer available", { ...choice, model: "old" }],
    ["This thinking level is no longer available", { ...choice, effort: "low" }],
    ["This speed is no longer available", { ...choice, speed: "slow" }],
  ];
  for (const [problem, selection, surface = "terminal", models = catalog] of cases) {
    const found = modelSelectionProblem(selection, "claude", surface as "terminal", models as typeof catalog);
    expect(found ?? "none").toContain(problem);
  }
});
