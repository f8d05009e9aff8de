/*
 * Checks how the planning functions turn a requested edit into the values that address a row and
 * the columns that get written, and which edits they refuse. Each case goes through `written`,
 * which gives either a flat list or the error's message, so that one table of cases covers both.
 */
import { expect, test } from "vitest";
import type { DbRowOp, DbTableDescription } from "#shared/db-browser/types.ts";
import { identityTerms, insertEntries, mutatePlan, patchEntries, replaceEntries } from "./mutate-plan.ts";

const column = (name: string) => ({
  name,
  type: "text",
  nullable: true,
  default: null,
  primaryKey: false,
  references: null,
});
/**
 * The identity lists "shop" before "size", while the columns and `key` have them the other way
 * round. The expected ["a", 5] therefore proves that the terms follow the identity's order.
 */
const hats: DbTableDescription = {
  table: { schema: null, name: "hats" },
  kind: "table",
  columns: ["size", "shop", "name"].map(column),
  primaryKey: ["shop", "size"],
  indexes: [],
  identity: { kind: "primary-key", columns: ["shop", "size"] },
};
const key = { size: 5, shop: "a" };

function written(op: DbRowOp, table = hats): unknown {
  try {
    const plan = mutatePlan(table);
    // An insert has no key and so no terms. For the others the key is checked before the values.
    const terms = "key" in op ? identityTerms(plan, op.key).map(({ value }) => value) : [];
    const entries = () => {
      if (op.op === "update") return patchEntries(plan, op.patch);
      if (op.op === "replace") return replaceEntries(plan, op.key, op.values);
      return op.op === "insert" ? insertEntries(plan, op.values) : [];
    };
    // Terms keep their type, while entries become text: a null is expected as "name=null".
    return [...terms, ...entries().map((entry) => `${entry.column.name}=${entry.value}`)];
  } catch (error) {
    return (error as Error).message;
  }
}

const IN_PLACE = `The row identity can't be edited in place: "size". Delete the row and insert a new one instead.`;

// An update may not name an identity column even with its present value, but a replace may: size
// "5" matches 5 and is dropped. Repeating only the key leaves nothing to write, hence the same
// error as an empty patch.
test.each<[op: DbRowOp, expected: unknown]>([
  [{ op: "update", key, patch: { name: "b" } }, ["a", 5, "name=b"]],
  [{ op: "update", key, patch: { size: 5 } }, IN_PLACE],
  [{ op: "update", key, patch: {} }, "An update needs at least one changed column."],
  [{ op: "update", key, patch: { Name: "b" } }, 'Unknown column: "Name"'],
  [{ op: "replace", key, values: { size: "5", name: null } }, ["a", 5, "name=null"]],
  [{ op: "replace", key, values: { size: 6, name: null } }, IN_PLACE],
  [{ op: "replace", key, values: key }, "An update needs at least one changed column."],
  [{ op: "insert", values: key }, ["size=5", "shop=a"]],
  [{ op: "insert", values: {} }, []],
  [{ op: "insert", values: { _rowid: 1 } }, 'Unknown column: "_rowid"'],
  [{ op: "delete", key: {} }, 'A row must be addressed by exactly "shop", "size"; got nothing.'],
  [
    { op: "delete", key: { ...key, name: "a" } },
    'A row must be addressed by exactly "shop", "size"; got "size", "shop", "name".',
  ],
  [{ op: "delete", key: { ...key, shop: null } }, 'The row identity value for "shop" is missing.'],
])("%j writes %j", (op, expected) => {
  expect(written(op)).toEqual(expected);
});

test("a table whose rows nothing tells apart takes no edit", () => {
  // The same empty insert passes for `hats`; here `mutatePlan` throws before the values are looked
  // at.
  const view: DbTableDescription = { ...hats, identity: { kind: "none", columns: [] } };
  expect(written({ op: "insert", values: {} }, view)).toBe(
    "This table has no row identity, so its rows cannot be edited.",
  );
});
