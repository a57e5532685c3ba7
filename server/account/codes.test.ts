import { expect, test } from "vitest";
import { codeFreshUntil } from "./codes.ts";
import type { AuthState } from "./connection.ts";

test("a code stays fresh for four minutes after the latest sign-in step that used one", () => {
  const cases: [[method: string, timestamp: number][], number | null][] = [
    [[], null],
    [
      [
        ["password", 9000],
        ["recovery", 9000],
      ],
      null,
    ],
    [
      [
        ["totp", 1000],
        ["mfa/webauthn", 2000],
        ["password", 9000],
      ],
      2_240_000,
    ],
    [[["totp", Number.NaN]], null],
  ];
  for (const [steps, until] of cases) {
    const amr = steps.map(([method, timestamp]) => ({ method, timestamp }));
    expect(codeFreshUntil({ amr } as AuthState)).toBe(until);
  }
  expect(codeFreshUntil(null)).toBeNull();
});
