/*
 * Wraps the platform's keychain so that secrets go in as text and come out as base64. Sealing and
 * decrypting both ask for the keychain's state first and refuse unless it is "available". The
 * sealing methods share one function and differ in the noun within the refusal; MCP credentials
 * also have a length limit.
 */
import type { Keychain } from "#platform/types.ts";
import { MCP_LIMITS } from "#shared/mcp/limits.ts";
import { ENCRYPTION_REFUSED, SecretStorageRefused } from "./secret-storage-refused.ts";

/** Whether the keychain keeps a secret now. With "basic-text" it would store it readable for everyone. */
export type KeychainState = "available" | "unavailable" | "basic-text" | "error";

/** Sealed secrets are base64 text, which only this computer's keychain turns back. */
export type KeychainSecrets = {
  keychain(): Promise<KeychainState>;
  sealMcpCredential(payload: string): Promise<string>;
  sealApiCredential(value: string): Promise<string>;
  sealSandboxSecret(value: string): Promise<string>;
  sealOnePasswordToken(token: string): Promise<string>;
  decrypt(sealed: string): Promise<string>;
};

export function createKeychainSecrets(keychain: Keychain): KeychainSecrets {
  /** Asked anew each time: a keychain that starts later serves the next secret. */
  const state = () => keychainState(keychain);

  const sealing = (secrets: string) => async (text: string) => {
    const current = await state();
    if (current !== "available") throw new SecretStorageRefused(refusalOf(current, secrets));
    try {
      return Buffer.from(await keychain.encrypt(text)).toString("base64");
    } catch {
      // Its error may quote what it should have encrypted.
      throw new SecretStorageRefused(ENCRYPTION_REFUSED);
    }
  };

  const sealMcp = sealing("MCP credentials");

  return {
    keychain: state,
    async sealMcpCredential(payload) {
      const sealed = await sealMcp(payload);
      // Measures the sealed text, not the payload: encryption may add bytes, and base64 turns
      // every 3 bytes into 4 characters.
      if (sealed.length <= MCP_LIMITS.ciphertext) return sealed;
      throw new SecretStorageRefused(
        "These credentials are too long to be kept together. Enter fewer or shorter values. Nothing was saved.",
      );
    },
    sealApiCredential: sealing("API keys"),
    sealSandboxSecret: sealing("secrets"),
    sealOnePasswordToken: sealing("the 1Password token"),
    async decrypt(sealed) {
      if ((await state()) !== "available")
        throw new SecretStorageRefused("The system keychain could not unlock the secret.");
      // An error of the keychain passes through unchanged here, unlike in sealing. It may quote a
      // secret, so callers must not show its message; `answering` drops it.
      return keychain.decrypt(Buffer.from(sealed, "base64"));
    },
  };
}

async function keychainState(keychain: Keychain): Promise<KeychainState> {
  try {
    if (!(await keychain.available())) return "unavailable";
    // `backend` is optional. A keychain without it counts as available once `available()` has said
    // yes.
    return keychain.backend?.() === "basic_text" ? "basic-text" : "available";
  } catch {
    // A check that throws becomes a state, so callers of `keychain()` need no `catch` of their
    // own.
    return "error";
  }
}

function refusalOf(state: Exclude<KeychainState, "available">, secrets: string): string {
  const reason = {
    unavailable: "This computer’s keychain is not available",
    "basic-text": "No system keychain (such as GNOME Keyring or KWallet) is running",
    error: "The system keychain could not be checked",
  }[state];
  return `${reason}, so ${secrets} cannot be stored securely. Nothing was saved.`;
}
