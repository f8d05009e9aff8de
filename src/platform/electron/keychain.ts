import { safeStorage } from "electron";
import type { Keychain } from "../types.ts";

export const keychain: Keychain = {
  available: () => safeStorage.isAsyncEncryptionAvailable(),
  // Elsewhere there is only one, and no question for it.
  ...(process.platform === "linux" && { backend: () => safeStorage.getSelectedStorageBackend() }),
  encrypt: (text) => safeStorage.encryptStringAsync(text),
  decrypt: async (bytes) => (await safeStorage.decryptStringAsync(Buffer.from(bytes))).result,
};
