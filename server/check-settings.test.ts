import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { beforeEach, expect, test, vi } from "vitest";
import { checkSettings } from "./check-settings.ts";

const exit = vi.spyOn(process, "exit").mockImplementation(() => undefined as never);
const said = vi.spyOn(console, "error").mockReturnValue();
beforeEach(() => {
  vi.stubEnv("OMBRISK_DB", join(mkdtempSync(join(tmpdir(), "settings-")), "planner.db"));
});

test("a variable with which no page would work ends the start with a sentence that names it", () => {
  const cases: [name: string, value: string, isGood: boolean][] = [
    ["PORT", "4320", true],
    ["PORT", "70000", false],
    ["OMBRISK_PUBLIC_ORIGIN", "http://127.0.0.1:4320", true],
    ["OMBRISK_PUBLIC_ORIGIN", "plan.example.com", false],
    ["OMBRISK_CLOUD_ORIGIN", "", true],
    ["OMBRISK_CLOUD_ORIGIN", "https://", false],
  ];
  for (const [name, value, isGood] of cases) {
    vi.stubEnv(name, value);
    checkSettings();
    expect([name, value, exit.mock.calls.length === 0]).toEqual([name, value, isGood]);
    if (!isGood) expect(said).toHaveBeenLastCalledWith(expect.stringContaining(`${name} is "${value}"`));
    exit.mockClear();
    vi.stubEnv(name, "");
  }
});
