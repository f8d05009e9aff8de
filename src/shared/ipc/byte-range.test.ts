/*
 * Checks which bytes `parseByteRange` picks from a body: null stands for all of it, and offsets
 * are inclusive.
 */
import { expect, test } from "vitest";
import { parseByteRange } from "./byte-range.ts";

// A suffix counts from the end: `bytes=-3` of 10 starts at 10 - 3 = 7, and `bytes=-20` is held at
// 0. `bytes=-0` would start at 10, past the last byte 9.
test.each([
  [undefined, 10, null],
  ["", 10, null],
  ["bytes=0-0", 10, { start: 0, end: 0 }],
  ["bytes=4-", 10, { start: 4, end: 9 }],
  ["bytes=8-100", 10, { start: 8, end: 9 }],
  ["bytes=-3", 10, { start: 7, end: 9 }],
  ["bytes=-20", 10, { start: 0, end: 9 }],
  ["bytes=10-", 10, "unsatisfiable"],
  ["bytes=3-2", 10, "unsatisfiable"],
  ["bytes=-0", 10, "unsatisfiable"],
  ["bytes=-", 10, "unsatisfiable"],
  ["bytes=0-1,4-5", 10, "unsatisfiable"],
  ["bytes= 0-1", 10, "unsatisfiable"],
  ["items=0-1", 10, "unsatisfiable"],
  ["bytes=0-9007199254740992", 10, "unsatisfiable"],
  ["bytes=0-", 0, "unsatisfiable"],
  ["bytes=-5", 0, "unsatisfiable"],
])("%s of %i bytes", (header, size, range) => {
  expect(parseByteRange(header, size)).toEqual(range);
});
