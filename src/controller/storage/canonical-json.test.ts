/*
 * Holds the exact text that is hashed in place, because a different text would make a repeated
 * request look like a new one.
 */
import { expect, test } from "vitest";
import { canonicalJson, requestHash } from "./canonical-json.ts";

test("members stand in the order of their names at every depth, and absent ones are left out", () => {
  const value = { b: [{ z: 1, y: undefined, a: null }, "ä\n"], "9": 0.5, "10": true, B: {} };
  expect(canonicalJson(value)).toBe('{"10":true,"9":0.5,"B":{},"b":[{"a":null,"z":1},"ä\\n"]}');
});

test("a hash is the SHA-256 of that text", () => {
  // The absent member is dropped, so the hashed text is just {}.
  const sha256OfEmptyObject = "44136fa355b3678a1146ad16f7e8649e94fb4fc21fe77e8310c060f61caaff8a";
  expect(requestHash({ absent: undefined })).toBe(sha256OfEmptyObject);
});
