/*
 * Pins down how much of a key may survive in a text, and how a Bedrock key and its region are
 * joined and split.
 */
import { expect, test } from "vitest";
import { decodeBedrockCredential, settledCredential } from "./endpoints.ts";
import { redactKeyEcho } from "./redact-key.ts";

/**
 * The slash matters: encoded for an address it becomes %2F, so that form differs from the plain
 * key.
 */
const KEY = "sk-0123456789/abcdefghijklmnopqrstuvwxyz";

// Eight characters in a row are the least that counts: "sk-01234" goes, "sk-0123" stays. Pieces
// that touch share one marker, while text between two pieces is kept and gives two.
test.each([
  ["the whole key", `Key ${KEY} is wrong`, "Key [redacted key] is wrong"],
  ["its form in an address", `?key=${encodeURIComponent(KEY)}&a=1`, "?key=[redacted key]&a=1"],
  ["eight characters of it", "Key sk-01234*** is wrong", "Key [redacted key]*** is wrong"],
  ["two pieces side by side", `${KEY.slice(0, 9)}${KEY.slice(20, 30)}.`, "[redacted key]."],
  ["two pieces apart", `${KEY.slice(0, 9)} … ${KEY.slice(20, 30)}`, "[redacted key] … [redacted key]"],
  ["seven characters", "sk-0123 is no echo", "sk-0123 is no echo"],
])("of an answer that repeats %s nothing of the key is left", (_what, text, shown) => {
  expect(redactKeyEcho(text, KEY)).toBe(shown);
});

test("a key as short as a word stays", () => {
  expect(redactKeyEcho("ollama runs here", "ollama")).toBe("ollama runs here");
});

test("a key of Bedrock names its region, or gets that of this machine's settings", () => {
  expect(decodeBedrockCredential("eu-central-1:abc")).toEqual({ region: "eu-central-1", apiKey: "abc" });
  expect(decodeBedrockCredential("ABSK:abc")).toEqual({ apiKey: "ABSK:abc" });
  // The settings default to an empty object, so the region of the machine running the tests plays
  // no part.
  const settled = (apiKey: string, env = {}) => settledCredential("amazon-bedrock", { apiKey }, env).apiKey;
  expect(settled("abc", { AWS_REGION: "us-west-2" })).toBe("us-west-2:abc");
  expect(settled("eu-central-1:abc", { AWS_REGION: "us-west-2" })).toBe("eu-central-1:abc");
  expect(settled("abc")).toBe("us-east-1:abc");
});
