import type { OsNotification } from "#ipc/host-messages.ts";
import {
  NOTIFICATION_PREFERENCES_SETTING,
  type NotificationPreferences,
  notificationPreferencesSchema,
  notificationSubjectSchema,
} from "#ipc/notifications.ts";
import type { Log } from "#lib/log.ts";
import { type AlertKind, osDeliveryVerdict, stickyPush } from "#lib/notifications/push/alert-policy.ts";
import type { InboxAlert, Notifications } from "../../storage/notifications.ts";
import type { Settings } from "../../storage/settings.ts";

/** Something to tell the person: in the inbox always, and as a notification when they would want to be interrupted. */
export type Alert = InboxAlert & {
  alert: AlertKind;
  /** When it happened, in milliseconds since the epoch; null: just now. */
  eventAt?: number | null;
};

type AlertSenderOptions = {
  notifications: Pick<Notifications, "recordAlert">;
  settings: Pick<Settings, "get">;
  /** Shows a notification of the operating system. Without it alerts wait in the inbox. */
  deliver?: ((notification: OsNotification) => void) | undefined;
  log: Log;
  now?: () => number;
};

/** The one road of every alert. */
export class AlertSender {
  readonly #options: AlertSenderOptions;

  constructor(options: AlertSenderOptions) {
    this.#options = options;
  }

  /** Answers whether the inbox got it. Fails only when it could not be recorded. */
  send({ alert, eventAt = null, ...entry }: Alert): boolean {
    const { notifications, log } = this.#options;
    const { recorded, viewing } = notifications.recordAlert(entry);
    try {
      if (recorded) this.#interrupt(entry, { alert, eventAt, viewing });
    } catch (error) {
      log("Could not show a notification on this Mac.", error);
    }
    return recorded;
  }

  #interrupt(
    { title, body, subject, anchor }: InboxAlert,
    event: { alert: AlertKind; eventAt: number | null; viewing: boolean },
  ): void {
    const { deliver, settings, now = Date.now } = this.#options;
    if (!deliver) return;
    const preferences = readNotificationPreferences(settings);
    const enabled = preferences.osNotifications !== false;
    if (!osDeliveryVerdict({ ...event, recorded: true, now: now(), enabled }).deliver) return;
    const known = notificationSubjectSchema.safeParse(subject).data ?? null;
    deliver({
      type: "notification",
      title,
      body,
      subject: known,
      anchor: (known && anchor) || null,
      requireInteraction: stickyPush(preferences),
    });
  }
}

/** What was never chosen, or cannot be read, counts as on. */
function readNotificationPreferences(settings: Pick<Settings, "get">): NotificationPreferences {
  try {
    return notificationPreferencesSchema.safeParse(settings.get(NOTIFICATION_PREFERENCES_SETTING)).data ?? {};
  } catch {
    return {};
  }
}
