import { writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Cloud } from "../tools/cloud/server.ts";
import { newFolder, startApp } from "./app.ts";

type Options = Omit<NonNullable<Parameters<typeof startApp>[0]>, "folder" | "seed">;

/** A planner that reaches the cloud service, on a computer that keeps this person's sign-in. */
export async function startSignedIn(
  cloud: Cloud,
  person: Parameters<Cloud["signIn"]>[0],
  { device, env, ...options }: Options = {},
) {
  const { stored, ...who } = await cloud.signIn(person);
  const folder = newFolder({ withoutAccount: false, userId: who.id, ...device });
  const session = join(folder, "data/session.json");
  writeFileSync(session, JSON.stringify(stored));
  const reach = { SUPABASE_URL: cloud.url, SUPABASE_PUBLISHABLE_KEY: cloud.key };
  const app = await startApp({ ...options, folder, env: { ...reach, ...env } });
  return { ...app, ...who, session };
}
