/*
 * Passes requests about API credentials to their store, through `storeEntry`, so they work without
 * a run side. Deleting and testing name a credential by its id, whereas the ciphertext is looked
 * up by provider, which must be one of `PROVIDERS`.
 */
import { z } from "zod";
import { createApiCredentialInput } from "#ipc/ai-credentials.ts";
import { PROVIDERS } from "#shared/engines/provider-catalog.ts";
import { uuidSchema } from "#shared/ids.ts";
import type { OperationEntries } from "./entry.ts";
import { noInput, storeEntry } from "./entry.ts";

/**
 * Strict, so a request with further keys is refused.
 */
const credential = z.strictObject({ id: uuidSchema });

export const credentialOperations = {
  listApiCredentials: storeEntry(noInput, ({ apiCredentials }) => apiCredentials.list()),
  createApiCredential: storeEntry(createApiCredentialInput, ({ apiCredentials }, input) =>
    apiCredentials.create(input),
  ),
  deleteApiCredential: storeEntry(credential, ({ apiCredentials }, { id }) => apiCredentials.remove(id)),
  testApiCredential: storeEntry(credential, ({ apiCredentials }, { id }) => apiCredentials.test(id)),
  getApiCredentialCiphertext: storeEntry(z.strictObject({ provider: z.enum(PROVIDERS) }), ({ apiCredentials }, input) =>
    apiCredentials.ciphertext(input.provider),
  ),
} satisfies OperationEntries;
