import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Keychain } from "../types.ts";

const CIPHER = "aes-256-gcm";
const NONCE_BYTES = 12;
const TAG_BYTES = 16;

/** There is no keychain here. Whoever asks learns that secrets would lie open, and keeps none. */
export const noKeychain: Keychain = {
  available: () => true,
  backend: () => "basic_text",
  encrypt: refuse,
  decrypt: refuse,
};

function refuse(): never {
  throw new Error("This desktop has no keychain.");
}

/** For tests: seals with a key that lies in a file beside the data, which protects nothing. */
export function testKeychain(userData: () => string): Keychain {
  const key = () => {
    const path = join(userData(), "test-keychain.key");
    if (!existsSync(path)) writeFileSync(path, randomBytes(32), { mode: 0o600, flag: "wx" });
    return readFileSync(path);
  };
  return {
    available: () => true,
    backend: () => "test_file",
    encrypt(text) {
      const nonce = randomBytes(NONCE_BYTES);
      const cipher = createCipheriv(CIPHER, key(), nonce);
      const sealed = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
      return Buffer.concat([nonce, cipher.getAuthTag(), sealed]);
    },
    decrypt(bytes) {
      const body = NONCE_BYTES + TAG_BYTES;
      const decipher = createDecipheriv(CIPHER, key(), bytes.subarray(0, NONCE_BYTES));
      decipher.setAuthTag(bytes.subarray(NONCE_BYTES, body));
      return Buffer.concat([decipher.update(bytes.subarray(body)), decipher.final()]).toString("utf8");
    },
  };
}
