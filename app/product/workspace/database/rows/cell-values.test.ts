import { expect, test } from "vitest";
import type { DbCell, DbColumn } from "#shared/db-browser/types.ts";
import { cellInputText, columnClass, formatCell, NULL_MARKER, parseCellInput } from "./cell-values.ts";

const column = (type: string, nullable = false, enumValues?: string[]): DbColumn => ({
  name: "size",
  type,
  nullable,
  default: null,
  primaryKey: false,
  references: null,
  ...(enumValues && { enumValues }),
});
const kinds = ["small", "large"];

test.each<[type: string, text: string, expected: DbCell | { error: string }]>([
  ["integer", "", { error: "size is NOT NULL — it needs a value." }],
  ["integer", NULL_MARKER, { error: "size is NOT NULL — pick a value." }],
  ["text", "", ""],
  ["text", " kept ", " kept "],
  ["boolean", " Yes ", true],
  ["boolean", "maybe", { error: "size takes true or false." }],
  ["bigint", " 42 ", 42],
  ["bigint", "12345678901234567890", "12345678901234567890"],
  ["bigint", "1.5", { error: "size takes a whole number." }],
  ["numeric(10,2)", "5.90", 5.9],
  ["numeric", "0.12345678901234567891", "0.12345678901234567891"],
  ["numeric", "five", { error: "size takes a number." }],
  ["time", "14:30", "14:30:00"],
  ["time", "noon", { error: "Enter a time like 14:30." }],
  ["timestamp", "2026-09-02T14:30", "2026-09-02T14:30:00"],
  ["timestamptz", "2026-09-02 14:30:15.25+02", "2026-09-02T14:30:15.25+02"],
  ["timestamp", "2026-02-30T14:30", { error: "Enter a date and time like 2026-09-02T14:30." }],
  ["date", "2026-02-30", { error: "Enter a date like 2026-09-02." }],
  ["jsonb", '{"a": [1]}', { a: [1] }],
  ["jsonb", '{"a": [9007199254740993], "b": 1.0}', '{"a":[9007199254740993],"b":1}'],
  ["bigint[]", "[9007199254740993, 1]", ["9007199254740993", 1]],
])("in a column of the type %s, %o is %o", (type, text, expected) => {
  const parsed = parseCellInput(column(type), text);
  expect(parsed).toEqual(
    expected !== null && typeof expected === "object" && "error" in expected ? expected : { value: expected },
  );
});

test("a choice is one of those that there are, or none", () => {
  expect(parseCellInput(column("size", true, kinds), NULL_MARKER)).toEqual({ value: null });
  expect(parseCellInput(column("size", true, kinds), "huge")).toEqual({ error: "huge is not one of: small, large" });
});

test.each<[type: string, stored: DbCell, shown: string]>([
  ["timestamptz", "2026-09-02 14:30:15+00", "2026-09-02T14:30"],
  ["date", "2026-09-02", "2026-09-02"],
  ["date", "infinity", "infinity"],
  ["numeric", "12345678901234567.50", "12345678901234567.50"],
  ["text[]", ["a", null], '[\n  "a",\n  null\n]'],
])("a value of the type %s that is only looked at stays as it is stored", (type, stored, shown) => {
  const text = cellInputText(column(type), stored);
  expect(text).toBe(shown);
  expect(parseCellInput(column(type), text, stored)).toEqual({ value: stored });
});

test.each<[stored: DbCell | undefined, separator: " " | "T", saved: string]>([
  ["2024-05-01 10:00:00", "T", "2024-05-02 08:00:00"],
  ["2024-05-01T10:00:15.123Z", " ", "2024-05-02T08:00:00.000Z"],
  ["2024-05-01 10:00:15+02", "T", "2024-05-02 08:00:00+02"],
  [undefined, " ", "2024-05-02 08:00:00"],
])("a date that is set where %o was has its form", (stored, separator, saved) => {
  expect(parseCellInput(column("datetime"), "2024-05-02T08:00", stored, separator)).toEqual({ value: saved });
});

test("a boolean that is stored as a number is one of the choices", () => {
  expect([1, 0].map((value) => cellInputText(column("boolean"), value))).toEqual(["true", "false"]);
  expect(parseCellInput(column("boolean"), "true", 1)).toEqual({ value: 1 });
});

test("engines name the same kinds of columns in their own ways", () => {
  const classes = {
    text: ["varchar(20)", "interval", "point", "bytea", "string|number", ""],
    integer: ["int(11) unsigned", "int8", "bigserial", "UNSIGNED BIG INT", "long"],
    number: ["double precision", "numeric(10,2)", "float", "number|null"],
    boolean: ["BOOLEAN", "boolean|null"],
    datetime: ["timestamp(3) without time zone", "DATETIME"],
    time: ["time with time zone"],
    json: ["integer[]", "JSON", "object", "array"],
  };
  const found = Object.values(classes).map((types) => types.map((type) => columnClass(column(type))));
  expect(found).toEqual(Object.entries(classes).map(([kind, types]) => types.map(() => kind)));
});

test("a cell shows a time without its zone, and keeps the whole value", () => {
  expect(formatCell("2026-06-03T08:14:09+00:00")).toEqual({
    text: "2026-06-03 08:14:09",
    full: "2026-06-03T08:14:09+00:00",
    kind: "timestamp",
    expandable: false,
  });
  expect(formatCell({ a: [1] })).toMatchObject({ text: '{"a":[1]}', kind: "json", expandable: true });
});
