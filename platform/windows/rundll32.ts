import { spawn } from "node:child_process";
import { record, testFolder } from "../record.ts";

/** `rundll32.exe url.dll,FileProtocolHandler ADDRESS`: opens the address with what this system has for it. */
record("rundll32");
const address = process.argv[3];
if (!testFolder && address) {
  const opener = process.platform === "darwin" ? "open" : "xdg-open";
  spawn(opener, [address], { detached: true, stdio: "ignore" })
    .on("error", () => {})
    .unref();
}
