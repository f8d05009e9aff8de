import { spawnSync } from "node:child_process";
import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";

const CIPHER = "aes-256-gcm";
const KEY_BYTES = 32;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;

/** It answers at once. */
type LocalKeychain = {
  available(): boolean;
  backend(): string;
  encrypt(text: string): Uint8Array;
  decrypt(bytes: Uint8Array): string;
};

/** There is no keychain here. Whoever asks learns that secrets would lie open, and keeps none. */
export const noKeychain: LocalKeychain = {
  available: () => true,
  backend: () => "basic_text",
  encrypt: refuse,
  decrypt: refuse,
};

function refuse(): never {
  throw new Error("This desktop has no keychain.");
}

/** For tests: seals with a key that lies in a file beside the data, which protects nothing. */
export function testKeychain(userData: () => string): LocalKeychain {
  const path = () => join(userData(), "test-keychain.key");
  return sealingWith("test_file", {
    read: () => readFileSync(path()),
    make() {
      if (!existsSync(path())) writeFileSync(path(), randomBytes(KEY_BYTES), { mode: 0o600, flag: "wx" });
    },
  });
}

/** The person may have to unlock the keyring first. */
const KEYRING_TIMEOUT_MS = 60_000;
const OWN_KEY = ["application", "tarnwick"];
const NOBODYS_KEY = ["application", "tarnwick-probe"];

/**
 * Seals with a key that the desktop's keyring keeps (GNOME Keyring, KWallet and others that speak the Secret Service).
 * Null where none answers.
 */
export function systemKeychain(env: NodeJS.ProcessEnv): LocalKeychain | null {
  const ask = (command: "lookup" | "search" | "store", args: readonly string[], input = "") => {
    const { status, stdout, stderr } = spawnSync("secret-tool", [command, ...args], {
      env,
      input,
      encoding: "utf8",
      timeout: KEYRING_TIMEOUT_MS,
    });
    // What is not there is no failure, of which something would be said.
    if (status === 0 || (status === 1 && stderr === "")) return stdout;
    throw new Error("The keyring did not answer.");
  };
  try {
    // Nothing has to be unlocked to learn that this is not there.
    ask("lookup", NOBODYS_KEY);
  } catch {
    return null;
  }
  let key: Buffer | null = null;
  return sealingWith("secret_service", {
    read() {
      if (key) return key;
      const stored = Buffer.from(ask("lookup", OWN_KEY).trim(), "hex");
      if (stored.length !== KEY_BYTES) throw new Error("The keyring gave no key for Tarnwick.");
      key = stored;
      return key;
    },
    make() {
      // A lookup in a keyring that the person does not unlock finds nothing either. A search also tells what is locked.
      if (key || ask("search", OWN_KEY)) return;
      ask("store", ["--label=Tarnwick", ...OWN_KEY], randomBytes(KEY_BYTES).toString("hex"));
    },
  });
}

/** A new key would leave all that was sealed before unreadable: `make` makes one only where there is none. */
function sealingWith(backend: string, key: { make(): void; read(): Buffer }): LocalKeychain {
  return {
    available: () => true,
    backend: () => backend,
    encrypt(text) {
      key.make();
      const nonce = randomBytes(NONCE_BYTES);
      const cipher = createCipheriv(CIPHER, key.read(), nonce);
      const sealed = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
      return Buffer.concat([nonce, cipher.getAuthTag(), sealed]);
    },
    decrypt(bytes) {
      const body = NONCE_BYTES + TAG_BYTES;
      const decipher = createDecipheriv(CIPHER, key.read(), bytes.subarray(0, NONCE_BYTES));
      decipher.setAuthTag(bytes.subarray(NONCE_BYTES, body));
      return Buffer.concat([decipher.update(bytes.subarray(body)), decipher.final()]).toString("utf8");
    },
  };
}
