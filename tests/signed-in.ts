import { writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Cloud } from "../tools/cloud/server.ts";
import { newFolder, startApp } from "./app.ts";

type Options = Omit<NonNullable<Parameters<typeof startApp>[0]>, "folder" | "seed">;

/** The variables with which a planner reaches the cloud service. */
export const reach = ({ url, key }: Cloud) => ({ SUPABASE_URL: url, SUPABASE_PUBLISHABLE_KEY: key });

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
  const app = await startApp({ ...options, folder, env: { ...reach(cloud), ...env } });
  return { ...app, ...who, session };
}
