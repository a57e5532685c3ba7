import { expect, test } from "vitest";
import { toastOf } from "./action.ts";

test("an answer becomes one toast: its error, else its message, else the caller's text", () => {
  const failed = { text: "Something went wrong", kind: "error" };
  expect([
    toastOf({ ok: false, error: "Task not found", message: "Saved" }, "Done"),
    toastOf({ ok: false }, "Done"),
    toastOf({ ok: true, message: "Saved" }, "Done"),
    toastOf({ message: "" }, "Done"),
    toastOf(undefined, "Done"),
    toastOf({ ok: true }),
  ]).toEqual([
    { text: "Task not found", kind: "error" },
    failed,
    { text: "Saved", kind: "info" },
    { text: "Done", kind: "info" },
    { text: "Done", kind: "info" },
    null,
  ]);
});
