import { prepared, record } from "../record.ts";

/** Only Windows has app packages to list: there are as many here as a test says. */
record("powershell");
process.stdout.write(prepared("powershell.txt") ?? "");
