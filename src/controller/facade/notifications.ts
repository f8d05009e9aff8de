/*
 * Passes inbox operations to the notification store, each inside the shared admission. The list
 * goes out as the store gives it, while the other answers are wrapped in an object.
 */
import type { Notifications, ReadTarget } from "../storage/notifications.ts";
import type { Admission } from "./admission.ts";

/** The operations on the notifications inbox. */
export class NotificationsFacade {
  readonly #admission: Admission;
  readonly #notifications: Notifications;

  constructor(admission: Admission, notifications: Notifications) {
    this.#admission = admission;
    this.#notifications = notifications;
  }

  listNotifications(limit?: number) {
    // An absent limit is passed on as undefined, which leaves the choice to the store.
    return this.#admission.admit(() => this.#notifications.list(limit));
  }

  notificationsUnreadCount() {
    return this.#admission.admit(() => ({ count: this.#notifications.unreadCount() }));
  }

  markNotificationsRead(target: ReadTarget) {
    return this.#admission.admit(() => ({ marked: this.#notifications.markRead(target) }));
  }

  setNotificationViewing(subject: string, viewing: boolean) {
    // Answers in the same shape as an explicit read.
    return this.#admission.admit(() => ({ marked: this.#notifications.setViewing(subject, viewing) }));
  }
}
