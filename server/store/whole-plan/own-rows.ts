import { deviceConfig, updateDevice, updateDeviceAtOnce } from "../../device/config.ts";
import { cloudClient, mustSucceed } from "../cloud/frame.ts";

/** Gives this computer's id to the sessions and images that it stored in the account before it had one there. */
export async function claimOwnRows(deviceId: string): Promise<void> {
  if (!deviceConfig().storedWithoutId) return;
  // What is stored meanwhile notes it anew.
  updateDevice({ storedWithoutId: undefined });
  try {
    const cloud = await cloudClient();
    for (const table of ["sessions", "attachments"]) {
      await mustSucceed(cloud.from(table).update({ device_id: deviceId }).is("device_id", null));
    }
  } catch (failure) {
    updateDeviceAtOnce(() => ({ storedWithoutId: true }));
    throw failure;
  }
}
