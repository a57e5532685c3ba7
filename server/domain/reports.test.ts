import { expect, test } from "vitest";
import { criteriaOf, linksOf } from "./reports.ts";

test("a report's criteria and links keep their usable items", () => {
  expect(
    criteriaOf([{ text: "Tests pass", verdict: "met", note: 5 }, { verdict: "met" }, null, "x"]),
  ).toEqual([{ text: "Tests pass", verdict: "met", note: "" }]);
  expect(criteriaOf([{ text: "", verdict: "toString", note: "n" }])).toEqual([
    { text: "", verdict: null, note: "n" },
  ]);
  expect(criteriaOf({ text: "Tests pass" })).toEqual([]);
  expect(
    linksOf([
      { label: " ", url: "HTTPS://x.org" },
      { label: " PR ", url: "http://x.org" },
      { label: "Files", url: "ftp://x.org" },
    ]),
  ).toEqual([
    { label: "HTTPS://x.org", url: "HTTPS://x.org" },
    { label: " PR ", url: "http://x.org" },
  ]);
});
