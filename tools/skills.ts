import { copyFileSync, mkdirSync } from "node:fs";
import { join } from "node:path";
import { claudeDir, codexDir } from "../server/agents/places.ts";

/** `npm run skills`: teaches Claude Code and Codex to work with the plan. */
export default function skills() {
  for (const agent of [claudeDir(), codexDir()]) {
    const folder = join(agent, "skills", "tavrenly");
    mkdirSync(folder, { recursive: true });
    copyFileSync(join(import.meta.dirname, "skill.md"), join(folder, "SKILL.md"));
    console.log(`The skill lies in ${folder}.`);
  }
}
