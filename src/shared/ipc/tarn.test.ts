/*
 * Sends variations of valid requests through the contracts of Tarn's operations, and checks the
 * fixed limits in the autonomy view. A row expects the parsed request, in which defaults and
 * trimming show, or `refused`; where acceptance alone matters, any object will do.
 */
import { expect, test } from "vitest";
import { received, refused } from "#test/contract.ts";
import { tarn } from "./tarn.ts";
import { DEFAULT_TARN_AUTONOMY, tarnAutonomy, tarnAutonomyViewSchema } from "./tarn-autonomy.ts";
import { tarnWorkers } from "./tarn-workers.ts";

const id = "11111111-2222-3333-4444-555555555555";
const accepted = expect.any(Object);

// Trimming comes before the length check: " " becomes an empty string and misses the minimum of 1,
// so only null can mean no schedule.
test.each([
  ["the defaults", {}, { settings: DEFAULT_TARN_AUTONOMY }],
  [
    "blanks around a schedule",
    { cadenceCron: " 0 9 * * * " },
    { settings: { ...DEFAULT_TARN_AUTONOMY, cadenceCron: "0 9 * * *" } },
  ],
  ["a blank schedule", { cadenceCron: " " }, refused],
  ["no worker", { maxInFlight: 0 }, refused],
  ["17 workers", { maxInFlight: 17 }, refused],
  ["a cap of 10,000 dollars", { dailySpendCapUsd: 10_000 }, accepted],
  ["a higher cap", { totalDailySpendCapUsd: 10_000.01 }, refused],
  ["an unknown field", { colour: "red" }, refused],
])("Tarn may act with %s", (_case, change, expected) => {
  // The change is spread last to override the defaults, so a row differs from valid settings only
  // in what it names.
  const request = { settings: { ...DEFAULT_TARN_AUTONOMY, ...change } };
  expect(received(tarnAutonomy["tarn.autonomy.set"], request)).toEqual(expected);
});

test.each([
  [{}, { threadId: id, maxChars: 30_000 }],
  [{ maxChars: 999 }, refused],
  [{ maxChars: 80_000 }, accepted],
  [{ maxChars: 80_001 }, refused],
])("a worker is read with %j", (change, expected) => {
  expect(received(tarnWorkers["tarn.worker.read"], { threadId: id, ...change })).toEqual(expected);
});

test("a review and a message say something", () => {
  const review = { threadId: id, expectedLatestRunId: id, action: "resolve", reason: " " };
  expect(received(tarnWorkers["tarn.worker.review"], review)).toEqual(refused);
  expect(received(tarn["tarn.send"], { requestId: id, body: " " })).toEqual(refused);
});

// Both limits are literals in the schema, so 21 is refused just because it is not 20.
test("the limit of automatic reviews is fixed", () => {
  const { cycles24h } = tarnAutonomyViewSchema.shape.status.shape;
  const cycles = { automatic: 0, human: 0, automaticLimit: 20, humanLimit: 50 };
  expect(cycles24h.safeParse(cycles).success).toBe(true);
  expect(cycles24h.safeParse({ ...cycles, automaticLimit: 21 }).success).toBe(false);
});
