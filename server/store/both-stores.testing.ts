import { AsyncLocalStorage } from "node:async_hooks";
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
     * The requests that `work` makes, each once though a slow machine has it made again. Tests of other files may have left
     * something behind in this process that asks, too.
     */
    async requestsOf(work: () => Promise<unknown>) {
      const own = new AsyncLocalStorage<boolean>();
      // Whoever asks once more sends the very same headers.
      const made = new Map<unknown, { line: string; size: number }>();
      const { fetch } = globalThis;
      globalThis.fetch = async (address, { headers, ...asked } = {}) => {
        const { pathname, search } = new URL(String(address));
        const request = made.get(headers) ?? {
          line: `${asked.method ?? "GET"} ${pathname}${search}`,
          size: 0,
        };
        if (own.getStore()) made.set(headers, request);
        const answer = await fetch(address, { headers, ...asked });
        request.size = (await answer.clone().arrayBuffer()).byteLength;
        return answer;
      };
      try {
        await own.run(true, work);
      } finally {
        globalThis.fetch = fetch;
      }
      return [...made.values()];
    },

    /** Those for rows, but for those that ask whether anything has changed. */
    async rowRequestsOf(work: () => Promise<unknown>) {
      const requests = await account.requestsOf(work);
      return requests.filter(({ line }) => /\/rest\/(?!.*\/user_state)/.test(line));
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
