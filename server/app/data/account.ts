import type { AuthState } from "../../account/connection.ts";
import type { Translator } from "../../domain/translate.ts";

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
      name: friendly_name?.replace(/\s·.*$/s, "") || t("Authenticator {0}", [index + 1]),
      added: created_at.slice(0, 10),
    }));
}
