/*
 * Checks how a model's answer about a run's response becomes a verdict, and how long texts are
 * shortened. Each table row sends one answer through `read`, with a fixed response and one open
 * pull request, and lists the verdict fields it is about, or null where no verdict may come out.
 * The last test pins down where a summary and a classifier excerpt are cut.
 */
import { expect, test } from "vitest";
import { classifierExcerpt } from "./classify-response.ts";
import { readResponseAnswer } from "./response-answer.ts";

/**
 * The double blank and the line break are missing from the `blockingRequest` below, so the rows
 * hold only if white space is evened out before the two are compared.
 */
const response = "I stopped.\n\nWhich  colour should\nthe hats have?";
const openPullRequests = [{ url: "https://example.com/1" }];
const read = (answer: object | string) =>
  readResponseAnswer(typeof answer === "string" ? answer : JSON.stringify(answer), { response, openPullRequests });

const question = {
  requestFulfilled: false,
  blockingRequest: "Which colour should the hats have?",
  nextStep: "reply_in_chat",
  reason: "choice",
  summary: "Choose a colour. ",
};
const act = { ...question, nextStep: "act_elsewhere", awaitedAction: "pr_decision" };

test.each<[string, object | string, object | null]>([
  ["a question", question, { disposition: "awaiting_user", reason: "choice", summary: "Choose a colour" }],
  ["a question for no known reason", { ...question, reason: "because" }, { reason: "other" }],
  ["a question with words around it", `So: ${JSON.stringify(question)}.`, { disposition: "awaiting_user" }],
  [
    "a question that the response does not ask",
    { ...question, blockingRequest: "Which size?" },
    { disposition: "needs_review", reason: null, blockingRequest: null, summary: null },
  ],
  [
    "a delivered result with more to do",
    { ...act, requestFulfilled: true },
    { disposition: "complete", summary: null },
  ],
  [
    "a decision on a pull request",
    { ...act, awaitedPrUrls: ["https://example.com/1", 1, "https://example.com/2"] },
    { disposition: "awaiting_action", awaitedAction: "pr_decision", awaitedPrUrls: ["https://example.com/1"] },
  ],
  [
    "a decision on none that is open",
    { ...act, awaitedPrUrls: ["https://example.com/2"] },
    { disposition: "awaiting_action", awaitedAction: null, awaitedPrUrls: [] },
  ],
  [
    "an older answer",
    { disposition: "awaiting_user", awaitedAction: "pr_decision", awaitedPrUrls: ["https://example.com/1"] },
    { disposition: "awaiting_action", reason: null },
  ],
  [
    "an older answer with an offer",
    { disposition: "optional_follow_up", requestFulfilled: true },
    { disposition: "optional_follow_up" },
  ],
  ["no word on whether it was delivered", { nextStep: "none" }, null],
  ["a step that is no step", { ...question, nextStep: "toString" }, null],
  ["two objects", "{} {}", null],
  ["no object", "complete", null],
])("a verdict with %s", (_, answer, verdict) => {
  const found = read(answer);
  // Only the listed fields are compared, so a row may leave out what it is not about.
  if (verdict) expect(found).toMatchObject(verdict);
  else expect(found).toBeNull();
});

test("long texts keep their beginning and their end, and whole characters", () => {
  // These 151 characters exceed the 120 allowed. The last blank within the cut is at 50, so all
  // the b's go.
  const summary = `${"a".repeat(50)} ${"b".repeat(100)}`;
  expect(read({ ...question, summary })?.summary).toBe(`${"a".repeat(50)}…`);
  expect(read({ ...question, summary: "Null." })?.summary).toBeNull();

  expect(classifierExcerpt("a".repeat(100), 100)).toHaveLength(100);
  // The omission mark takes 24 of the 100 characters, which leaves 38 for each side. The 38th
  // would be half of a two-unit emoji, so each side keeps 37.
  const excerpt = classifierExcerpt(`${"a".repeat(37)}${"🙂".repeat(50)}${"z".repeat(37)}`, 100);
  expect(excerpt).toBe(`${"a".repeat(37)}\n[...middle omitted...]\n${"z".repeat(37)}`);
});
