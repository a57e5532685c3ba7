"use client";

import { useEffect, useState } from "react";
import type { Translator } from "../../server/domain/translate.ts";
import type { PushSubscription } from "../../server/domain/types.ts";
import { actions } from "../actions.ts";
import { useAction } from "../shell/action.ts";
import { desktop } from "../shell/bridge.ts";
import { useTranslation } from "../shell/language.tsx";
import { subscriptionHere, unsubscribeHere } from "../shell/sign-out.ts";
import { Button } from "../shell/ui.tsx";
import { SettingsRow, SettingsSection } from "./blocks.tsx";
import { browserLabel, canPush, type PushState, pushState, subscribe } from "./browser-push.ts";

type Props = {
  /** The account's browsers that are notified. */
  devices: Pick<PushSubscription, "endpoint" | "label" | "createdAt">[];
};

export function NotificationSettings({ devices }: Props) {
  const t = useTranslation();
  return (
    <SettingsSection
      note={t(
        "When a session needs you (it asks you something, asks for permission, waits in its terminal or hands its task back), the computer it runs on tells every browser here, also on your phone. The desktop app shows its own notifications.",
      )}
    >
      <BrowserNotificationRows devices={devices} />
    </SettingsSection>
  );
}

function BrowserNotificationRows({ devices }: Props) {
  const t = useTranslation();
  const { run, pending } = useAction();
  const [state, setState] = useState<PushState>("checking");
  const [current, setCurrent] = useState<string | null>(null);

  useEffect(() => {
    let isOver = false;
    lookHere(devices).then((found) => {
      if (isOver) return;
      setCurrent(found.endpoint);
      setState(found.state);
    });
    return () => {
      isOver = true;
    };
  }, [devices]);

  function turnOn() {
    run(async () => {
      // Some browsers ask only right after a press, and over a slow line the key takes longer.
      const allowed = Notification.requestPermission();
      const answer = await actions.pushKeyAction();
      if (!answer.ok || !answer.publicKey) return answer;
      if ((await allowed) !== "granted") {
        setState("blocked");
        const error = "The browser didn't allow notifications. Allow them for this site in its settings.";
        return { ok: false, error };
      }
      const { endpoint = "", keys } = (await subscribe(answer.publicKey)).toJSON();
      const saved = await actions.savePushSubscriptionAction({
        endpoint,
        p256dh: keys?.p256dh ?? "",
        auth: keys?.auth ?? "",
        label: browserLabel(navigator.userAgent, t),
      });
      if (saved.ok) {
        setCurrent(endpoint);
        setState("on");
      }
      return saved;
    });
  }

  function turnOff(endpoint: string) {
    run(async () => {
      if (endpoint === current) {
        await unsubscribeHere();
        setState("off");
      }
      return actions.removePushSubscriptionAction(endpoint);
    });
  }

  return (
    <>
      <SettingsRow label={t("This browser")}>
        <span className="min-w-0 flex-1">{textOf(state, t)}</span>
        {(state === "off" || state === "blocked") && (
          <Button size="sm" disabled={pending} onClick={turnOn}>
            {t("Turn on")}
          </Button>
        )}
        {state === "on" && current && (
          <Button size="sm" disabled={pending} onClick={() => turnOff(current)}>
            {t("Turn off")}
          </Button>
        )}
      </SettingsRow>
      {devices.map(({ endpoint, label, createdAt }) => (
        <SettingsRow key={endpoint} label={endpoint === current ? t("This one") : t("Also on")}>
          <span className="min-w-0 flex-1 wrap-break-word" title={t("Since {0}", [createdAt.slice(0, 10)])}>
            {label || t("A browser")}
          </span>
          {endpoint !== current && (
            <Button variant="ghost" size="sm" disabled={pending} onClick={() => turnOff(endpoint)}>
              {t("Turn off")}
            </Button>
          )}
        </SettingsRow>
      ))}
    </>
  );
}

async function lookHere(devices: Props["devices"]): Promise<{ state: PushState; endpoint: string | null }> {
  try {
    const isApp = desktop() !== undefined;
    const offersPush = canPush();
    const endpoint = (!isApp && offersPush && (await subscriptionHere())?.endpoint) || null;
    const state = pushState({
      isApp,
      canPush: offersPush,
      userAgent: navigator.userAgent,
      isInstalled: matchMedia("(display-mode: standalone)").matches,
      permission: offersPush ? Notification.permission : "default",
      endpoint,
      known: devices.map((device) => device.endpoint),
    });
    return { state, endpoint };
  } catch {
    return { state: "off", endpoint: null };
  }
}

function textOf(state: PushState, t: Translator): string {
  switch (state) {
    case "checking":
      return t("Checking…");
    case "unsupported":
      return desktop()
        ? t("This window shows its own notifications.")
        : t("This browser can't show notifications from websites.");
    case "install":
      return t(
        "Add Tavrenly to your Home Screen first (Share → Add to Home Screen), then open it from there and turn this on.",
      );
    case "blocked":
      return t(
        "This browser blocks notifications from Tavrenly. Allow them for this site in its settings, then turn this on.",
      );
    case "off":
      return t("Off in this browser.");
    case "on":
      return t("On in this browser.");
  }
}
