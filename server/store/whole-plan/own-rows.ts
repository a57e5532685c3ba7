import { deviceConfig, updateDevice } from "../../device/config.ts";
import { cloudClient, mustSucceed } from "../cloud/frame.ts";

/** Gives this computer's id to the sessions and images that it stored in the account before it had one there. */
export async function claimOwnRows(deviceId: string): Promise<void> {
  const { storedWithoutId } = deviceConfig();
  if (!storedWithoutId) return;
  const cloud = await cloudClient();
  for (const table of ["sessions", "attachments"]) {
    await mustSucceed(cloud.from(table).update({ device_id: deviceId }).is("device_id", null));
  }
  // What was stored meanwhile is still to be given it.
  updateDevice((now) => (now.storedWithoutId === storedWithoutId ? { storedWithoutId: undefined } : null));
}
