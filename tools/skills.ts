import { copyFileSync, mkdirSync } from "node:fs";
import { join } from "node:path";
import { DRIVERS } from "../server/agents/driver.ts";

/** `npm run skills`: teaches Claude Code and Codex to work with the plan. */
export default function skills() {
  for (const { settings } of Object.values(DRIVERS)) {
    const folder = join(settings.dir(), "skills", "tavrenly");
    mkdirSync(folder, { recursive: true });
    copyFileSync(join(import.meta.dirname, "skill.md"), join(folder, "SKILL.md"));
    console.log(`The skill lies in ${folder}.`);
  }
}
