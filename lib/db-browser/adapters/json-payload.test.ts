/*
 * Checks how a client's output becomes values: where the document starts, what fails with an
 * error, and which numbers stay texts because a JavaScript number would change them.
 */
import { expect, test } from "vitest";
import { documentText, parseExactRows, parseJsonPayload } from "./json-payload.ts";

test.each([
  ["", []],
  ['NOTICE: careful\n  [{"a": 1}]\n', [{ a: 1 }]],
  ["nothing to see", "postgres: could not read the query result as JSON."],
  ['[{"a": ', "postgres: could not read the query result as JSON."],
])("the output %j holds %j", (stdout, expected) => {
  expect(attempt(() => parseJsonPayload("postgres", stdout, "[]"))).toEqual(expected);
});

test("a number stays one only when it keeps its digits", () => {
  // Digits are compared, not spelling: 150.00 passes because it and 150 both reduce to 15.
  const exact = ["9007199254740991", "-0.30000000000000004", "1.2345678901234568e-05", "150.00", "1e+21"];
  const rounded = [
    "9007199254740993",
    "-12345678901234567890",
    "0.1000000000000000055",
    `1${"0".repeat(400)}`,
    "9e999",
  ];
  // The template joins the texts with commas and no quotes, so the parser meets them as numbers.
  expect(parseJsonPayload("sqlite", `[${[...exact, ...rounded]}]`, "[]")).toEqual([...exact.map(Number), ...rounded]);
});

test("a document keeps its long numbers, and its texts beside them", () => {
  const [long, short] = ['{"id":[9007199254740993,1.5],"text":"9007199254740993"}', '{"id":1}'];
  const [row] = parseExactRows(`[{"id":9007199254740993,"long":${long},"short":${short}}]`);
  expect(row).toEqual({ id: "9007199254740993", long, short: { id: 1 } });
  expect([long, short, "9007199254740993", { id: 1 }].map(documentText)).toEqual([
    long,
    JSON.stringify(short),
    '"9007199254740993"',
    short,
  ]);
});

/**
 * Gives the message of an error as a value, so one table can expect both results and failures.
 */
function attempt(work: () => unknown): unknown {
  try {
    return work();
  } catch (error) {
    return (error as Error).message;
  }
}
