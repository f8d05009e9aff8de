import { expect, test } from "vitest";
import { received, refused } from "#test/contract.ts";
import { todos } from "./todos.ts";

const id = "11111111-2222-3333-4444-555555555555";
const todo = { projectId: id, text: "Fix the login" };

// The text must come back untrimmed, as " \n" shows.
test.each([
  [
    "white space, which its files may replace",
    { text: " \n", attachments: [] },
    { ...todo, text: " \n", attachments: [] },
  ],
  ["more text than is kept", { text: "x".repeat(8_000) }, { ...todo, text: "x".repeat(8_000) }],
  ["8,001 characters", { text: "x".repeat(8_001) }, refused],
])("a todo is added with %s", (_case, change, expected) => {
  expect(received(todos["todos.add"], { ...todo, ...change })).toEqual(expected);
});
