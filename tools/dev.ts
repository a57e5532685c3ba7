import { join } from "node:path";
import { addStandIns, tellWhereAgentsOpen } from "../platform/path.ts";

/** `npm run dev`: the server with pages that reload as their source changes, on a plan of its own. */
export default async function dev() {
  process.env.OMBRISK_DB ||= join(import.meta.dirname, "../data/dev/ombrisk.db");
  process.argv.push("--dev");
  addStandIns();
  await import("../server/main.ts");
  tellWhereAgentsOpen();
}
