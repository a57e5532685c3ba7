import { existsSync, mkdtempSync, readFileSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { beforeEach, expect, test, vi } from "vitest";
import { processWide } from "../process/process-wide.ts";
import { setProjectFolder } from "./bindings.ts";
import {
  agentCommandFor,
  commandProblem,
  type DeviceConfig,
  deviceChanges,
  deviceConfig,
  deviceFor,
  lastingOwnerToken,
  updateDevice,
} from "./config.ts";
import { principalFor, rotateOwnerToken } from "./tokens.ts";

let folder = "";
const file = () => join(folder, "device.json");
const stored = () => JSON.parse(readFileSync(file(), "utf8")) as DeviceConfig;

/** Every write replaces the file, so it gets another inode. */
const writes = (work: () => void) => {
  const before = statSync(file()).ino;
  work();
  return statSync(file()).ino !== before;
};

function startServer() {
  processWide("device-config", () => ({ config: null as DeviceConfig | null })).config = null;
}

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "config-"));
  process.env.OMBRISK_DB = join(folder, "ombrisk.db");
  startServer();
});

test("the owner token lasts from the first write on, or once somebody has it, and stored fields win over defaults", () => {
  const { ownerToken } = deviceConfig();
  expect(ownerToken).toMatch(/^tn_[\w-]{43}$/);
  expect(existsSync(file())).toBe(false);
  startServer();
  expect(deviceConfig().ownerToken).not.toBe(ownerToken);

  const given = lastingOwnerToken();
  startServer();
  expect(deviceConfig().ownerToken).toBe(given);

  const written = updateDevice({ terminal: "cmd" });
  startServer();
  expect(deviceConfig()).toEqual(written);
  expect(deviceConfig()).toMatchObject({ terminal: "cmd", remoteStart: "ask", withoutAccount: false });
});

test("two servers on one folder keep what the other one changed, and go by it at once", async () => {
  const held = processWide("device-config", () => ({}));
  const servers = [{ ...held }, { ...held }];
  const inServer = async <T>(number: number, work: () => T): Promise<T> => {
    Object.assign(held, servers[number]);
    const answer = work();
    servers[number] = { ...held };
    return answer;
  };
  for (let turn = 0; turn < 50; turn++) {
    await inServer(turn % 2, () => setProjectFolder(`project-${turn}`, folder));
  }
  expect(Object.keys(stored().folders)).toHaveLength(50);
  const shown = await inServer(0, deviceChanges);
  const renewed = await inServer(1, rotateOwnerToken);
  expect(await inServer(0, () => principalFor(renewed))).toEqual({ kind: "owner" });
  expect(await inServer(0, deviceChanges), "its pages hear of it").toBeGreaterThan(shown);
  const before = deviceConfig().folders;
  updateDevice({ terminal: "cmd" });
  expect(deviceConfig().folders, "unchanged").toBe(before);
});

test("the first account takes the record over, another one starts afresh with this computer's habits", () => {
  setProjectFolder("shop", folder);
  updateDevice({ name: "Desk", terminal: "cmd", remoteAnswers: true, remoteStart: "auto", deviceId: "old" });
  const { ownerToken } = deviceConfig();
  expect(deviceFor("ann")).toMatchObject({
    userId: "ann",
    deviceId: null,
    ownerToken,
    folders: { shop: folder },
  });
  expect(writes(() => deviceFor("ann"))).toBe(false);

  const next = deviceFor("bob");
  expect(next).toMatchObject({ userId: "bob", name: "Desk", terminal: "cmd", remoteAnswers: true });
  expect(next).toMatchObject({ remoteStart: "ask", folders: {} });
  expect(next.ownerToken).not.toBe(ownerToken);
  expect(stored()).toEqual(next);
});

test("an agent's command is refused with the first thing that is wrong with it", () => {
  const plain = "Use a plain command with its options; & | < > ^ % ! ` $ ; and brackets aren't allowed.";
  const cases: [string, string | null][] = [
    ["  ", "Enter the command that starts the agent, like claude."],
    ["|".repeat(301), "That command is too long."],
    ["claude | tee log", plain],
    ["claude\nrm", plain],
    ["claude (x)", plain],
    [' "C:\\Program Files\\claude.exe" --verbose ', null],
  ];
  for (const [command, problem] of cases) expect(commandProblem(command), command).toBe(problem);

  updateDevice({ claudeCommand: " claude --verbose ", codexCommand: "codex | tee log" });
  expect(agentCommandFor("claude")).toBe("claude --verbose");
  expect(agentCommandFor("codex")).toBe("codex");
});

test("a hosted server writes no record, which all its visitors would share", async () => {
  vi.stubEnv("OMBRISK_MODE", "web");
  vi.resetModules();
  const hosted = await import("./config.ts");
  const changes = [() => hosted.updateDevice({ name: "Mine" }), () => hosted.updateDeviceAtOnce(() => null)];
  for (const change of changes) expect(change).toThrow("A hosted server keeps nothing");
  expect(existsSync(file())).toBe(false);
});
