import { expect, onTestFinished, test, vi } from "vitest";
import { deviceConfig, updateDevice } from "../../device/config.ts";
import { store } from "../../store/facade.ts";
import { freshStart } from "../../store/fresh-start.testing.ts";
import { type DeviceSettings, renameDeviceAction, updateDeviceSettingsAction } from "./computers.ts";

vi.mock("../../agents/tools.ts", async (original) => ({
  ...(await original()),
  checkThisDevice: async () => {},
}));

const update = (given: object) => updateDeviceSettingsAction(given as Partial<DeviceSettings>);

test("this computer's settings change one by one, and a refused one changes nothing", async () => {
  freshStart();
  updateDevice({ name: "Desk", terminal: "wt" });
  const before = { ...deviceConfig() };
  for (const [given, error] of [
    [{ name: "Other", claudeCommand: "" }, "Enter the command that starts the agent, like claude."],
    [{ codexCommand: "codex; rm" }, expect.stringContaining("Use a plain command")],
    [{ claudeCommand: 7 }, expect.stringContaining("Enter the command")],
    [{ terminal: "xterm" }, "Unknown terminal"],
    [{ remoteStart: "always" }, "Unknown setting"],
    [{ remoteCode: "no" }, "Unknown setting"],
  ] as const) {
    expect(await update(given)).toEqual({ ok: false, error });
  }
  expect(deviceConfig()).toEqual(before);

  await update({ name: " \n ", terminal: "cmd", trustFolders: "no", remoteAnswers: true });
  expect(await update({ claudeCommand: " claude --verbose " })).toMatchObject({ message: "Saved" });
  const changed = { terminal: "cmd", remoteAnswers: true, claudeCommand: "claude --verbose" };
  expect(deviceConfig()).toEqual({ ...before, ...changed });

  // The account may have newer ones of the others.
  const send = vi.spyOn(store, "updateDeviceRow").mockResolvedValue();
  onTestFinished(() => send.mockRestore());
  updateDevice({ deviceId: "desk" });
  for (const given of [{ remoteCode: false }, { name: " Attic " }, { terminal: "wt" }]) await update(given);
  expect(send.mock.calls).toEqual([
    ["desk", { remoteCode: false }],
    ["desk", { name: "Attic" }],
  ]);
});

test("without an account only this computer has a name to change", async () => {
  freshStart();
  expect(await renameDeviceAction("", " \t")).toEqual({ ok: false, error: "Give the computer a name" });
  expect(await renameDeviceAction("laptop", "Laptop")).toEqual({
    ok: false,
    error: "Without an account, Tavrenly knows only this computer.",
  });
  expect(await renameDeviceAction("", "  My   desk ")).toMatchObject({ message: "Renamed to My desk" });
  expect(deviceConfig().name).toBe("My desk");
});
