"use client";

import Link from "next/link";
import { deviceOnline } from "../../server/domain/computers.ts";
import type { Translator } from "../../server/domain/translate.ts";
import type { LaunchStatus } from "../../server/domain/types.ts";
import { useClock } from "../shell/clock.tsx";
import { send } from "../shell/events.ts";
import { Icon, type IconName } from "../shell/icons.tsx";
import { useTranslation } from "../shell/language.tsx";
import {
  dismissRequest,
  type LaunchRequestView,
  requestShown,
  statusAt,
  useLaunchState,
} from "../shell/live-state.ts";
import { cx } from "../shell/ui.tsx";
import { useExecution, useOtherComputers, useSignsOfLife } from "./execution.tsx";

type Words = { text: string; title: string };

const clockTime = (time: string) =>
  new Date(time).toLocaleTimeString([], { hour: "2-digit", minute: "2-digit" });

/** What became of the request, and the story behind it. */
function wordsOf(request: LaunchRequestView, now: number, offline: boolean, t: Translator): Words {
  const { kind, note, createdAt, expiresAt, decidedAt } = request;
  const name = request.deviceName ?? t("your computer");
  const asked = t("Asked {0}", [clockTime(createdAt)]);
  switch (statusAt(request, now)) {
    case "pending": {
      const what = { start: "", resume: t(" to resume it"), changes: t(" to take your changes") }[kind];
      return {
        text: t("Waiting for {0}{1}…{2}", [name, what, offline ? t(" (offline)") : ""]),
        title: t("{0}. It waits there until {1}.", [asked, clockTime(expiresAt)]),
      };
    }
    case "launched": {
      const done = {
        start: t("Started on {0}", [name]),
        resume: t("Resumed on {0}", [name]),
        changes: t("Changes sent to {0}", [name]),
      };
      return { text: done[kind], title: t("{0}, done {1}.", [asked, clockTime(decidedAt ?? createdAt)]) };
    }
    case "denied":
      return {
        text: t("Refused by {0}", [name]),
        title: note ? t.generated(note) : t("Refused on the computer"),
      };
    case "expired":
      return {
        text: t("Expired: {0} didn't answer", [name]),
        title: t("{0}. A request waits 10 minutes.", [asked]),
      };
    case "canceled":
      return { text: t("Canceled: {0} was signed out", [name]), title: asked };
    default:
      return { text: t("Failed: {0}", [note ? t.generated(note) : t("unknown error")]), title: asked };
  }
}

const ICONS: Partial<Record<LaunchStatus, IconName>> = {
  launched: "check",
  expired: "clock",
  denied: "refused",
  canceled: "canceled",
};

type ChipProps = {
  request: LaunchRequestView;
  now: number;
  /** Leads to the session that was started. */
  link?: boolean;
  className?: string;
};

/** How a request to another computer stands. */
export function RequestChip({ request, now, link = true, className }: ChipProps) {
  const t = useTranslation();
  const { id, kind, taskId, agent, deviceId, sessionId } = request;
  const status = statusAt(request, now);
  const isPending = status === "pending";
  const computer = useOtherComputers().find((device) => device.id === deviceId);
  const { readAt } = useExecution();
  useSignsOfLife(isPending);
  const { text, title } = wordsOf(request, now, !!computer && !deviceOnline(computer, readAt), t);
  const tryAnother = () =>
    send("tavrenly:remote-start", {
      kind: "start",
      taskId,
      agent,
      deviceId: null,
      pinned: false,
      avoid: deviceId,
    });
  return (
    <div
      role="status"
      title={title}
      className={cx(
        "inline-flex max-w-full items-start gap-2 rounded-control border border-line2 px-2 py-1 text-caption",
        className,
      )}
    >
      {isPending ? (
        <span className="m-0.5 size-3 flex-none animate-spin rounded-full border-2 border-track border-t-mut" />
      ) : (
        <Icon name={ICONS[status] ?? "alert"} className="text-mut" />
      )}
      <span className="min-w-0 wrap-break-word">{text}</span>
      {status === "expired" && kind === "start" && (
        <button type="button" className="link flex-none" onClick={tryAnother}>
          {t("Try another computer")}
        </button>
      )}
      {status === "launched" && sessionId && link && (
        <Link href={`/sessions?s=${sessionId}`} prefetch={false} className="link flex-none">
          {t("Open session")}
        </Link>
      )}
      {!isPending && (
        <button
          type="button"
          className="icon-btn size-4 rounded-full"
          aria-label={t("Dismiss")}
          title={t("Dismiss")}
          onClick={() => dismissRequest(id)}
        >
          <Icon name="x" size={12} />
        </button>
      )}
    </div>
  );
}

type StatusProps = {
  match: (request: LaunchRequestView) => boolean;
  link?: boolean;
  className?: string;
};

/** The newest matching request, until it is dismissed or long over. No older one takes its place. */
export function RequestStatus({ match, link, className }: StatusProps) {
  const now = useClock();
  const request = useLaunchState().requests.find(match);
  if (!request || !requestShown(request, now)) return null;
  return <RequestChip {...{ request, now, link, className }} />;
}
