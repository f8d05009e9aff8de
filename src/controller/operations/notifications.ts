/*
 * Lists, counts and marks notifications; the two operations that mark them share one helper, which
 * stores first and tells the windows afterwards.
 */
import type { z } from "zod";
import { notifications as requests } from "#ipc/notifications.ts";
import type { Notifications } from "../storage/notifications.ts";
import type { OperationEntries } from "./entry.ts";
import { entry, noInput, storeEntry } from "./entry.ts";

/** Whatever reads notifications is told to every window, since each shows how many are unread. */
function readingEntry<Input extends z.ZodType>(
  input: Input,
  read: (notifications: Notifications, checked: z.output<Input>) => number,
) {
  return entry(input, async (controller, checked, execution) => {
    // The store's work is awaited before anything is published, so a window that asks again on
    // hearing of the change finds the new count.
    const marked = await controller.admit(() => read(controller.notifications, checked));
    // Marking everything twice gives 1 and then 0, say, and the second time nothing is sent.
    // Without an execution there is no one to tell, but the marks are stored and counted all the
    // same.
    if (marked > 0) execution?.activity.publish({ kind: "change" });
    return { marked };
  });
}

export const notificationOperations = {
  listNotifications: storeEntry(requests["notifications.list"].request, ({ notifications }, { limit }) =>
    notifications.list(limit),
  ),
  notificationsUnreadCount: storeEntry(noInput, ({ notifications }) => ({ count: notifications.unreadCount() })),
  markNotificationsRead: readingEntry(requests["notifications.markRead"].request, (notifications, target) =>
    notifications.markRead(target),
  ),
  setNotificationViewing: readingEntry(
    requests["notifications.setViewing"].request,
    (notifications, { subject, viewing }) => notifications.setViewing(subject, viewing),
  ),
} satisfies OperationEntries;
