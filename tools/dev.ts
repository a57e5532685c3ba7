/** `npm run dev`: the server with pages that reload as their source changes. */
export default async function dev() {
  process.argv.push("--dev");
  await import("../server/main.ts");
}
