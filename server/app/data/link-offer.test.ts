import { expect, test } from "vitest";
import { updateDevice } from "../../device/config.ts";
import type { FoundFolders } from "../../domain/found-work.ts";
import { inAccount } from "../../store/both-stores.testing.ts";
import { store } from "../../store/facade.ts";
import { freshStart } from "../../store/fresh-start.testing.ts";
import { linkOfferItems } from "./link-offer.ts";

const account = inAccount();

test("folders are offered for an account's projects once the import is over, until the user has answered", async () => {
  await account.begin();
  const [area] = await store.listAreas();
  const { id, name } = await store.createProject({ name: "Site", areaId: area!.id });
  const folder = "/home/ada/site";
  const found: FoundFolders = { projects: { [id]: [{ folder, repo: "", how: "repo" }] }, areas: {} };
  expect(await linkOfferItems(found)).toEqual([]);
  updateDevice({ importOffered: true });
  expect(await linkOfferItems(found)).toEqual([{ kind: "project", id, name, folder, how: "repo" }]);
  updateDevice({ linkOfferSeen: [`${id}>${folder}`] });
  expect(await linkOfferItems(found)).toEqual([]);

  freshStart();
  updateDevice({ importOffered: true });
  await store.createProject({ name: "Site", areaId: "work" });
  expect(await linkOfferItems({ projects: { site: found.projects[id]! }, areas: {} })).toEqual([]);
});
