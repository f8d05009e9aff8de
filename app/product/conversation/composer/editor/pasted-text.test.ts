/*
 * Checks which pasted texts pass for a table, which are too long to stay text, and what their
 * files are called.
 */
import { expect, test } from "vitest";
import { isLargePaste, looksTabular, pastedTextFile } from "./pasted-text.ts";

test.each([
  ["a,b\n1,2", true],
  ["x;y;z\r\n1;2;3", true],
  ["a\tb\n\n1\t2\nonly one", true],
  ['"a,b","say ""no""\nor yes"\n1,2', true],
  ["a,b\n1", false],
  ["a,b", false],
  ['a,b\n1,"2', false],
  ["A sentence, and\nanother one", false],
])("%j is a table: %s", (text, expected) => expect(looksTabular(text)).toBe(expected));

test("what is too long to go on writing in becomes a file", () => {
  // These 200 lines have only 1,000 characters, so the limit of 150 lines decides; the 10,000
  // characters of words exceed the other limit on one line.
  const log = "line\n".repeat(200);
  expect([isLargePaste(log), isLargePaste("word ".repeat(2_000)), isLargePaste("a\nb")]).toEqual([true, true, false]);
  const names = [log, "a,b\n1,2", "a\tb\n1\t2"].map((text) => pastedTextFile(text).name);
  expect(names).toEqual(["pasted-text.txt", "pasted-table.csv", "pasted-table.tsv"]);
});
