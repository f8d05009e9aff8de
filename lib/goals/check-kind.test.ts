/*
 * Pins which kind classifyCheckKind gives to a criterion, above all where its words narrowly miss
 * a rule or fit several.
 */
import { expect, test } from "vitest";
import { classifyCheckKind } from "./check-kind.ts";

// "passed" and "APIs" are not among the whole words sought, a line break parts "test" from "pass",
// and "status code 404" is http before "CLI" can make it a command.
test.each([
  ["Tests passed", "human"],
  ["CI is green", "test"],
  ["The unit  tests cover it", "test"],
  ["test the export\nit should pass", "human"],
  ["Users can delete their account", "http"],
  ["It answers with status200", "http"],
  ["The CLI prints status code 404", "http"],
  ["The endpoints and APIs answer requests", "human"],
  ["The users table has an email column", "data"],
  ["A screenshot of the settings page", "artifact"],
  ["The tooltip is readable", "browser"],
  ["the build script runs without errors", "command"],
  ["It ends with exit code 0", "command"],
  ["It feels fast", "human"],
])("%j is decided by: %s", (text, kind) => {
  expect(classifyCheckKind(text)).toBe(kind);
});
