import { shownName } from "../../domain/text.ts";
import type { PushSubscription } from "../../domain/types.ts";
import type { StoreFacade } from "../contract.ts";
import type { Table } from "../records/table.ts";
import { cloudClient, isDuplicate, mustSucceed, recordOf, rowOf, rowsOf } from "./frame.ts";
import { planState } from "./lists.ts";

/** What belongs to the account itself: whom it notifies, the agents it let in, and whether anything changed. */

export const pushKeys: StoreFacade["pushKeys"] = async () => {
  const cloud = await cloudClient();
  const row = await rowOf(cloud.from("push_keys").select("public_key, private_key").maybeSingle());
  return row && { publicKey: String(row.public_key), privateKey: String(row.private_key) };
};

/** Two computers may make a pair at the same moment: the first one stays. */
export const savePushKeys: StoreFacade["savePushKeys"] = async ({ publicKey, privateKey }) => {
  const cloud = await cloudClient();
  const row = { public_key: publicKey, private_key: privateKey };
  try {
    await mustSucceed(cloud.from("push_keys").insert(row));
  } catch (failure) {
    if (!isDuplicate(failure)) throw failure;
  }
};

const SUBSCRIPTIONS: Table<PushSubscription> = {
  name: "push_subscriptions",
  columns: { endpoint: "endpoint", p256dh: "p256dh", auth: "auth", label: "label", createdAt: "created_at" },
  forms: {},
};

export const listPushSubscriptions: StoreFacade["listPushSubscriptions"] = async () => {
  const cloud = await cloudClient();
  const subscriptions = cloud.from("push_subscriptions").select(Object.values(SUBSCRIPTIONS.columns).join());
  const rows = await rowsOf(subscriptions.order("created_at"));
  return rows.map((row) => recordOf(SUBSCRIPTIONS, row));
};

export const addPushSubscription: StoreFacade["addPushSubscription"] = async (input) => {
  const { endpoint, p256dh, auth, label } = input;
  await removePushSubscription(endpoint);
  const cloud = await cloudClient();
  await mustSucceed(cloud.from("push_subscriptions").insert({ endpoint, p256dh, auth, label }));
};

export const removePushSubscription: StoreFacade["removePushSubscription"] = async (endpoint) => {
  const cloud = await cloudClient();
  await mustSucceed(cloud.from("push_subscriptions").delete().eq("endpoint", endpoint));
};

export const listConnectedAgents: StoreFacade["listConnectedAgents"] = async () => {
  const cloud = await cloudClient();
  return (await rowsOf(cloud.rpc("connected_agents"))).map((row) => ({
    id: String(row.id),
    name: shownName(row.client_name, 200),
    approvedAt: String(row.approved_at),
    claimedAt: row.claimed_at ? String(row.claimed_at) : null,
  }));
};

export const disconnectAgent: StoreFacade["disconnectAgent"] = async (loginId) => {
  const cloud = await cloudClient();
  try {
    await mustSucceed(cloud.rpc("revoke_agent_login", { login: loginId }));
  } catch (failure) {
    const isGone = /already disconnected/i.test((failure as Error).message);
    throw isGone ? new Error("That agent is already disconnected.") : failure;
  }
};

/** Rises whenever the account's data change, on whichever computer. */
export const stateVersion: StoreFacade["stateVersion"] = async () =>
  Number((await planState())?.version ?? 0);
