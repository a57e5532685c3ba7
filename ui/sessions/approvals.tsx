"use client";

import { useRef } from "react";
import { listOf, type Translator } from "../../server/domain/translate.ts";
import type { ActionResult, ApprovalItem } from "../../server/domain/types.ts";
import { actions } from "../actions.ts";
import { orElse, useAction } from "../shell/action.ts";
import { useClock } from "../shell/clock.tsx";
import { useTranslation } from "../shell/language.tsx";
import { LAYER } from "../shell/layers.ts";
import { Dot } from "../shell/ui.tsx";
import { DecisionButton } from "./decision-button.tsx";

/** What others ask to do on this computer, for the user to allow or refuse. */
export function Approvals({ items }: { items: readonly ApprovalItem[] }) {
  const t = useTranslation();
  const now = useClock();
  const { run } = useAction();
  /** A second press would be told that the request is gone. */
  const decided = useRef(new Set<string>());
  // An item whose expiry equals now already counts as expired. The filter runs anew on every
  // render, so a card goes away once the clock has passed its expiry, even if items is still the
  // same list.
  const open = items.filter(({ expiresAt }) => expiresAt > now);
  // This return has to stay below the hooks: React needs the same hooks in the same order on every
  // render, whether or not a request is open.
  if (open.length === 0) return null;

  // Both buttons of a card come through here with the same id, so after Allow a press on Refuse is
  // dropped as well. The set lives in a ref because a ref changes at once: state would keep its
  // old value until the next render, and a quick second press would get through.
  function decide(id: string, action: (id: string) => Promise<ActionResult>, done?: string) {
    if (decided.current.has(id)) return;
    // Marked before the action starts, so that nothing can slip in while it runs. The id leaves
    // the set only through the callback given to orElse; after that the request can be decided
    // again.
    decided.current.add(id);
    // The text in done is given only for a refusal; an approval passes undefined.
    run(() => orElse(action(id), () => decided.current.delete(id)), done);
  }

  // The section lies over the page and takes no pointer events itself, while each card turns them
  // on again. Without this pair, the empty room around the cards would swallow clicks meant for
  // what lies below.
  return (
    <section
      aria-label={t("Sessions waiting for you")}
      // The room around the cards is for their shadows.
      className="pointer-events-none fixed top-1 right-0 grid max-h-[calc(100vh+32px)] w-111 gap-2 overflow-y-auto py-12 pr-4 pl-12 max-md:left-0 max-md:w-auto max-md:px-3"
      style={{ zIndex: LAYER.approvals }}
    >
      {open.map((item) => (
        <Card
          key={item.id}
          item={item}
          now={now}
          onRefuse={() => decide(item.id, actions.denyLaunchAction, "Refused")}
          onAllow={() => decide(item.id, actions.approveLaunchAction)}
        />
      ))}
    </section>
  );
}

/**
 * The callbacks take no id, as the list has already bound it. One now is handed to all cards, so
 * their ages are reckoned from the same moment.
 */
type CardProps = { item: ApprovalItem; now: number; onRefuse: () => void; onAllow: () => void };

/**
 * The body has two shapes: a "folder" request names what the folder is for and shows its path, and
 * every other kind shows key, title, agent and place. The paragraphs on missing and changes depend
 * on their own values alone, not on the kind.
 */
function Card({ item, now, onRefuse, onAllow }: CardProps) {
  const t = useTranslation();
  // The list in missing must be there even when nothing is missing, since its length is read;
  // modelSettings and changes may be absent. In agent, several parts may be joined by " · ", and
  // each is translated by itself.
  const { kind, key, title, agent, folder, modelSettings, missing, changes } = item;
  // Used in both shapes of the body. A path may have no spaces to wrap at, so it may break at any
  // character.
  const place = <span className="break-all font-mono text-code">{folder}</span>;
  return (
    // An agent's long word mustn't push the buttons out of the window.
    <article className="card asks pointer-events-auto mt-0 grid gap-2 bg-raised text-control text-fg2 wrap-anywhere shadow-menu">
      <h2 className="card-head">
        <Dot color="var(--accent)" size={6} />
        {titleOf(item, t)}
      </h2>
      {kind === "folder" ? (
        <>
          <p>
            {t("For")} {isWorkspace(title) ? t.generated(title) : title}:<br />
            {place}
          </p>
          <p className="text-mut">
            {t("Its agent sessions here would start in this folder. Allow it only if that's the right one.")}
          </p>
        </>
      ) : (
        <div>
          <p>
            <span className="key">{key}</span> {title}
          </p>
          <p>
            {agent.split(" · ").map(t.generated).join(" · ")} {t("in")} {place}
          </p>
          {modelSettings && (
            <p className="text-mut">
              {modelSettings.model} · {t("Thinking")}: {t(modelSettings.effort ?? "Default")} · {t("Speed")}:{" "}
              {t(modelSettings.speed ?? "Default")}
            </p>
          )}
        </div>
      )}
      {missing.length > 0 && (
        <p>
          {t(
            "It needs {0}, which the agent doesn't have on this computer. Another of your computers may: refuse this and send it there with Run on a computer.",
            [listOf(missing, t)],
          )}
        </p>
      )}
      {changes && (
        <div>
          <p className="text-mut">{t("What the agent is asked to change, as sent:")}</p>
          {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls it */}
          <p tabIndex={0} className="code my-1 font-sans text-control">
            {changes}
          </p>
        </div>
      )}
      <div className="flex flex-wrap items-center gap-2">
        <span className="min-w-0 flex-1 text-caption text-mut">
          {t("Asked by")} {t.generated(requester(item))} · {ageOf(item, now, t)}
        </span>
        <DecisionButton onClick={onRefuse}>{t("Refuse")}</DecisionButton>
        <DecisionButton variant="primary" onClick={onAllow}>
          {kind === "folder" ? t("Use it") : t("Allow")}
        </DecisionButton>
      </div>
    </article>
  );
}

/** The rest are names that the user gave. */
const isWorkspace = (title: string) => title.endsWith("'s workspace");

/**
 * The kind is looked at before the surface: a "start" request with surface "cloud" still asks to
 * start a session. The surface matters only for the remaining kinds, and whatever matches nothing
 * is worded as a resume.
 */
function titleOf({ kind, surface }: ApprovalItem, t: Translator): string {
  if (kind === "folder") return t("Use a folder on this computer?");
  if (kind === "changes") return t("Send a session back with changes?");
  if (kind === "start") return t("Start a session on this computer?");
  if (surface === "cloud") return t("Pull a cloud session into a terminal here?");
  if (surface === "desktop") return t("Continue a session in the desktop app here?");
  return t("Resume a session on this computer?");
}

/** Who asks, without what for: the card says that by itself. */
const requester = ({ from }: ApprovalItem) =>
  from.replace(/, (sending the session back with changes: “.*|resuming its session$)/s, "");

function ageOf({ requestedAt }: ApprovalItem, now: number, t: Translator): string {
  // Rounds to the nearest minute: 29 seconds give 0 and read "just now", 30 seconds already give
  // 1, and 90 seconds give 2. A requestedAt later than now would give a negative age, which is
  // raised to 0.
  const minutes = Math.max(0, Math.round((now - requestedAt) / 60_000));
  return minutes === 0 ? t("just now") : t("{0} min ago", [minutes]);
}
