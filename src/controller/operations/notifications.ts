import { notifications as requests } from "#ipc/notifications.ts";
import type { OperationEntries } from "./entry.ts";
import { noInput, storeEntry } from "./entry.ts";

export const notificationOperations = {
  listNotifications: storeEntry(requests["notifications.list"].request, ({ notifications }, { limit }) =>
    notifications.list(limit),
  ),
  notificationsUnreadCount: storeEntry(noInput, ({ notifications }) => ({ count: notifications.unreadCount() })),
  markNotificationsRead: storeEntry(requests["notifications.markRead"].request, ({ notifications }, target) => ({
    marked: notifications.markRead(target),
  })),
  setNotificationViewing: storeEntry(
    requests["notifications.setViewing"].request,
    ({ notifications }, { subject, viewing }) => ({ marked: notifications.setViewing(subject, viewing) }),
  ),
} satisfies OperationEntries;
