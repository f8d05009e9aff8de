/*
 * Checks how parseGoalCommand sorts the text after the command into errors, subcommands and goals,
 * and how it takes a budget and a list of criteria out of an objective. The three tables make the
 * same call and differ in what they expect: no goal, a refused budget, or a goal with all its
 * parts.
 */
import { expect, test } from "vitest";
import { GOAL_USAGE, parseGoalCommand } from "./goal-command.ts";

const bullets = (count: number, text = "one") => `Fix\nCriteria:\n${`- ${text}\n`.repeat(count)}`;

// Both limits are passed by one: 13 criteria where 12 are allowed, and 2,001 characters where
// 2,000 are.
test.each([
  ["", { kind: "error", message: GOAL_USAGE }],
  [" --budget 5 ", { kind: "error", message: GOAL_USAGE }],
  [" STATUS ", { kind: "status" }],
  ["resume", { kind: "resume" }],
  [bullets(13), { kind: "error", message: "Invalid success criteria: a goal has at most 12." }],
  [
    bullets(2, "x".repeat(2_001)),
    { kind: "error", message: "Invalid success criteria: a criterion has at most 2,000 characters." },
  ],
])("%j is no goal", (args, expected) => {
  expect(parseGoalCommand(args)).toEqual(expected);
});

test.each(["2,50", "5x", "12.5x", "€5", "$ 5", "USD 5", ": 5", "=five", "1,0000"])(
  "a budget of %j is refused, not left out",
  (amount) => {
    // An amount that starts with = or : joins the flag directly, as in --budget=five; the others
    // follow a space.
    const flag = /^[=:]/.test(amount) ? `--budget${amount}` : `--budget ${amount}`;
    expect(parseGoalCommand(`Sell hats ${flag}`)).toMatchObject({
      kind: "error",
      message: expect.stringContaining("Write the budget in dollars"),
    });
  },
);

// Near misses stay in the objective: a subcommand with more words, a second --budget, a heading
// that runs on without a colon, and a bullet after a line that is none. Omitted criteria stand for
// an empty list, an omitted budget for null.
test.each<[args: string, objective: string, criteria?: [text: string, checkKind: string][], budgetUsd?: number]>([
  ["pause now", "pause now"],
  ["--budget 5 pause", "pause", [], 5],
  ["--budget 5 --budget 6 x", "--budget 6 x", [], 5],
  ["Ship it --BUDGET $0.5", "Ship it", [], 0.5],
  ["Sell hats --budget $1,000", "Sell hats", [], 1_000],
  ["Sell hats --budget=$5, then shoes", "Sell hats , then shoes", [], 5],
  ["Give the CLI a --budget option", "Give the CLI a --budget option"],
  ["Fix\nDone when the tests pass", "Fix\nDone when the tests pass"],
  [
    "--budget $12.50 Ship the export\nDone when:\n- CSV download works\n- tests pass\nKeep the old API.\n- stray bullet",
    "Ship the export\nKeep the old API.\n- stray bullet",
    [
      ["CSV download works", "human"],
      ["tests pass", "test"],
    ],
    12.5,
  ],
  ["Fix login\ncriteria: tests pass", "Fix login", [["tests pass", "test"]]],
  [
    "Fix\r\n  Done  when \r\n1) one\r\n 2. two\r\n\r\n* three\r\n",
    "Fix",
    [
      ["one", "human"],
      ["two", "human"],
      ["three", "human"],
    ],
  ],
  ["Success criteria:\n- fast", "Success criteria:\n- fast", [["fast", "human"]]],
])("%j sets a goal", (args, objective, criteria = [], budgetUsd) => {
  expect(parseGoalCommand(args)).toEqual({
    kind: "set",
    objective,
    criteria: criteria.map(([text, checkKind]) => ({ text, checkKind })),
    budgetUsd: budgetUsd ?? null,
  });
});
