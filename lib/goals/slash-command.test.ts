/*
 * Checks that the command counts only as a whole word at the start or end of a prompt, and what a
 * model reads in its place.
 */
import { expect, test } from "vitest";
import { goalPromptForModel, parseGoalSlashCommand } from "./slash-command.ts";

// A bare command gives empty arguments, unlike the null of a prompt that carries none. A second
// /goal in the middle stays in the text.
test.each([
  ["ship it /goal", "ship it"],
  ["\n/GOAL \t ship it\nDone when: it is out", "ship it\nDone when: it is out"],
  ["/goal answer GET /goal with 200", "answer GET /goal with 200"],
  ["/goal", ""],
])("the arguments of %j are %j", (text, args) => {
  expect(parseGoalSlashCommand(text)).toEqual({ slug: "goal", args });
});

test.each(["Use /goals to ship it", "See docs/goal", "Why does GET /goal answer 404?", "ship it"])(
  "%j carries no command",
  (text) => {
    expect(parseGoalSlashCommand(text)).toBe(null);
    expect(goalPromptForModel(text)).toBe(text);
  },
);

test("a model reads plain words instead of the command", () => {
  expect(goalPromptForModel("Resume /goal ")).toBe("Resume work on this thread’s standing goal.");
  expect(goalPromptForModel("/goal Ship it")).toBe("Standing goal for this thread (set with /goal):\n\nShip it");
});
