/*
 * Passes comment requests through `received` and compares the result with the parsed request, with
 * `refused` or with the message that a broken rule gives. Each case lays one change over the same
 * valid comment.
 */
import { expect, test } from "vitest";
import { received, refused } from "#test/contract.ts";
import { comments } from "./comments.ts";

const id = "11111111-2222-3333-4444-555555555555";
const comment = { threadId: id, submissionId: id, body: "Why?" };
const location = { kind: "contextual", capturedAt: "2026-03-01T12:00:00Z", runId: id };
const model = { engineId: "claude-code/opus", handle: "opus" };

// Blanks around the body are trimmed before its length is measured, so 64,000 characters and a
// blank still fit. An unknown field is dropped inside a location but refused on the comment
// itself. The list of mentioned people may be present as long as it is empty.
test.each([
  ["blanks around it", { body: " Why? \n" }, comment],
  ["blanks alone", { body: " \n" }, refused],
  ["64,000 characters and a blank", { body: `${"x".repeat(64_000)} ` }, { ...comment, body: "x".repeat(64_000) }],
  ["64,001 characters", { body: "x".repeat(64_001) }, refused],
  ["a place", { location: { ...location, colour: "red" } }, { ...comment, location }],
  ["an unknown field", { colour: "red" }, refused],
  ["nobody else", { mentionedUserIds: [] }, { ...comment, mentionedUserIds: [] }],
  ["somebody else", { mentionedUserIds: [id] }, "There is nobody else to mention on this device."],
  ["a model", { mentionedModel: model }, { ...comment, mentionedModel: model }],
  [
    "a model and a specialist",
    { mentionedModel: model, mentionedBot: { slug: "reviewer" } },
    "Ask a model or a specialist, not both.",
  ],
])("a comment with %s", (_case, change, expected) => {
  expect(received(comments["threads.comment"], { ...comment, ...change })).toEqual(expected);
});

test("who can be mentioned is asked without words for all", () => {
  // The schema's defaults fill in all three fields; 20 is also the highest limit it takes.
  expect(received(comments["threads.mentionables"], {})).toEqual({ query: "", limit: 20, includeBots: false });
});
