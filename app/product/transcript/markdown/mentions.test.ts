/*
 * Splits texts against one known profile and compares the pieces in order.
 */
import { expect, test } from "vitest";
import { splitMentions } from "./mentions.ts";

const ada = { handle: "ada", userId: "1", name: "Ada Lovelace" };

test.each([
  ["Ask @Ada, please", ["Ask ", "*@Ada", ", please"]],
  ["@ada", ["*@ada"]],
  ["@ada-lovelace and @bob", ["@ada-lovelace and @bob"]],
  ["me@ada.example", ["me@ada.example"]],
  ["", [""]],
])("%o mentions people by their handles", (text, pieces) => {
  // A star marks a mention, so one string shows both kind and value.
  expect(splitMentions(text, [ada]).map(({ kind, value }) => (kind === "mention" ? `*${value}` : value))).toEqual(
    pieces,
  );
});
