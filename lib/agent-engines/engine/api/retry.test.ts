/*
 * Counts how many waits retryDelay grants for different kinds of failure before it gives up.
 */
import { APICallError } from "ai";
import { expect, test } from "vitest";
import { NetworkLoginPage, ProviderSilence } from "#lib/ai-models/model-fetch.ts";
import { retryDelay } from "./retry.ts";

/**
 * Without a statusCode in `more`, the error reads as a request that got no answer.
 */
const failed = (url: string, more: object = {}) =>
  new APICallError({ message: "Failed", url, requestBodyValues: {}, isRetryable: true, ...more });
const HOSTED = "https://api.example.com/v1/responses";

test.each([
  ["has no way to the provider", failed(HOSTED), 63],
  ["meets the login page of a network", new NetworkLoginPage(), 63],
  ["loses its answer without a sign", failed(HOSTED, { statusCode: 200, cause: new ProviderSilence() }), 63],
  ["finds no server on this machine", failed("http://127.0.0.1:11434/v1/chat/completions"), 10],
  ["meets a provider that is overloaded", failed(HOSTED, { statusCode: 529 }), 10],
  ["is refused", failed(HOSTED, { statusCode: 400, isRetryable: false }), 0],
])("a request that %s is sent again as often as that may help", (_, error, times) => {
  // Failures count from 1, so the index of the first null is the number of retries: with a limit
  // of 64, failures 1 to 63 get a delay and index 63 holds null.
  const delays = Array.from({ length: 100 }, (_, index) => retryDelay(error, index + 1));
  expect(delays.indexOf(null)).toBe(times);
});
