import { spawnSync } from "node:child_process";
import {
  copyFileSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { isPrivate } from "./private.testing.ts";
import {
  encryptedAtRest,
  readSecureJson,
  removeFile,
  removeLeftovers,
  removeUnfinished,
  writeSecureJson,
} from "./protected-files.ts";

vi.mock("node:fs", async (original) => {
  const fs = await original<typeof import("node:fs")>();
  return { ...fs, readFileSync: vi.fn(fs.readFileSync), renameSync: vi.fn(fs.renameSync) };
});

const KEY = Buffer.alloc(32, 7).toString("base64");
const value = { token: "zażółć", folders: { a: "/code" } };

const newFile = () => join(mkdtempSync(join(tmpdir(), "protected-")), "data", "device.json");
const giveKey = (key: string) => vi.stubEnv("OMBRISK_DATA_KEY", key);
const namesBeside = (path: string) => readdirSync(dirname(path)).sort();

afterEach(() => vi.unstubAllEnvs());

test("without a key the file is plain, and only its owner can read it", () => {
  const path = newFile();
  expect(readSecureJson(path)).toBeNull();
  writeSecureJson(path, value);
  expect(readFileSync(path, "utf8")).toBe(JSON.stringify(value));
  expect(readSecureJson(path)).toEqual(value);
  expect([isPrivate(path), isPrivate(dirname(path))]).toEqual([true, true]);
  expect(namesBeside(path)).toEqual(["device.json"]);
  removeFile(path);
  removeFile(path);
  expect(readSecureJson(path)).toBeNull();
});

test("with a key the file is sealed anew at each write and opens only under its own name", () => {
  const path = newFile();
  giveKey(KEY);
  writeSecureJson(path, value);
  const text = readFileSync(path, "utf8");
  const [, body = ""] = /^tavrenly-encrypted-v1:([\w+/]+=*)$/.exec(text) ?? [];
  expect(Buffer.from(body, "base64")).toHaveLength(28 + Buffer.byteLength(JSON.stringify(value)));
  writeSecureJson(path, value);
  expect(readFileSync(path, "utf8")).not.toBe(text);
  expect(readSecureJson(path)).toEqual(value);

  const copy = join(dirname(path), "session.json");
  copyFileSync(path, copy);
  expect(readSecureJson(copy)).toBeNull();
  expect(namesBeside(path)).toEqual([
    "device.json",
    expect.stringMatching(/^session\.json\.unreadable-\d{13}$/),
  ]);
});

test("a plain file found under a key, and one too short to hold a seal, are set aside whole", () => {
  const path = newFile();
  writeSecureJson(path, value);
  giveKey(KEY);
  expect(readSecureJson(path)).toBeNull();
  const [aside = ""] = namesBeside(path);
  expect(aside).toMatch(/^device\.json\.unencrypted-\d{13}$/);
  expect(readFileSync(join(dirname(path), aside), "utf8")).toBe(JSON.stringify(value));

  writeFileSync(path, `tavrenly-encrypted-v1:${Buffer.alloc(16).toString("base64")}`);
  expect(readSecureJson(path)).toBeNull();
  expect(namesBeside(path)).toHaveLength(2);
});

test("a key of another length is none: an encrypted file then fails to open and stays", () => {
  const path = newFile();
  giveKey(KEY);
  writeSecureJson(path, value);
  for (const length of [0, 31, 33]) {
    giveKey(Buffer.alloc(length, 7).toString("base64"));
    expect(encryptedAtRest()).toBe(false);
    expect(() => readSecureJson(path)).toThrow(
      "device.json is encrypted and only the Tavrenly desktop app can open it.",
    );
  }
  vi.stubEnv("OMBRISK_UI_SECRET", "given by the desktop app");
  expect(() => readSecureJson(path)).toThrow("this computer's keychain isn't available");
  giveKey(KEY);
  expect(readSecureJson(path)).toEqual(value);
});

test("a file that can't be read just now is a failure, not a missing file", () => {
  const path = newFile();
  mkdirSync(path, { recursive: true });
  expect(() => readSecureJson(path)).toThrow("EISDIR");
  expect(namesBeside(path)).toEqual(["device.json"]);
});

test("a file that another program holds doesn't keep the others from going", () => {
  const path = newFile();
  const held = `${path}.held`;
  // As little to be removed as a file that is open elsewhere on Windows.
  mkdirSync(held, { recursive: true });
  writeFileSync(path, "");
  const log = vi.spyOn(console, "error").mockReturnValue();
  removeLeftovers([held, path]);
  expect(namesBeside(path)).toEqual(["device.json.held"]);
  expect(log).toHaveBeenCalledOnce();
});

test("a file that a virus scanner looks at is read and replaced a moment later", () => {
  const path = newFile();
  writeSecureJson(path, value);
  const refuse = (code: string) => () => {
    throw Object.assign(new Error("held"), { code });
  };
  vi.mocked(readFileSync).mockImplementationOnce(refuse("EBUSY"));
  expect(readSecureJson(path)).toEqual(value);
  vi.mocked(renameSync).mockImplementationOnce(refuse("EPERM"));
  writeSecureJson(path, { new: true });
  expect(readSecureJson(path)).toEqual({ new: true });
  expect(namesBeside(path)).toEqual(["device.json"]);
});

test("what a killed server had begun to write goes, another server's work doesn't", () => {
  const folder = mkdtempSync(join(tmpdir(), "files-"));
  const { pid: ended } = spawnSync(process.execPath, ["-e", ""]);
  const names = [`a.${ended}.tmp`, `a.${ended}.tmp-journal`, `b.${process.pid}.tmp`];
  names.push(`c.${process.ppid}.tmp`, "d.tmp", "device.json");
  for (const name of names) writeFileSync(join(folder, name), "");
  removeUnfinished(folder);
  removeUnfinished(join(folder, "none"));
  expect(readdirSync(folder)).toEqual(names.slice(3));
});

test("a file that can't be written leaves nothing half written beside it", () => {
  const folder = mkdtempSync(join(tmpdir(), "files-"));
  mkdirSync(join(folder, "device.json", "in the way"), { recursive: true });
  expect(() => writeSecureJson(join(folder, "device.json"), {})).toThrow();
  expect(readdirSync(folder)).toEqual(["device.json"]);
});
