/*
 * Checks that JSON is laid out without its tokens being rewritten.
 */
import { expect, test } from "vitest";
import { prettyPrintJson } from "./pretty-json.ts";

test("values stay as they were written", () => {
  // Parsing and stringifying would turn 1.50 into 1.5.
  const text = '{"price":1.50,"tags":["a,b"," [x] "],"none":{},"list":[]}';
  expect(prettyPrintJson(text)).toBe(
    '{\n  "price": 1.50,\n  "tags": [\n    "a,b",\n    " [x] "\n  ],\n  "none": {},\n  "list": []\n}',
  );
  expect(prettyPrintJson("{a: 1}")).toBeNull();
});
