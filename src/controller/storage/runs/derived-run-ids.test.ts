/*
 * Pins derived ids to literal values, because a changed derivation would let the same run be
 * followed a second time.
 */
import { expect, test } from "vitest";
import { goalContinuationRunId, reviewFixRunId } from "./derived-run-ids.ts";

test("a run that may follow another only once gets its id from that one", () => {
  const id = "6f6a1d52-3b07-4b9e-9d2c-0a8f4f1f2b11";
  expect(reviewFixRunId(id)).toBe("5a6b58c5-4879-5731-99bf-9d2416e30609");
  expect(goalContinuationRunId(id)).toBe("db2eecf7-67de-58ce-b731-9b2b16d6abee");
});
