/*
 * Checks the texts for ages at the limits where one unit passes into the next, and for times that
 * lie ahead.
 */
import { expect, test } from "vitest";
import { formatRelativeTime, refreshAge, shortAge } from "./age-texts.ts";

const now = new Date(2026, 2, 30, 9, 0);

test("an age takes few characters", () => {
  // In minutes. -5 lies in the future, and 0.9 is less than a whole minute.
  const ages = [-5, 0.9, 1, 59, 60, 23 * 60, 24 * 60, 400 * 24 * 60];
  expect(ages.map((minutes) => shortAge(new Date(now.getTime() - minutes * 60_000), now))).toEqual([
    "now",
    "now",
    "1m",
    "59m",
    "1h",
    "23h",
    "1d",
    "400d",
  ]);
});

test.each([
  [59, "just now"],
  [-5, "just now"],
  [3_600, "1h ago"],
  [25 * 3_600, "1d ago"],
])("%i seconds ago reads %j", (seconds, expected) => {
  // With 0 as the present, a time before it is negative: 3600 seconds ago is -3,600,000.
  expect(formatRelativeTime(-seconds * 1_000, 0)).toBe(expected);
  expect(formatRelativeTime("nonsense")).toBe("");
});

test.each([
  [4, "just now"],
  [59, "59s ago"],
  [60, "1m ago"],
  [3_600, "1h ago"],
  [-5, "just now"],
])("data read %i seconds ago is from %s", (seconds, age) => {
  expect(refreshAge(0, seconds * 1_000)).toBe(age);
});
