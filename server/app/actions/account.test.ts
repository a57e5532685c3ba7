import { beforeEach, expect, test } from "vitest";
import { authState } from "../../account/connection.ts";
import { updateDevice } from "../../device/config.ts";
import { inAccount } from "../../store/both-stores.testing.ts";
import { store } from "../../store/facade.ts";
import { freshStart } from "../../store/fresh-start.testing.ts";
import { revokeDeviceAction } from "./account.ts";

const account = inAccount();
beforeEach(() => {
  freshStart();
});

test("a computer is signed out of the account from any of them; this one then asks for a sign-in", async () => {
  await account.signIn({ code: "given" });
  const there = await store.registerDevice("There", "linux");
  await account.signIn({ code: "given" });
  const here = await store.registerDevice("Here", "linux");
  updateDevice({ deviceId: here });

  expect(await revokeDeviceAction("elsewhere")).toEqual({ ok: false, error: "Unknown computer" });
  expect(await revokeDeviceAction(there)).toMatchObject({ ok: true, message: "Signed out that computer." });
  const revoked = (await store.listDevices()).filter(({ revokedAt }) => revokedAt);
  expect(revoked.map(({ id }) => id)).toEqual([there]);
  expect(await revokeDeviceAction(here)).toMatchObject({ redirect: "/login" });
  expect(await authState()).toBeNull();
});
