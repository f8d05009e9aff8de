import { Notification } from "electron";
import type { Platform } from "../types.ts";

/** Of more than these the oldest lose their click. */
const MAX_HELD = 50;

export function createNotifications(): Platform["notifications"] {
  /** Notifications on the screen. One that nobody holds would no longer tell of a click. */
  const held = new Set<Notification>();
  /** Only a failure tells that a Mac shows none: the program is not signed, or the person did not allow them. */
  let lastFailed = false;
  return {
    supported: () => Notification.isSupported() && !lastFailed,
    ...(process.platform === "darwin" && {
      askWith: (notification) => new Notification({ ...notification, silent: true }).show(),
    }),
    show({ title, body, sticky, onClick, onGone }) {
      if (!Notification.isSupported()) return;
      const notification = new Notification({ title, body, timeoutType: sticky ? "never" : "default" });
      const releaseThen = (tell: () => void) => {
        held.delete(notification);
        tell();
      };
      notification.on("show", () => {
        lastFailed = false;
      });
      notification.on("click", () => releaseThen(onClick));
      notification.on("close", () => releaseThen(onGone));
      notification.on("failed", (_event, reason) => {
        lastFailed = true;
        releaseThen(() => onGone(reason));
      });
      held.add(notification);
      if (held.size > MAX_HELD) held.delete(held.values().next().value!);
      notification.show();
    },
  };
}
