import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { createRequire } from "node:module";
import { basename, dirname, join } from "node:path";
import { Data, NtExecutable, NtExecutableResource, Resource } from "resedit";
import manifest from "../package.json" with { type: "json" };
import { runPackage } from "./packages.ts";

// The desktop app runs in a program of the package "electron", which is fetched when it is needed first.

/** Tells whether it is there by now, and says why when it isn't. */
export async function fetchShell(): Promise<boolean> {
  if (process.env.ELECTRON_OVERRIDE_DIST_PATH) return true;
  if (!existsSync(join(import.meta.dirname, "../node_modules/electron/dist"))) {
    console.log("Fetching the program that the app runs in.");
  }
  const { succeeded } = await runPackage(["electron/install.js"], { quiet: true });
  if (!succeeded) {
    console.error(
      "The program that the app runs in couldn't be fetched: the first time, this needs the internet.",
    );
    process.exitCode = 1;
  }
  return succeeded;
}

export const shellFolder = () => dirname(createRequire(import.meta.url)("electron"));

/** Windows shows a program by the name and the icon in its file. Here they are still the shell's. */
export function giveOwnName(file: string, icon: string): void {
  const program = NtExecutable.from(readFileSync(file), { ignoreCert: true });
  const resources = NtExecutableResource.from(program);
  const { entries } = resources;

  const { icons } = Data.IconFile.from(readFileSync(icon));
  for (const { id, lang } of Resource.IconGroupEntry.fromEntries(entries)) {
    const pictures = icons.map(({ data }) => data);
    Resource.IconGroupEntry.replaceIconsForResource(entries, id, lang, pictures);
  }

  const name = "Tavrenly";
  for (const info of Resource.VersionInfo.fromEntries(entries)) {
    for (const language of info.getAllLanguagesForStringValues()) {
      info.setStringValues(language, {
        ...{ ProductName: name, FileDescription: name, CompanyName: name, LegalCopyright: "" },
        ...{ InternalName: name, OriginalFilename: basename(file) },
      });
    }
    info.setFileVersion(manifest.version);
    info.setProductVersion(manifest.version);
    info.outputToResourceEntries(entries);
  }
  resources.outputResource(program);
  writeFileSync(file, Buffer.from(program.generate()));
}
