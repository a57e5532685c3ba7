import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, beforeEach, describe, vi } from "vitest";
import { type Cloud, startCloud } from "../../tools/cloud/server.ts";
import { dataDir } from "../device/data-dir.ts";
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

/** For tests with an account: a cloud project that this computer reaches. */
export function inAccount() {
  const account = {
    cloud: null as unknown as Cloud,

    /** This computer keeps the sign-in of a test person, as after a start. */
    async signIn(options?: Parameters<Cloud["signIn"]>[0]) {
      const person = await account.cloud.signIn(options);
      writeFileSync(join(dataDir(), "session.json"), JSON.stringify(person.stored));
      return person;
    },

    /** Signs this computer, as new, in to a new account. */
    async begin(options: Parameters<Cloud["signIn"]>[0] = { code: "given" }): Promise<string> {
      const folder = freshStart();
      await account.signIn({ email: `${randomId()}@example.com`, ...options });
      return folder;
    },

    /**
     * The requests for rows that `work` makes, but for those that ask whether anything has changed, and those that a slow
     * machine has it ask again. Agents of other files' tests may still look for an answer.
     */
    async requestsOf(work: () => Promise<unknown>) {
      const before = account.cloud.requests.length;
      await work();
      const requests = account.cloud.requests.slice(before).filter(({ isLeft }) => !isLeft);
      const isAgain = ({ line, began }: (typeof requests)[number]) =>
        requests.some(
          (first) => first.line === line && first.began < began - 1000 && (first.ended ?? began + 1) > began,
        );
      return requests.filter(
        (request) =>
          !isAgain(request) && /\/rest\/(?!.*(\/user_state|\/session_asks\?.*&id=eq))/.test(request.line),
      );
    },
  };
  beforeAll(async () => {
    account.cloud = await startCloud();
  });
  beforeEach(() => {
    vi.stubEnv("SUPABASE_URL", account.cloud.url);
    vi.stubEnv("SUPABASE_PUBLISHABLE_KEY", account.cloud.key);
  });
  afterAll(() => account.cloud.stop());
  return account;
}
