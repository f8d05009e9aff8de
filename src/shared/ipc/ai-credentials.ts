import { z } from "zod";
import { CREDENTIAL_INPUT_LIMITS, ENGINES, PROVIDERS } from "#shared/engines/provider-catalog.ts";
import { uuidSchema } from "#shared/ids.ts";
import { noRequest, operation } from "./envelope.ts";
import { sealedTextSchema } from "./sealed-text.ts";

const engine = z.enum(ENGINES);
const provider = z.enum(PROVIDERS);

/** A stored API key as a window sees it: without the key. */
export const apiCredentialSummarySchema = z.strictObject({
  id: uuidSchema,
  engine,
  provider,
  kind: z.literal("api-key"),
  label: z.string().max(CREDENTIAL_INPUT_LIMITS.label),
  baseUrl: z.string().max(CREDENTIAL_INPUT_LIMITS.baseUrl).nullable(),
  createdAt: z.string(),
  updatedAt: z.string(),
});
export type ApiCredentialSummary = z.infer<typeof apiCredentialSummarySchema>;

export const apiCredentialTestSchema = z.strictObject({
  ok: z.boolean(),
  modelTried: z.string().max(300),
  message: z.string().max(2_000).optional(),
});
export type ApiCredentialTest = z.infer<typeof apiCredentialTestSchema>;

/** The variable in which the environment that started the application may hold a provider's key. */
export const apiKeyVariableSchema = z.strictObject({ provider, name: z.string().max(100), isSet: z.boolean() });
export type ApiKeyVariable = z.infer<typeof apiKeyVariableSchema>;

const newCredential = z.strictObject({
  engine,
  provider,
  label: z.string().min(1).max(CREDENTIAL_INPUT_LIMITS.label),
  baseUrl: z.url().max(CREDENTIAL_INPUT_LIMITS.baseUrl).optional(),
});
/** What the controller gets of a new key: main has sealed its value. */
export const createApiCredentialInput = newCredential.extend({ ciphertext: sealedTextSchema });

const credential = z.strictObject({ id: uuidSchema });

export const aiCredentials = {
  "aiCredentials.list": operation(noRequest, z.array(apiCredentialSummarySchema).max(200)),
  /** Where keys are found on a desktop without a keychain, which can save none; null where they are saved. */
  "aiCredentials.variables": operation(noRequest, z.array(apiKeyVariableSchema).max(100).nullable()),
  "aiCredentials.create": operation(
    newCredential.extend({ value: z.string().min(1).max(CREDENTIAL_INPUT_LIMITS.value) }),
    apiCredentialSummarySchema,
  ),
  "aiCredentials.delete": operation(credential, z.strictObject({ deleted: z.literal(true) })),
  /** Sends the provider one inexpensive request. */
  "aiCredentials.test": operation(credential, apiCredentialTestSchema),
};
