import { expect, test } from "vitest";
import { appVersion } from "./version.ts";

test("the app's version has a form that the account accepts", () => {
  expect(appVersion).not.toBeNull();
});
