import type { Translator } from "../../server/domain/translate.ts";
import type { RemoteStart } from "../../server/domain/types.ts";

/* What a computer does with sessions that are asked for from elsewhere, in words. */

export const REMOTE_START_LABEL: Record<RemoteStart, string> = /* translated */ {
  off: "Refuse",
  ask: "Ask me",
  auto: "Start",
};

export const remoteStartOptions = (t: Translator) =>
  (["off", "ask", "auto"] as const).map((value) => ({ value, label: t(REMOTE_START_LABEL[value]) }));

export const remoteCodeLabel = (codeNeeded: boolean, t: Translator): string =>
  codeNeeded ? t("Code needed") : t("No code needed");

/** "here" stands in the computer's own settings, "there" where another computer is seen from here. */
type Where = "here" | "there";

const WHAT_HAPPENS: Record<RemoteStart, Record<Where, string>> = /* translated */ {
  off: {
    here: "Sessions asked for from the web app, another computer or your agents are refused.",
    there: "Sessions asked for from the web app, another computer or your agents are refused there.",
  },
  ask: {
    here: "Sessions asked for from the web app, another computer or your agents wait here until you allow them.",
    there:
      "Sessions asked for from the web app, another computer or your agents wait there until you allow them.",
  },
  auto: {
    here: "Sessions asked for from the web app, another computer or your agents start here right away, except those in the agent's cloud, which wait for you here.",
    there:
      "Sessions asked for from the web app, another computer or your agents start there right away, except those in the agent's cloud, which wait for you there.",
  },
};

const WITHOUT_CODE: Record<"ask" | "auto", Record<Where, string>> = /* translated */ {
  ask: {
    here: "Asking takes no code: any browser or computer signed in to your account, and the agents you connected, can ask.",
    there: "Asking takes no code, so your agents can ask too.",
  },
  auto: {
    here: "Asking takes no code, so any browser or computer signed in to your account, and the agents you connected, can start an agent here without you. Keep that for a computer whose project folders you'd let an agent work in alone.",
    there: "Asking takes no code, so your agents can ask too.",
  },
};

export function fromElsewhereText(
  mode: RemoteStart,
  codeNeeded: boolean,
  where: Where,
  t: Translator,
): string {
  const happens = t(WHAT_HAPPENS[mode][where]);
  if (mode === "off") return happens;
  const asking = codeNeeded
    ? t("Asking takes a current two-factor code, so your agents can't ask.")
    : t(WITHOUT_CODE[mode][where]);
  return `${happens} ${asking}`;
}
