import { expect, test } from "vitest";
import { deviceOf, projectOf } from "../../server/domain/records.testing.ts";
import { createTranslator } from "../../server/domain/translate.ts";
import { computerNote, projectsOn, startsOn } from "./area-computers.ts";

const t = createTranslator("en");
const none = { cli: null, app: null, mcp: "missing", login: { state: "unknown" } } as const;
const cli = { ...none, cli: { version: "2" } };
const app = { ...none, app: { version: null } };

test("an area's panel offers the agents of a computer, or says why there are none", () => {
  const both = deviceOf("atlas", {
    checkedAt: "now",
    agents: { claude: { ...cli, app: app.app }, codex: cli },
  });
  expect(startsOn(both, t)).toMatchObject([
    { agent: "claude", runIn: "terminal", label: "Claude Code" },
    { agent: "claude", runIn: "desktop", label: "Claude app", hint: "Not connected" },
    { agent: "codex", runIn: "terminal", label: "Codex" },
  ]);
  const off = { ...both, remoteStart: "off" } as const;
  expect([computerNote(both, false, t), computerNote(off, true, t)]).toEqual([null, null]);
  expect(computerNote(off, false, t)).toBe("Refuses starts from other computers");
  expect(computerNote({ ...off, checkedAt: null }, false, t)).toBe("Agents not checked yet");
  expect(computerNote(deviceOf("atlas", { checkedAt: "now" }), true, t)).toBe("No agents found");
});

test("a project lives where it is bound to, worked on or has its folder", () => {
  const projects = [
    projectOf("bound", { deviceId: "atlas", folder: "/code/bound" }),
    projectOf("loose"),
    projectOf("worked on"),
  ];
  const working = { projectId: "worked on" } as ReturnType<typeof deviceOf>["otherSessions"][number];
  const on = (id: string, local: boolean, otherSessions = [working]) =>
    projectsOn(deviceOf(id, { otherSessions }), local, projects).map((project) => project.id);
  expect(on("atlas", false)).toEqual(["bound", "worked on"]);
  expect(on("", true, [])).toEqual(["bound"]);
  expect(on("", false, [])).toEqual([]);
});
