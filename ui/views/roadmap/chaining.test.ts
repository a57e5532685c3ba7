import { expect, test } from "vitest";
import { projectOf } from "../../../server/domain/records.testing.ts";
import { possibleFirsts, possibleFollowers } from "./chaining.ts";

test("no menu offers a project that would close a loop", () => {
  const projects = [
    projectOf("a", { afterProjectId: "b" }),
    projectOf("b", { afterProjectId: "c" }),
    projectOf("c", { afterProjectId: "gone" }),
    projectOf("other"),
    // A loop made elsewhere.
    projectOf("x", { afterProjectId: "y" }),
    projectOf("y", { afterProjectId: "x" }),
  ];
  const offered = (offer: typeof possibleFirsts, id: string) =>
    offer(projects, id)
      .map((project) => project.id)
      .join(" ");
  expect(offered(possibleFirsts, "c")).toBe("other x y");
  expect(offered(possibleFirsts, "a")).toBe("b c other x y");
  expect(offered(possibleFollowers, "a")).toBe("other x y");
  expect(offered(possibleFollowers, "x")).toBe("a b c other");
});
