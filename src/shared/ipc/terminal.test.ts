/*
 * Runs sample terminal requests through their operations and compares what `received` gives with
 * the expected outcome. Several rows stand on either side of a limit: 65,536 characters of input
 * pass, one more is refused.
 */
import { expect, test } from "vitest";
import { received, refused } from "#test/contract.ts";
import { terminal } from "./terminal.ts";

const id = "11111111-2222-3333-4444-555555555555";
/**
 * Matches whichever object comes back, so these rows prove that a request passes, not what its
 * fields hold.
 */
const accepted = expect.any(Object);

// `as const` keeps each name a literal type, which `terminal[name]` needs to type-check.
test.each([
  ["terminal.open", { threadId: id, cols: 2, rows: 200 }, accepted],
  ["terminal.open", { threadId: id, cols: 1, rows: 24 }, refused],
  ["terminal.open", { threadId: id, cols: 80, rows: 201 }, refused],
  ["terminal.resize", { sessionId: id, cols: 80.5, rows: 24 }, refused],
  ["terminal.input", { sessionId: id, data: "x".repeat(65_536) }, accepted],
  ["terminal.input", { sessionId: id, data: "x".repeat(65_537) }, refused],
  ["terminal.input", { sessionId: id, data: "" }, refused],
  ["terminal.ack", { sessionId: id, bytes: 16_777_216 }, accepted],
  ["terminal.ack", { sessionId: id, bytes: 16_777_217 }, refused],
] as const)("%s keeps its limits", (name, request, expected) => {
  expect(received(terminal[name], request)).toEqual(expected);
});
