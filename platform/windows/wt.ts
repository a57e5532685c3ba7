import { parseArgs } from "node:util";
import { record } from "../record.ts";
import { openWindow } from "./window.ts";

/** `wt.exe -w ombrisk new-tab --title TITLE -d FOLDER PROGRAM ARGUMENTS` */
record("wt");
const [, , windowName, action, ...rest] = process.argv.slice(1);
const command = rest.slice(4);
const { values } = parseArgs({
  args: rest.slice(0, 4),
  options: { title: { type: "string" }, d: { type: "string", short: "d" } },
});
if (windowName !== "ombrisk" || action !== "new-tab" || !values.title || !values.d || !command.length) {
  console.error("wt.exe: only a new tab with a title, a folder and a program opens here.");
  process.exit(1);
}
process.exitCode = openWindow(values.title, values.d, command);
