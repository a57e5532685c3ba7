import { cpSync, renameSync, rmSync } from "node:fs";
import { createRequire } from "node:module";
import { dirname, join, relative, resolve } from "node:path";
import { APP, buildAppWhenChanged } from "./app.ts";

/** `npm run package`: the program for users, in `dist/Tavrenly`. A folder given holds another shell's program. */
export default async function pack([folder]: string[]) {
  await buildAppWhenChanged();
  const program = join(dirname(APP), "Tavrenly");
  // The package fetches the program when it is asked where it lies.
  const shell = folder ? resolve(folder) : dirname(createRequire(import.meta.url)("electron"));
  rmSync(program, { recursive: true, force: true });
  // Without an app of its own the shell opens this one.
  const unwanted = join(shell, "resources/default_app.asar");
  cpSync(shell, program, { recursive: true, filter: (path) => path !== unwanted });
  for (const ending of ["", ".exe"]) {
    try {
      renameSync(join(program, `electron${ending}`), join(program, `Tavrenly${ending}`));
    } catch {
      // Each system has one of them.
    }
  }
  cpSync(APP, join(program, "resources/app"), { recursive: true });
  console.log(`Tavrenly lies in ${relative(process.cwd(), program)}.`);
}
