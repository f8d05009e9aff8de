import { Notification } from "electron";
import type { Platform } from "../types.ts";

/** Of more than these the oldest lose their click. */
const MAX_HELD = 50;

export function createNotifications(): Platform["notifications"] {
  /** Notifications on the screen. One that nobody holds would no longer tell of a click. */
  const held = new Set<Notification>();
  return {
    supported: () => Notification.isSupported(),
    show({ title, body, sticky, onClick, onGone }) {
      const notification = new Notification({ title, body, timeoutType: sticky ? "never" : "default" });
      const releaseThen = (tell: () => void) => () => {
        held.delete(notification);
        tell();
      };
      notification.on("click", releaseThen(onClick));
      notification.on("close", releaseThen(onGone));
      notification.on("failed", releaseThen(onGone));
      held.add(notification);
      if (held.size > MAX_HELD) held.delete(held.values().next().value!);
      notification.show();
    },
  };
}
