import { type AuthState, authState } from "../../account/connection.ts";
import { deviceConfig } from "../../device/config.ts";
import { deviceOnline } from "../../domain/computers.ts";
import type { Translator } from "../../domain/translate.ts";
import { MODE } from "../../process/mode.ts";
import { store } from "../../store/facade.ts";
import { getTranslation } from "../translation.ts";

/** What the settings show of the signed-in account. */
export type AccountInfo = {
  email: string | null;
  mfaEnabled: boolean;
  /** Its authenticator apps; `added` is a date. */
  factors: { id: string; name: string; added: string }[];
  backupCodes: boolean;
};

export const accountInfo = (state: AuthState, t: Translator): AccountInfo => ({
  email: state.user.email ?? null,
  mfaEnabled: state.mfaEnabled,
  factors: authenticators(state, t),
  backupCodes: state.hasRecoveryCodes,
});

/** The account's authenticator apps by the names that people know them by. */
export function authenticators({ factors }: AuthState, t: Translator): AccountInfo["factors"] {
  return factors
    .filter(({ factor_type }) => factor_type === "totp")
    .map(({ id, friendly_name, created_at }, index) => ({
      id,
      // The rest only keeps the names apart at the service.
      name: t.generated(friendly_name?.replace(/\s·.*$/s, "") ?? "") || t("Authenticator {0}", [index + 1]),
      added: created_at.slice(0, 10),
    }));
}

/** The account and how its computers are, or null for nobody signed in. */
export async function accountPage() {
  const [t, auth] = await Promise.all([getTranslation(), authState()]);
  if (!auth) return null;
  const hereId = MODE === "desktop" ? deviceConfig().deviceId : null;
  const devices = (await store.listDevices()).filter(({ revokedAt }) => !revokedAt);
  return {
    ...accountInfo(auth, t),
    computers: devices.length,
    online: devices.filter((device) => device.id === hereId || deviceOnline(device)).length,
    usualComputer: devices.find(({ isDefault }) => isDefault)?.name ?? null,
  };
}
