import type { Agent } from "../domain/types.ts";
import { claude } from "./claude/index.ts";
import { codex } from "./codex/index.ts";
import type { Driver } from "./driver.ts";

export const DRIVERS: Record<Agent, Driver> = { claude, codex };
