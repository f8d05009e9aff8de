/*
 * Runs requests through the contracts for approving criteria and for changing a goal, and compares
 * what comes out: the parsed request, an error message or a refusal. Each row alters one valid
 * base request, so its outcome hangs on that change alone.
 */
import { expect, test } from "vitest";
import { received, refused } from "#test/contract.ts";
import { goals } from "./goals.ts";

const id = "11111111-2222-3333-4444-555555555555";
const approval = { threadId: id, goalId: id, queryId: id, token: "t" };
const settings = {
  threadId: id,
  goalId: id,
  objective: "Ship it",
  criteria: [{ text: "tests pass", checkKind: "test" }],
  maxTurns: 250,
  budgetUsd: null,
};

// Trimming comes after the length check: 2,000 letters and a space are 2,001 characters and
// refused, though trimmed they would be 2,000.
test.each([
  ["a criterion is trimmed", ["  tests pass\n"], { ...approval, criteria: ["tests pass"] }],
  ["a blank criterion says what is wrong", ["ok", " \n "], "Criterion cannot be blank."],
  ["an empty criterion says the same", [""], "Criterion cannot be blank."],
  ["white space counts towards a criterion's length", [`${"x".repeat(2_000)} `], refused],
  ["no criterion at all", [], refused],
  ["a thirteenth criterion", Array(13).fill("ok"), refused],
])("approving criteria: %s", (_case, criteria, expected) => {
  expect(received(goals["goals.approveCriteria"], { ...approval, criteria })).toEqual(expected);
});

/**
 * Holds the objective's limit, PROMPT_MAX, to at least 200,000 characters.
 */
const long = { objective: "x".repeat(200_000) };
const work = { criteria: [{ text: "x".repeat(4_000), checkKind: "artifact" }] };

test.each([
  ["the upper limits", { budgetUsd: 10_000 }, { ...settings, budgetUsd: 10_000 }],
  ["an objective as long as a prompt", long, { ...settings, ...long }],
  ["the brief of a thread that Tarn began", work, { ...settings, ...work }],
  ["an objective is trimmed", { objective: " Ship it " }, settings],
  [
    "a criterion drops what it does not know",
    { criteria: [{ text: "tests pass", checkKind: "test", status: "proven" }] },
    settings,
  ],
  ["an objective of white space", { objective: "  " }, refused],
  ["no criteria", { criteria: [] }, refused],
  ["a criterion without its check kind", { criteria: [{ text: "tests pass" }] }, refused],
  ["no turns", { maxTurns: 0 }, refused],
  ["251 turns", { maxTurns: 251 }, refused],
  ["a budget of nothing", { budgetUsd: 0 }, refused],
  ["a budget above the limit", { budgetUsd: 10_000.01 }, refused],
  ["a budget left out", { budgetUsd: undefined }, refused],
  ["an unknown field", { state: "paused" }, refused],
])("changing a goal: %s", (_case, change, expected) => {
  // The change is spread last and so replaces fields of the base. An undefined budget therefore
  // overwrites the null: null is a valid budget, but the field may not be left out.
  expect(received(goals["goals.update"], { ...settings, ...change })).toEqual(expected);
});
