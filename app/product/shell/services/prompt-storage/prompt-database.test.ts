/*
 * Replaces `indexedDB` with a stub that fails at a chosen step and checks which message a write
 * rejects with. Errors that mean a full disk become one readable text; others pass through
 * unchanged.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { createPromptDatabase } from "./prompt-database.ts";

/** A browser whose database fails to open, or to keep what it is given. */
function failWith(step: "open" | "write", error: DOMException): void {
  const transaction = { error, objectStore: () => ({ put: () => ({}) }), onabort() {} };
  const database = {
    close() {},
    transaction() {
      // The abort has to come later: the code under test assigns `onabort` only after
      // `transaction()` has returned, and an immediate call would hit the empty placeholder.
      setTimeout(() => transaction.onabort());
      return transaction;
    },
  };
  const request = { error, result: database, onerror() {}, onsuccess() {} };
  vi.stubGlobal("indexedDB", {
    open() {
      // Deferred for the same reason, as the handlers are set on the returned request.
      setTimeout(() => (step === "open" ? request.onerror() : request.onsuccess()));
      return request;
    },
  });
  // Puts the real global back even when the test fails.
  onTestFinished(() => void vi.unstubAllGlobals());
}

const FULL = "The disk is full. Free some space, then try again.";

// As Chromium tells it on a full disk.
test.each([
  ["open", "QuotaExceededError", "Encountered full disk while opening backing store for indexedDB.open.", FULL],
  ["write", "DataError", "Failed to write blobs (IOError)", FULL],
  ["write", "DataCloneError", "A function could not be cloned.", "A function could not be cloned."],
] as const)("what the person reads when the database fails to %s: %s", async (step, name, message, told) => {
  failWith(step, new DOMException(message, name));
  const database = createPromptDatabase({ name: "prompts", store: "prompts" });
  await expect(database.write("key", {})).rejects.toThrow(told);
});
