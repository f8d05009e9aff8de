/*
 * Checks that only whole words make a name secret: "author" begins with "auth" but does not count.
 */
import { expect, test } from "vitest";
import { sensitiveName } from "./sensitive-name.ts";

test.each([
  ["apiKey", true],
  ["X-Auth-Token", true],
  ["zip_code", true],
  ["session_id", true],
  ["SAMLResponse", true],
  ["data-token", true],
  ["data-tokenizer", false],
  ["author", false],
  ["keyboard", false],
])("a value named %s is secret: %s", (name, isSecret) => {
  expect(sensitiveName(name)).toBe(isSecret);
});
