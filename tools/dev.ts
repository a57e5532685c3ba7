import { addStandIns } from "../platform/path.ts";

/** `npm run dev`: the server with pages that reload as their source changes. */
export default async function dev() {
  process.argv.push("--dev");
  addStandIns();
  await import("../server/main.ts");
}
