import type { OsNotification } from "#ipc/host-messages.ts";
import type { Log } from "#lib/log.ts";
import type { Platform } from "#platform/types.ts";
import { threadIdOfSubject, topicIdOfSubject } from "#shared/notifications/subjects.ts";

export type OsNotificationOptions = {
  notifications: Platform["notifications"];
  openWindow(route: string): void;
  log: Log;
};

/** Has the desktop show what the controller tells the person. A click leads to what it is about. */
export function createOsNotifier({ notifications, openWindow, log }: OsNotificationOptions) {
  return ({ title, body, subject, anchor, requireInteraction }: OsNotification): void => {
    try {
      if (!notifications.supported()) return;
      const onClick = () => openWindow(routeForSubject(subject, anchor));
      notifications.show({ title, body, sticky: requireInteraction, onClick, onGone() {} });
    } catch (error) {
      log("Could not show a notification.", error);
    }
  };
}

/** The page of the window app that shows a notification's subject. */
export function routeForSubject(subject: string | null, anchor: string | null): string {
  const thread = threadIdOfSubject(subject);
  if (thread) return `/thread/${thread}`;
  const topic = topicIdOfSubject(subject);
  return topic ? `/forum/${topic}${anchor ? `#${anchor}` : ""}` : "/notifications";
}
