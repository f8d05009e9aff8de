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
  const logFailure = (failure: unknown) => log("Could not show a notification.", failure);
  return ({ title, body, subject, anchor, requireInteraction }: OsNotification): void => {
    try {
      const onClick = () => openWindow(routeForSubject(subject, anchor));
      const onGone = (failure?: string) => failure !== undefined && logFailure(failure);
      notifications.show({ title, body, sticky: requireInteraction, onClick, onGone });
    } catch (error) {
      logFailure(error);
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
