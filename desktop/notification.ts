import { join } from "node:path";
import type { Desktop } from "./state.ts";

export type Notice = { title: string; body: string };

/** Nothing happens where the system shows no notifications. */
export function showNotification(desktop: Desktop, notice: Notice, onClick?: () => void): void {
  const { shell, files, notifications } = desktop;
  if (!shell.Notification.isSupported()) return;
  const notification = new shell.Notification({ ...notice, icon: join(files.scripts, "icon.png") });
  notifications.add(notification);
  notification.on("close", ({ reason }) => {
    // It waits in the notification centre.
    if (reason !== "timedOut") notifications.delete(notification);
  });
  notification.on("click", () => {
    desktop.notificationClickedAt = performance.now();
    notifications.delete(notification);
    onClick?.();
  });
  notification.show();
}

/** In milliseconds. */
const SAME_CLICK = 200;

/**
 * Hears of clicks on notifications that an earlier run has shown: they wait in the notification centre. The system
 * tells of those on this run's own in the same way, right before or after they hear of it themselves.
 */
export function onEarlierNotification(desktop: Desktop, onClick: () => void): void {
  if (desktop.platform !== "win32") return;
  desktop.shell.Notification.handleActivation(() => {
    const earliest = performance.now() - SAME_CLICK;
    setTimeout(() => {
      if (desktop.notificationClickedAt < earliest) onClick();
    }, SAME_CLICK);
  });
}
