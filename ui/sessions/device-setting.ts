import type { DeviceSettings } from "../../server/app/actions/computers.ts";
import { actions } from "../actions.ts";
import { useAction, useOptimisticValue } from "../shell/action.ts";

type Value<Name extends keyof DeviceSettings> = DeviceSettings[Name];

/** One of this computer's settings, shown as chosen while it is being saved. */
export function useDeviceSetting<Name extends keyof DeviceSettings>(name: Name, stored: Value<Name>) {
  const { run } = useAction();
  const [value, show] = useOptimisticValue(stored);
  const choose = (next: Value<Name>) =>
    run(() => {
      show(next);
      return actions.updateDeviceSettingsAction({ [name]: next });
    });
  return [value, choose] as const;
}
