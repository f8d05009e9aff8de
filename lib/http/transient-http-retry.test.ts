/*
 * Checks which thrown failures withHttpRetry answers with a second attempt.
 */
import { expect, test } from "vitest";
import { withHttpRetry } from "./transient-http-retry.ts";

test.each([
  ["a lost connection", new TypeError("fetch failed"), {}, 2],
  ["one that may have arrived", new TypeError("fetch failed"), { retryOnTransportThrow: false }, 1],
  ["a time limit", new DOMException("The operation was aborted.", "TimeoutError"), {}, 1],
])("after %s", async (_, failure, options, attempts) => {
  let count = 0;
  const attempt = async () => {
    count++;
    // Only the first attempt fails, so a repeat succeeds, after a real wait of 250 ms.
    if (count === 1) throw failure;
    return new Response("Here.");
  };
  // Turns a rejection into a value, to compare it with the very error thrown.
  const reply = await withHttpRetry(attempt, options).catch((error) => error);
  expect(count).toBe(attempts);
  if (attempts === 1) expect(reply).toBe(failure);
});
