/*
 * Reads and patches three stored settings in the shape that windows expect. Each sits in a
 * `StoredRecord` with a function that interprets the stored value, and a patch is answered in the
 * same shape as a read. The GitHub settings also include the state of the command line tool, asked
 * of the controller each time.
 */
import { conversationPreferencesSchema, DEFAULT_PREFERENCES, PREFERENCES_SETTING } from "#ipc/app.ts";
import {
  GITHUB_CAPABILITIES_SETTING,
  type GithubCliStatus,
  type GithubSettings,
  githubCliStatusSchema,
  githubFollowUpCapabilitiesSchema,
} from "#ipc/github.ts";
import {
  NOTIFICATION_PREFERENCES_SETTING,
  type NotificationPreferences,
  type NotificationSettings,
  notificationPreferencesSchema,
} from "#ipc/notifications.ts";
import type { CheckedRequest } from "#ipc/operations.ts";
import {
  GITHUB_CAPABILITIES,
  type GithubCapabilities,
  normalizeGithubCapabilities,
  storedGithubCapabilityChoices,
} from "#shared/github-app/capability-registry.ts";
import type { AskController } from "./ask-controller.ts";
import { type SettingsAccess, StoredRecord } from "./stored-record.ts";

/**
 * Begins with a space because it is appended to a description.
 */
const OUTSIDERS_NOTE = " Comments from people without write access are left for you.";

/** The settings that windows see in another shape than the one in which they are stored. */
export function createShapedSettings(settings: SettingsAccess, ask: AskController) {
  // A stored value that fails the schema has no `data`, so the defaults take its place as a whole.
  const preferences = new StoredRecord(
    settings,
    PREFERENCES_SETTING,
    (stored) => conversationPreferencesSchema.safeParse(stored).data ?? DEFAULT_PREFERENCES,
  );
  // Falls back to no choices, which `toNotificationSettings` reads as both switched on.
  const notifications = new StoredRecord<NotificationPreferences>(
    settings,
    NOTIFICATION_PREFERENCES_SETTING,
    (stored) => notificationPreferencesSchema.safeParse(stored).data ?? {},
  );
  const github = new StoredRecord(settings, GITHUB_CAPABILITIES_SETTING, storedGithubCapabilityChoices);

  // A failed check is reported as a missing tool, so the capabilities can still be shown and
  // changed.
  const githubSettings = async (choices: Partial<GithubCapabilities>) => {
    const cli = await ask("githubCliStatus", {}, githubCliStatusSchema).catch((): GithubCliStatus => {
      return { state: "missing", login: null, message: "Could not check GitHub CLI." };
    });
    return toGithubSettings(cli, choices);
  };

  return {
    "app.preferences.get": () => preferences.read(),
    "app.preferences.patch": (patch: CheckedRequest<"app.preferences.patch">) => preferences.patch(patch),

    notificationPreferences: async () => toNotificationSettings(await notifications.read()),
    patchNotificationPreferences: async ({ enabled, sticky }: CheckedRequest<"notifications.settings.patch">) =>
      toNotificationSettings(await notifications.patch({ osNotifications: enabled, stickyPush: sticky })),

    "github.settings.get": async () => githubSettings(await github.read()),
    "github.settings.patch": async (patch: CheckedRequest<"github.settings.patch">) =>
      githubSettings(await github.patch(patch)),
  };
}

/** Both are on until the person switches them off. */
function toNotificationSettings(stored: NotificationPreferences): Omit<NotificationSettings, "supported"> {
  // Compares with false, so an absent choice counts as on: `{}` gives true for both, `{
  // stickyPush: false }` switches off just the second.
  return { enabled: stored.osNotifications !== false, sticky: stored.stickyPush !== false };
}

function toGithubSettings(cli: GithubCliStatus, choices: Partial<GithubCapabilities>): GithubSettings {
  return {
    cli,
    capabilities: githubFollowUpCapabilitiesSchema.strip().parse(normalizeGithubCapabilities(choices)),
    registry: githubFollowUpCapabilitiesSchema.keyof().options.map((id) => {
      // Every key of the schema needs an entry in `GITHUB_CAPABILITIES`; without one, this
      // destructuring throws.
      const { label, description } = GITHUB_CAPABILITIES.find((capability) => capability.id === id)!;
      return { id, label, description: id === "addressReviewComments" ? description + OUTSIDERS_NOTE : description };
    }),
  };
}
