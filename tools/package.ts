import { cpSync, existsSync, renameSync, rmSync } from "node:fs";
import { createRequire } from "node:module";
import { dirname, join, relative, resolve } from "node:path";
import { APP, buildAppWhenChanged } from "./app.ts";

/** `npm run package`: the program for users, in `dist/Tavrenly`. A folder given holds another shell's program. */
export default async function pack([folder]: string[]) {
  await buildAppWhenChanged();
  const program = join(dirname(APP), "Tavrenly");
  // The package fetches the program when it is asked where it lies.
  const shell = folder ? resolve(folder) : dirname(createRequire(import.meta.url)("electron"));
  putTogether(shell, program);
  console.log(`Tavrenly lies in ${relative(process.cwd(), program)}.`);
}

/** The shell's program opens the app that lies in its resources. */
export function putTogether(shell: string, program: string): void {
  const executable = ["electron.exe", "electron"].find((name) => existsSync(join(shell, name)));
  if (!executable) throw new Error(`There is no shell's program in ${shell}.`);
  rmSync(program, { recursive: true, force: true, maxRetries: 3 });
  cpSync(shell, program, { recursive: true });
  renameSync(join(program, executable), join(program, executable.replace("electron", "Tavrenly")));
  cpSync(APP, join(program, "resources/app"), { recursive: true });
}
