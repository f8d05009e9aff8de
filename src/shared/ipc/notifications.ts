import { z } from "zod";
import { uuidSchema } from "#shared/ids.ts";
import { FORUM_TOPIC_SUBJECT_PATTERN, THREAD_SUBJECT_PATTERN } from "#shared/notifications/subjects.ts";
import { noRequest, operation } from "./envelope.ts";

export const notificationSubjectSchema = z
  .string()
  .refine(
    (subject) => THREAD_SUBJECT_PATTERN.test(subject) || FORUM_TOPIC_SUBJECT_PATTERN.test(subject),
    "Not a thread or forum topic subject.",
  );

/** Where in its subject a click on a notification lands, such as one post of a forum topic. */
export const notificationAnchorSchema = z.string().regex(/^[A-Za-z0-9_-]{1,80}$/);

export const localNotificationSchema = z.strictObject({
  id: uuidSchema,
  title: z.string().max(2_000),
  body: z.string().max(10_000),
  subject: notificationSubjectSchema.nullable(),
  anchor: notificationAnchorSchema.nullable(),
  threadTitle: z.string().max(500).nullable(),
  createdAt: z.string(),
  readAt: z.string().nullable(),
});
export type LocalNotification = z.infer<typeof localNotificationSchema>;

const count = z.int().min(0);

export const localInboxSchema = z.strictObject({
  items: z.array(localNotificationSchema).max(200),
  unreadCount: count,
});
export type LocalInbox = z.infer<typeof localInboxSchema>;

/** The settings key of the notification preferences. */
export const NOTIFICATION_PREFERENCES_SETTING = "notification-preferences";
/** The preferences as they are stored; both count as on until they are stored as false. */
export const notificationPreferencesSchema = z.object({
  osNotifications: z.boolean().optional(),
  stickyPush: z.boolean().optional(),
});
export type NotificationPreferences = z.infer<typeof notificationPreferencesSchema>;

export const notificationSettingsSchema = z.strictObject({
  /** Whether this Mac can show notifications at all. */
  supported: z.boolean(),
  enabled: z.boolean(),
  /** Notifications stay on screen until the person acts. */
  sticky: z.boolean(),
});
export type NotificationSettings = z.infer<typeof notificationSettingsSchema>;

const marked = z.strictObject({ marked: count });

export const notifications = {
  "notifications.list": operation(z.strictObject({ limit: z.int().min(1).max(200).optional() }), localInboxSchema),
  "notifications.unreadCount": operation(noRequest, z.strictObject({ count })),
  "notifications.markRead": operation(
    z.union([
      z.strictObject({ ids: z.array(uuidSchema).min(1).max(200) }),
      z.strictObject({ all: z.literal(true) }),
      z.strictObject({ subject: notificationSubjectSchema }),
    ]),
    marked,
  ),
  "notifications.setViewing": operation(
    z.strictObject({ subject: notificationSubjectSchema, viewing: z.boolean() }),
    marked,
  ),
  "notifications.settings.get": operation(noRequest, notificationSettingsSchema),
  "notifications.settings.patch": operation(
    z.strictObject({ enabled: z.boolean().optional(), sticky: z.boolean().optional() }),
    notificationSettingsSchema,
  ),
};
