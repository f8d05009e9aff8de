/*
 * Pins the borders of both schemas: which keys fit, how long a value may be as JSON, and what is
 * not JSON at all.
 */
import { expect, test } from "vitest";
import { settingKey, settingValue } from "./settings.ts";

test.each([
  ["app.cli-command-offered", true],
  ["sandbox-starter:6f6a1d52-3b07-4b9e-9d2c-0a8f4f1f2b11", true],
  ["k".repeat(200), true],
  ["k".repeat(201), false],
  ["", false],
  ["two words", false],
  ["key\n", false],
])("the key %j", (key, fits) => {
  expect(settingKey.safeParse(key).success).toBe(fits);
});

// The quotes count too: 65534 characters make 65536, exactly 64 × 1024, and one more is too many.
test.each([
  ["a null", null, null],
  ["a nested value", { a: [1, "b", { c: false }] }, null],
  ["a text that fills the limit with its quotes", "x".repeat(65_534), null],
  ["a text one character longer", "x".repeat(65_535), "Setting value is too large."],
])("%s", (_name, value, error) => {
  expect(settingValue.safeParse(value).error?.issues[0]?.message ?? null).toBe(error);
});

test("what JSON cannot hold is no value", () => {
  const circular: unknown[] = [];
  circular.push({ circular });
  // JSON.stringify throws for the bigint and the circular list, yet would write NaN as null and
  // the date as text.
  for (const value of [undefined, Number.NaN, new Date(), 1n, { a: undefined }, () => {}, circular]) {
    expect(settingValue.safeParse(value).error?.issues[0]?.message).toBe("Setting value is not plain data.");
  }
});
