import { mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { Data, NtExecutable, NtExecutableResource, Resource } from "resedit";
import { expect, test } from "vitest";
import { giveOwnName } from "./shell-program.ts";

const icon = join(import.meta.dirname, "../desktop/icon.ico");

test("Windows shows the packaged program by its own name and icon", () => {
  const file = join(mkdtempSync(join(tmpdir(), "program-")), "Tavrenly.exe");
  const shell = NtExecutable.createEmpty();
  const before = NtExecutableResource.from(shell);
  const language = { lang: 1033, codepage: 1200 };
  const values = { ProductName: "Electron", FileDescription: "Electron" };
  Resource.VersionInfo.create(1033, {}, [{ ...language, values }]).outputToResourceEntries(before.entries);
  const small = Data.IconFile.from(readFileSync(icon)).icons.slice(-1);
  Resource.IconGroupEntry.replaceIconsForResource(
    before.entries,
    1,
    1033,
    small.map(({ data }) => data),
  );
  before.outputResource(shell);
  writeFileSync(file, Buffer.from(shell.generate()));

  giveOwnName(file, icon);
  const { entries } = NtExecutableResource.from(NtExecutable.from(readFileSync(file)));
  const [info] = Resource.VersionInfo.fromEntries(entries);
  expect(info!.getStringValues(language)).toMatchObject({
    ProductName: "Tavrenly",
    FileDescription: "Tavrenly",
  });
  expect(Resource.IconGroupEntry.fromEntries(entries).map(({ icons }) => icons.length > 1)).toEqual([true]);
});
