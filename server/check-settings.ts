import { accessSync, constants, mkdirSync } from "node:fs";
import { dataDir } from "./device/data-dir.ts";

/** Ends the process with a sentence when no server can start with its variables. */
export function checkSettings(): void {
  const problem = settingsProblem();
  if (!problem) return;
  console.error(problem);
  process.exit(1);
}

function settingsProblem(): string | null {
  const { PORT } = process.env;
  if (PORT && !(/^\d{1,5}$/.test(PORT) && Number(PORT) < 65_536)) {
    return `PORT is "${PORT}", which is no port. Set it to a number below 65536, or not at all.`;
  }
  for (const name of ["OMBRISK_PUBLIC_ORIGIN", "OMBRISK_CLOUD_ORIGIN"]) {
    const address = process.env[name];
    if (!address || /^https?:\/\/./i.test(address)) continue;
    return `${name} is "${address}". Begin it with https://.`;
  }
  try {
    mkdirSync(dataDir(), { recursive: true, mode: 0o700 });
    accessSync(dataDir(), constants.R_OK | constants.W_OK);
    return null;
  } catch {
    return `Tavrenly can't write to your plan's folder, ${dataDir()}.`;
  }
}
