import { notifications } from "#ipc/notifications.ts";
import type { OperationEntries } from "./entry.ts";
import { entry, noInput } from "./entry.ts";

export const notificationOperations = {
  listNotifications: entry(notifications["notifications.list"].request, (controller, { limit }) =>
    controller.listNotifications(limit),
  ),
  notificationsUnreadCount: entry(noInput, (controller) => controller.notificationsUnreadCount()),
  markNotificationsRead: entry(notifications["notifications.markRead"].request, (controller, target) =>
    controller.markNotificationsRead(target),
  ),
  setNotificationViewing: entry(notifications["notifications.setViewing"].request, (controller, { subject, viewing }) =>
    controller.setNotificationViewing(subject, viewing),
  ),
} satisfies OperationEntries;
