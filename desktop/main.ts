/*
 * Hands Electron, the platform and this script's directory to start.
 */
import electron from "electron";
import type { Shell } from "./shell.ts";
import { start } from "./start.ts";

const shell: Shell = electron;
start(shell, process.platform, import.meta.dirname);
