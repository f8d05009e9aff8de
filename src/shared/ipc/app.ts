import { z } from "zod";
import { uuidSchema } from "#shared/ids.ts";
import { LOCAL_APP_ORIGIN } from "#shared/links/app-origin.ts";
import { modelSelectionSchema } from "#shared/product/model-selection.ts";
import { threadModeSettingSchema } from "#shared/product/thread-vocabulary.ts";
import { SANDBOXED_FRAME_KINDS, SANDBOXED_FRAME_MAX_CHARS } from "#shared/transcript/sandboxed-frames.ts";
import { controllerStatusSchema } from "./controller-status.ts";
import { noReply, noRequest, operation } from "./envelope.ts";

export const themeSourceSchema = z.enum(["system", "light", "dark"]);
export type ThemeSource = z.infer<typeof themeSourceSchema>;

/** The main window is the one that opens while there is none; every other one is detached. */
export const appWindowRoleSchema = z.enum(["main", "detached"]);
export type AppWindowRole = z.infer<typeof appWindowRoleSchema>;

/** What the person prefers in conversations, wherever they open one. */
export const conversationPreferencesSchema = z.strictObject({
  /** Expand the agents' thinking blocks. */
  showThinking: z.boolean(),
  showDiffs: z.boolean(),
  defaultModelSelection: modelSelectionSchema.nullable(),
  /** The last model that the person chose by hand, kept while the product picks. */
  lastManualModelSelection: modelSelectionSchema.nullable(),
  defaultModeSetting: threadModeSettingSchema.nullable(),
});
export type ConversationPreferences = z.infer<typeof conversationPreferencesSchema>;
export const conversationPreferencesPatchSchema = conversationPreferencesSchema.partial();
export type ConversationPreferencesPatch = z.infer<typeof conversationPreferencesPatchSchema>;

/** The settings key of the conversation preferences. */
export const PREFERENCES_SETTING = "conversation-preferences";
/** What holds while nothing is stored, or something that no longer fits. */
export const DEFAULT_PREFERENCES: ConversationPreferences = {
  showThinking: false,
  showDiffs: true,
  defaultModelSelection: null,
  lastManualModelSelection: null,
  defaultModeSetting: null,
};

export const previewHttpsStatusSchema = z.strictObject({
  /** The preview certificate authority has its root certificate. */
  ready: z.boolean(),
  /** The person's login keychain trusts that root. */
  trusted: z.boolean(),
  /** Where the running preview proxy answers HTTPS. */
  port: z.int().min(1_024).max(65_535).nullable(),
  notice: z.string().nullable(),
});
export type PreviewHttpsStatus = z.infer<typeof previewHttpsStatusSchema>;

const backupReply = z.strictObject({
  cancelled: z.boolean(),
  /** The backup folder that was written or read. */
  path: z.string().optional(),
  message: z.string().optional(),
});

const sandboxedFrameUrl = new RegExp(
  `^${LOCAL_APP_ORIGIN}/api/sandboxed-frames/(${SANDBOXED_FRAME_KINDS.join("|")})/[0-9a-f]{64}$`,
);

export const app = {
  "app.controller.status": operation(noRequest, controllerStatusSchema),
  "app.controller.retry": operation(noRequest, controllerStatusSchema),
  "app.backup.export": operation(noRequest, backupReply),
  "app.backup.restore": operation(noRequest, backupReply),
  "app.previewHttps.status": operation(noRequest, previewHttpsStatusSchema),
  "app.previewHttps.trust": operation(noRequest, previewHttpsStatusSchema),
  "app.update.status": operation(
    noRequest,
    z.strictObject({ ready: z.boolean(), version: z.string().max(64).nullable() }),
  ),
  "app.update.restart": operation(noRequest, z.strictObject({ restarting: z.boolean() })),
  "app.bootstrap": operation(
    noRequest,
    z.strictObject({
      installationId: z.string().min(1).max(200),
      viewerName: z.string().min(1).max(200),
      platform: z.string().max(32),
      appVersion: z.string().max(64),
    }),
  ),
  "app.preferences.get": operation(noRequest, conversationPreferencesSchema),
  "app.preferences.patch": operation(conversationPreferencesPatchSchema, conversationPreferencesSchema),
  "app.setThemeSource": operation(z.strictObject({ source: themeSourceSchema }), noReply),
  "app.openExternal": operation(z.strictObject({ url: z.string().min(1).max(2_048) }), noReply),
  "app.window.describe": operation(noRequest, z.strictObject({ role: appWindowRoleSchema })),
  "app.window.prepareTabDrag": operation(noRequest, noReply),
  /** Main follows the cursor itself; a tab that is the window's last is not detachable. */
  "app.window.tabDragStarted": operation(z.strictObject({ threadId: uuidSchema, detachable: z.boolean() }), noReply),
  /** `accepted`: some window took the drop. `detached`: the thread stays in a window of its own, so its tab closes. */
  "app.window.tabDragEnded": operation(
    z.strictObject({ accepted: z.boolean() }),
    z.strictObject({ detached: z.boolean() }),
  ),
  "app.window.close": operation(noRequest, noReply),
  /** The URL serves the document with its kind's own policy, which a document framed inline would not get. */
  "app.sandboxedFrame": operation(
    z.strictObject({
      kind: z.enum(SANDBOXED_FRAME_KINDS),
      document: z.string().min(1).max(SANDBOXED_FRAME_MAX_CHARS),
    }),
    z.strictObject({ url: z.string().regex(sandboxedFrameUrl) }),
  ),
};
