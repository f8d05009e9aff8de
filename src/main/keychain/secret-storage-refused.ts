import { Refusal } from "#shared/refusal.ts";

export const ENCRYPTION_REFUSED = "The system keychain refused to encrypt. Nothing was saved.";

/** The keychain would not seal a secret, so nothing was stored, or would not unlock one. */
export class SecretStorageRefused extends Refusal {}
