/*
 * Checks which secret names are accepted and, for the others, which reason is given.
 */
import { expect, test } from "vitest";
import { validateSecretName } from "./secret-name.ts";

// The 129 letters stand one above the limit of 128: a first character and up to 127 more.
test.each([
  ["API_KEY", undefined],
  ["_KEY2", undefined],
  ["", "invalid"],
  ["api_key", "invalid"],
  ["2FA", "invalid"],
  ["K".repeat(129), "invalid"],
  ["PUBLIC_URL", "browser"],
  ["NEXT_PUBLIC_URL", "browser"],
  ["PATH", "reserved"],
  ["TARN_TOKEN", "reserved"],
])("the secret name %j is refused as %s", (name, reason) => {
  const verdict = validateSecretName(name);
  expect(verdict.ok ? undefined : verdict.reason).toBe(reason);
});
