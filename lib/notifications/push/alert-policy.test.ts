/*
 * Checks when news gets too old: at 300,000 ms it is still fresh, one more makes it stale, and
 * "toString" falls to the default policy.
 */
import { expect, test } from "vitest";
import { isStaleAlert } from "./alert-policy.ts";

test.each([
  ["completed", 0, 300_000, false],
  ["completed", 0, 300_001, true],
  ["completed", null, 300_001, false],
  ["run_blocked", 0, 9e9, false],
  ["toString", 0, 9e9, false],
])("news of the kind %s from %s is stale at %i: %s", (kind, eventAt, now, stale) => {
  expect(isStaleAlert(kind, eventAt, now)).toBe(stale);
});
