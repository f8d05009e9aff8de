import { z } from "zod";
import { PROVIDERS } from "#shared/engines/provider-catalog.ts";
import { uuidSchema } from "#shared/ids.ts";
import { notificationAnchorSchema, notificationSubjectSchema } from "./notifications.ts";
import { sandboxSecretSchema, savedSecretSchema } from "./sandbox-secret-fields.ts";

// Main alone can use the operating system's keychain. The controller asks it with host requests and shows
// notifications with host events. The plaintexts in the replies go to the controller and nowhere else.

/** How long the controller waits for main's answer; the person may be looking at a keychain dialog. */
export const HOST_REQUEST_TIMEOUT_MS = 120_000;
export const HOST_MAX_MCP_CREDENTIAL = 150_000;
export const HOST_MAX_SANDBOX_SECRETS = 500;

/** The secrets that an installation makes for itself. */
export const INSTALLATION_SECRET_NAMES = ["supabase"] as const;
export type InstallationSecretName = (typeof INSTALLATION_SECRET_NAMES)[number];

const id = z.int().min(0);
const installationSecretName = z.enum(INSTALLATION_SECRET_NAMES);
const installationSecret = z.string().regex(/^[0-9a-f]{64}$/);
const mcpCredential = z.string().min(1).max(HOST_MAX_MCP_CREDENTIAL);
const base64 = (max: number) =>
  z
    .string()
    .max(max)
    .regex(/^[A-Za-z0-9+/]+={0,2}$/);

const hostRequestSchema = z.discriminatedUnion("type", [
  z.strictObject({ id, type: z.literal("unlockMcpCredential"), connectionId: uuidSchema }),
  z.strictObject({ id, type: z.literal("sealMcpCredential"), payload: mcpCredential }),
  z.strictObject({
    id,
    type: z.literal("sealInstallationSecret"),
    name: installationSecretName,
    secret: installationSecret,
  }),
  z.strictObject({ id, type: z.literal("unlockInstallationSecret"), name: installationSecretName }),
  z.strictObject({ id, type: z.literal("unlockApiCredential"), provider: z.enum(PROVIDERS) }),
  z.strictObject({
    id,
    type: z.literal("unlockSandboxSecrets"),
    projectId: uuidSchema,
    threadId: uuidSchema.nullable(),
    /** The only one to unlock; absent for all of them. */
    secret: savedSecretSchema.optional(),
  }),
  z.strictObject({ id, type: z.literal("unlockOnePasswordToken"), projectId: uuidSchema }),
]);
export const hostRequestMessage = z.strictObject({ hostRequest: hostRequestSchema });
export type HostRequest = z.infer<typeof hostRequestSchema>;
export type HostRequestType = HostRequest["type"];

const refusal = z.strictObject({ ok: z.literal(false), reason: z.string().min(1).max(500) });
const success = <Fields extends z.core.$ZodLooseShape>(fields: Fields) =>
  z.strictObject({ ok: z.literal(true), ...fields });

const mcpCredentialUnlocked = success({ credential: mcpCredential });
const mcpCredentialSealed = success({ ciphertext: base64(250_000) });
const installationSecretSealed = success({ sealed: base64(4_096) });
const installationSecretUnlocked = success({ secret: installationSecret });
const apiCredentialUnlocked = success({ apiKey: z.string().min(1).max(8_000) });
const sandboxSecretsUnlocked = success({ secrets: z.array(sandboxSecretSchema).max(HOST_MAX_SANDBOX_SECRETS) });
const onePasswordTokenUnlocked = success({ token: z.string().min(1).max(8_000) });

export const unlockMcpCredentialResult = z.discriminatedUnion("ok", [mcpCredentialUnlocked, refusal]);
export const sealMcpCredentialResult = z.discriminatedUnion("ok", [mcpCredentialSealed, refusal]);
export const sealInstallationSecretResult = z.discriminatedUnion("ok", [installationSecretSealed, refusal]);
export const unlockInstallationSecretResult = z.discriminatedUnion("ok", [installationSecretUnlocked, refusal]);
export const unlockApiCredentialResult = z.discriminatedUnion("ok", [apiCredentialUnlocked, refusal]);
export const unlockSandboxSecretsResult = z.discriminatedUnion("ok", [sandboxSecretsUnlocked, refusal]);
export const unlockOnePasswordTokenResult = z.discriminatedUnion("ok", [onePasswordTokenUnlocked, refusal]);

/** What main may answer to each type of request. */
export const hostResults = {
  unlockMcpCredential: unlockMcpCredentialResult,
  sealMcpCredential: sealMcpCredentialResult,
  sealInstallationSecret: sealInstallationSecretResult,
  unlockInstallationSecret: unlockInstallationSecretResult,
  unlockApiCredential: unlockApiCredentialResult,
  unlockSandboxSecrets: unlockSandboxSecretsResult,
  unlockOnePasswordToken: unlockOnePasswordTokenResult,
} satisfies Record<HostRequestType, z.ZodType>;
export type HostResult<Type extends HostRequestType = HostRequestType> = z.infer<(typeof hostResults)[Type]>;

/** A reply names no type: who asked finds the request by its id and looks for the field that the type answers with. */
const hostReplySchema = z.union([
  mcpCredentialUnlocked.extend({ id }),
  mcpCredentialSealed.extend({ id }),
  installationSecretSealed.extend({ id }),
  installationSecretUnlocked.extend({ id }),
  apiCredentialUnlocked.extend({ id }),
  sandboxSecretsUnlocked.extend({ id }),
  onePasswordTokenUnlocked.extend({ id }),
  refusal.extend({ id }),
]);
export const hostReplyMessage = z.strictObject({ hostReply: hostReplySchema });
export type HostReply = z.infer<typeof hostReplySchema>;

/** A notification of the operating system that the controller asks main to show. */
export const osNotificationSchema = z.strictObject({
  type: z.literal("notification"),
  title: z.string().min(1).max(2_000),
  body: z.string().max(10_000),
  /** Where a click leads; null for the inbox. */
  subject: notificationSubjectSchema.nullable(),
  anchor: notificationAnchorSchema.nullable(),
  requireInteraction: z.boolean(),
});
export type OsNotification = z.infer<typeof osNotificationSchema>;
export const hostEventMessage = z.strictObject({ hostEvent: osNotificationSchema });

function hasOwnField(message: unknown, key: string): boolean {
  return typeof message === "object" && message !== null && Object.hasOwn(message, key);
}

/** Whether a message means to be a host request, well formed or not. */
export function isHostRequestShape(message: unknown): message is { hostRequest: unknown } {
  return hasOwnField(message, "hostRequest");
}

/** Whether a message means to be a host reply, well formed or not. */
export function isHostReplyShape(message: unknown): message is { hostReply: unknown } {
  return hasOwnField(message, "hostReply");
}

/** Whether a message means to be a host event, well formed or not. */
export function isHostEventShape(message: unknown): message is { hostEvent: unknown } {
  return hasOwnField(message, "hostEvent");
}

const carriesId = z.object({ id });

/** The id of a host request or reply that may be malformed otherwise, so that it can still be answered or settled. */
export function hostMessageId(message: unknown, key: "hostRequest" | "hostReply"): number | null {
  if (!hasOwnField(message, key)) return null;
  return carriesId.safeParse((message as Record<typeof key, unknown>)[key]).data?.id ?? null;
}
