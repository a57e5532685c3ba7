import { createTranslator } from "../server/domain/translate.ts";
import type { AppState } from "../server/domain/types.ts";
import { getJson, ORIGIN } from "./http.ts";
import { showWindow } from "./main-window.ts";
import { createNotesExchange } from "./notes/exchange.ts";
import { keepScope } from "./notes/windows.ts";
import { approvalNotice, attentionNotice, finishedNotice } from "./notices.ts";
import { onEarlierNotification, showNotification } from "./notification.ts";
import type { Desktop } from "./state.ts";
import { desktopText } from "./texts.ts";

const PAUSE = 5_000;

type Seen = { waiting: Set<string>; attention: Set<string>; approvals: Set<string>; scope: string | null };

type News = Pick<AppState, "waiting" | "attention" | "approvals">;

/**
 * What has come up since the last look, and what to compare the next one with. What already stood when the app
 * started, or when another account was opened, is no news; somebody who waits for the user's leave always is.
 */
export function newsIn(state: Partial<AppState>, last: Seen | null): { news: News; seen: Seen } {
  const { waiting = [], attention = [], approvals = [], floatingScope: scope = null } = state;
  const before = last?.scope === scope ? last : null;
  const eventOf = ({ id, eventId }: AppState["attention"][number]) => `${id}:${eventId}`;
  return {
    news: {
      waiting: before ? waiting.filter(({ id }) => !before.waiting.has(id)) : [],
      attention: before ? attention.filter((item) => !before.attention.has(eventOf(item))) : [],
      approvals: approvals.filter(({ id }) => !last?.approvals.has(id)),
    },
    seen: {
      waiting: new Set(waiting.map(({ id }) => id)),
      attention: new Set(attention.map(eventOf)),
      approvals: new Set(approvals.map(({ id }) => id)),
      scope,
    },
  };
}

/** Tells the user, for as long as the app runs, when a session or somebody else needs them. */
export function watchSessions(desktop: Desktop): void {
  const syncTaskNotes = createNotesExchange(desktop);
  let seen: Seen | null = null;
  let isChecking = false;

  async function check(): Promise<void> {
    if (isChecking) return;
    isChecking = true;
    try {
      const state = (await getJson(desktop, "/api/state")) as Partial<AppState> | null;
      if (!state) return;
      keepScope(desktop, state.floatingScope ?? null);
      const { news, seen: now } = newsIn(state, seen);
      // First: news that can't be shown would come again with every look.
      seen = now;
      tell(desktop, news);
      const count = now.waiting.size + now.attention.size + now.approvals.size;
      const tip = desktopText("Tavrenly · {0} waiting for you", desktop.language, [count]);
      desktop.tray?.setToolTip(count > 0 ? tip : "Tavrenly");
      await syncTaskNotes(now.scope);
    } catch (failure) {
      console.error("[Tavrenly] Desktop state refresh failed", failure);
    } finally {
      isChecking = false;
    }
  }

  check();
  setInterval(check, PAUSE);
  onEarlierNotification(desktop, () => showWindow(desktop, `${ORIGIN}/sessions`));
}

function tell(desktop: Desktop, { waiting, attention, approvals }: News): void {
  const t = createTranslator(desktop.language);
  const showSession = (id: string) => () =>
    showWindow(desktop, `${ORIGIN}/sessions?s=${encodeURIComponent(id)}`);
  for (const item of waiting) showNotification(desktop, finishedNotice(item, t), showSession(item.id));
  for (const item of attention) showNotification(desktop, attentionNotice(item, t), showSession(item.id));
  for (const item of approvals) showNotification(desktop, approvalNotice(item, t), () => showWindow(desktop));
}
