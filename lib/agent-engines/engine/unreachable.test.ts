/*
 * Checks that the hint about the Local Network setting appears just when two things meet: a host
 * on the local network and a cause with the code EHOSTUNREACH. The last two rows each lack one of
 * them.
 */
import { APICallError } from "ai";
import { expect, test } from "vitest";
import { unreachableText } from "./unreachable.ts";

test.each([
  ["http://192.168.1.20:11434/v1", "EHOSTUNREACH", true],
  ["http://studio.local:1234/v1", "EHOSTUNREACH", true],
  ["http://192.168.1.20:11434/v1", "ECONNREFUSED", false],
  ["https://api.example.com/v1", "EHOSTUNREACH", false],
])("of %s, which fails with %s, the person reads of the local network: %s", (url, code, isLocal) => {
  const cause = Object.assign(new Error("connect"), { code });
  const error = new APICallError({ message: "Cannot connect", url, requestBodyValues: {}, cause });
  expect(unreachableText(error).includes("Local Network")).toBe(isLocal);
});
