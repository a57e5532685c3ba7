import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, beforeEach, describe, vi } from "vitest";
import { type Cloud, startCloud } from "../../tools/cloud/server.ts";
import { randomId } from "../device/random-id.ts";
import { store } from "./facade.ts";
import { freshStart } from "./fresh-start.testing.ts";

type Plan = {
  /** The data folder of the computer. */
  folder: string;
  /** The id of the area that has this key. */
  area: (key: string) => string;
};

/** Runs the tests on this computer's plan and on an account's. Each finds a plan with nothing but the areas. */
export function onBothStores(tests: (plan: Plan, signedIn: boolean) => void): void {
  const areas = new Map<string, string>();
  const plan: Plan = { folder: "", area: (key) => areas.get(key)! };
  const begin = async () => {
    for (const { key, id } of await store.listAreas()) areas.set(key, id);
  };

  describe("on this computer", () => {
    beforeEach(async () => {
      plan.folder = freshStart();
      await begin();
    });
    tests(plan, false);
  });

  describe("in an account", () => {
    const account = inAccount();
    beforeEach(async () => {
      plan.folder = await account.begin();
      await begin();
    });
    tests(plan, true);
  });
}

/** For tests of the account's store: a cloud project, in which `begin` signs this computer in to a new account. */
export function inAccount() {
  const account = {
    cloud: null as unknown as Cloud,
    async begin(options: Parameters<Cloud["signIn"]>[0] = { code: "given" }): Promise<string> {
      vi.stubEnv("SUPABASE_URL", account.cloud.url);
      vi.stubEnv("SUPABASE_PUBLISHABLE_KEY", account.cloud.key);
      const folder = freshStart();
      const email = `${randomId()}@example.com`;
      const { stored } = await account.cloud.signIn({ email, ...options });
      writeFileSync(join(folder, "session.json"), JSON.stringify(stored));
      return folder;
    },
  };
  beforeAll(async () => {
    account.cloud = await startCloud();
  });
  afterAll(() => account.cloud.stop());
  return account;
}
