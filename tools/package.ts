import { cpSync, existsSync, renameSync, rmSync } from "node:fs";
import { dirname, join, relative, resolve } from "node:path";
import { APP, buildAppWhenChanged, quitApp } from "./app.ts";
import { fetchShell, giveOwnName, shellFolder } from "./shell-program.ts";

/** `npm run package`: the program for users, in `dist/Tavrenly`. A folder given holds another shell's program. */
export default async function pack([folder]: string[]) {
  if (folder) process.env.ELECTRON_OVERRIDE_DIST_PATH = resolve(folder);
  if (!(await fetchShell())) return;
  await buildAppWhenChanged(quitApp);
  await quitApp();
  const program = join(dirname(APP), "Tavrenly");
  putTogether(shellFolder(), program);
  console.log(`Tavrenly lies in ${relative(process.cwd(), program)}.`);
}

/** The shell's program opens the app that lies in its resources. */
export function putTogether(shell: string, program: string): void {
  const executable = ["electron.exe", "electron"].find((name) => existsSync(join(shell, name)));
  if (!executable) throw new Error(`There is no shell's program in ${shell}.`);
  rmSync(program, { recursive: true, force: true, maxRetries: 10 });
  cpSync(shell, program, { recursive: true });
  const own = join(program, executable.replace("electron", "Tavrenly"));
  renameSync(join(program, executable), own);
  if (own.endsWith(".exe")) giveOwnName(own, join(APP, "icon.ico"));
  cpSync(APP, join(program, "resources/app"), { recursive: true });
}
