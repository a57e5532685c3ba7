import { readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { ATTENTION_KINDS } from "../domain/attention.ts";
import { PUSH_ENDPOINT, pushWords } from "./push.ts";

const task = { key: "WRK-12", title: "Tidy\n up" };

test.each([
  ["permission", undefined, "WRK-12 asks for your permission"],
  ["question", undefined, "WRK-12 has a question for you"],
  ["input", undefined, "WRK-12 has a question for you"],
  ["waiting", undefined, "WRK-12 is waiting for you"],
  ["limit", undefined, "WRK-12 stopped at a usage limit"],
  ["setup", undefined, "WRK-12 · Check agent startup"],
  ["finished", undefined, "WRK-12 is finished"],
  ["finished", "partial", "WRK-12 is partly done"],
  ["finished", "blocked", "WRK-12 is blocked"],
] as const)("%s (%s): %s", (kind, outcome, title) => {
  expect(pushWords(task, kind, " now ", outcome)).toEqual({ title, body: "Tidy up · now" });
});

test("a Polish browser has words of its own for every title", () => {
  const worker = readFileSync(join(import.meta.dirname, "../public/sw.js"), "utf8");
  const titles = [
    ...ATTENTION_KINDS.map((kind) => pushWords(task, kind, "").title),
    ...(["done", "partial", "blocked"] as const).map(
      (outcome) => pushWords(task, "finished", "", outcome).title,
    ),
  ];
  const endings = titles.map((title) => title.replace(/^WRK-12 (· )?/, ""));
  expect(endings.filter((ending) => !worker.includes(`"${ending}": "`))).toEqual([]);
});

test("a long text is cut, and a task that is gone isn't named", () => {
  const { title, body } = pushWords(null, "waiting", `${"a".repeat(239)} ${"b".repeat(60)}`);
  expect([title, body]).toEqual(["A session is waiting for you", `${"a".repeat(239)}…`]);
});

test("messages go to the browsers' push services only", () => {
  const services = [
    "https://fcm.googleapis.com/fcm/send/a:b-c_d",
    "https://updates.push.services.mozilla.com/wpush/v2/a",
    "https://web.push.apple.com/Qa",
    "https://wns2-by3p.notify.windows.com/w/?token=a%2b",
  ];
  const others = [
    "http://fcm.googleapis.com/a",
    "https://fcm.googleapis.com/",
    "https://fcm.googleapis.com:444/a",
    "https://fcm.googleapis.com@example.org/a",
    "https://push.apple.com.example.org/a",
    "https://evilpush.apple.com.example.org/push.apple.com/a",
    "https://web.push.apple.com/a\n",
    "https://xnotify.windows.com/a",
  ];
  expect([...services, ...others].filter((address) => PUSH_ENDPOINT.test(address))).toEqual(services);
});
