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
    notifications.delete(notification);
    onClick?.();
  });
  notification.show();
}
