/*
 * Runs standstillOf through a table of situations and compares the text and the ways on that it
 * returns. A row gives just the facts that matter to it, and the test body fills in the rest with
 * values that hold nothing up. Some rows set two reasons at once, which fixes the order in which
 * they win.
 */
import { expect, test } from "vitest";
import { DEFAULT_TARN_AUTONOMY } from "#ipc/tarn-autonomy.ts";
import { standstillOf } from "./standstill.ts";

type Case = {
  state?: "paused";
  working?: boolean;
  lastError?: string;
  blockedReason?: string;
  remainingUsd?: number;
  inFlight?: number;
  workers?: { stage: string; isReviewable?: boolean }[];
};
const asking = { stage: "waiting" };
const ready = { stage: "review", isReviewable: true };

test.each<[string, Case, string | undefined, unknown[]?]>([
  ["goes on", { workers: [ready], inFlight: 1 }, undefined],
  [
    "is paused",
    { state: "paused", lastError: "No model." },
    "Tarn is paused. What you write waits until you resume it.",
    [],
  ],
  ["has spent its allowance", { blockedReason: "Spent.", remainingUsd: 0 }, "Spent.", ["allowance", "review-now"]],
  ["waits for another reason", { blockedReason: "No prices." }, "No prices.", ["review-now"]],
  [
    "failed too often",
    { blockedReason: "Three attempts.", lastError: "No model." },
    "No model.",
    ["models", "try-again"],
  ],
  ["tries again", { lastError: "No model.", working: true }, undefined],
  [
    "waits for an answer",
    { workers: [asking, ready], inFlight: 2 },
    "“Hat” waits for your answer.",
    [{ answer: "id" }],
  ],
  ["waits for two", { workers: [asking, asking] }, "2 threads wait for your answer.", ["threads"]],
  [
    "has no place left",
    { workers: [ready], inFlight: 2 },
    "Tarn can start no further thread: 2 open, 1 of them waits for your review.",
    ["threads"],
  ],
  ["has no place left, and all work", { inFlight: 2 }, undefined],
])("the person reads what to do when Tarn %s", (_, given, text, ways) => {
  const { state = "active", working = false, lastError = null, blockedReason = null } = given;
  // The rows rest on a default maxInFlight of 2: one thread in flight leaves room, two do not.
  // With 50 dollars left nothing counts as spent, so only the row that gives 0 offers the
  // allowance.
  const { remainingUsd = 50, inFlight = 0, workers = [] } = given;
  // The cast lets the fixture leave out fields. unknownCosts is missing, and undefined > 0 is
  // simply false.
  const standstill = standstillOf({
    context: { working, lastError },
    view: {
      settings: { ...DEFAULT_TARN_AUTONOMY, state },
      status: { blockedReason, inFlight, spend24h: { ownUsd: 0, remainingUsd } },
    },
    workers: workers.map((worker) => ({ id: "id", title: "Hat", isReviewable: false, ...worker })),
  } as never);
  // A null standstill gives undefined twice, which is what a row without ways expects.
  expect([standstill?.text, standstill?.ways]).toEqual([text, ways]);
});
