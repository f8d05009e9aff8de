import { safeStorage } from "electron";
import type { Keychain } from "../types.ts";

export const keychain: Keychain = {
  available: () => safeStorage.isEncryptionAvailable(),
  // Elsewhere there is only one, and no question for it.
  ...(process.platform === "linux" && { backend: () => safeStorage.getSelectedStorageBackend() }),
  encrypt: (text) => safeStorage.encryptString(text),
  decrypt: (bytes) => safeStorage.decryptString(Buffer.from(bytes)),
};
