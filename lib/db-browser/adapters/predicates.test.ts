/*
 * Checks the exact WHERE text that buildWhereClause gives for a small made-up dialect and a
 * three-column table. The expectations go through one helper that supplies an empty filter list,
 * so each test states just the search or filters it is about. As the SQL is compared as a string,
 * a change in quoting, spacing or the order of conditions fails here too.
 */
import { expect, test } from "vitest";
import type { DbCountQuery, DbRowFilter } from "#shared/db-browser/types.ts";
import type { SqlDialect } from "./predicates.ts";
import { buildWhereClause } from "./predicates.ts";

const dialect: SqlDialect = {
  castText: (column) => `${column}::text`,
  likeOperator: "ILIKE",
  // The angle brackets show in an expected text which values went through the dialect and not
  // through plain quoting.
  comparisonLiteral: (value) => `<${value}>`,
  isTextLike: (type) => type === "text",
  isExactNumber: (type) => type === "int",
};
const column = (name: string, type: string) => ({
  name,
  type,
  nullable: true,
  default: null,
  primaryKey: false,
  references: null,
});
const columns = [column("id", "int"), column("name", "text"), column("shop", "text")];

const where = (query: Partial<DbCountQuery>, of = columns) => buildWhereClause({ filters: [], ...query }, of, dialect);

test("a search matches its own characters in every text column, before all filters hold", () => {
  const filters: DbRowFilter[] = [
    { column: "id", op: "gt", value: "5" },
    { column: "name", op: "isNull", value: "x" },
  ];
  expect(where({ search: " 50%_o'ff\\ ", filters })).toBe(
    String.raw`WHERE ("name"::text ILIKE '%50\%\_o''ff\\%' ESCAPE '\' OR "shop"::text ILIKE '%50\%\_o''ff\\%' ESCAPE '\') AND "id" > <5> AND "name" IS NULL`,
  );
  // With the id column alone there is no text-like column, so a real search matches no row, while
  // a blank one sets no condition.
  expect([where({ search: "  " }), where({ search: "a" }, columns.slice(0, 1))]).toEqual(["", "WHERE 1 = 0"]);
});

// A missing value leaves the filter out, but an empty one is compared as the empty text. A list
// with nothing left in it matches no row rather than every row.
test.each<[filter: Omit<DbRowFilter, "column">, condition: string]>([
  [{ op: "gt" }, ""],
  [{ op: "equals", value: "" }, `WHERE "name"::text IN ('')`],
  [{ op: "startsWith", value: "a_" }, String.raw`WHERE "name"::text ILIKE 'a\_%' ESCAPE '\'`],
  [{ op: "in", value: "a, ,b c," }, `WHERE "name"::text IN ('a', 'b c')`],
  [{ op: "in", value: " , " }, "WHERE 1 = 0"],
])("the filter %j is %j", (filter, condition) => {
  expect(where({ filters: [{ column: "name", ...filter }] })).toBe(condition);
});

test("numbers are compared as numbers, and nothing else is written like one", () => {
  const ids = (value: string) => where({ filters: [{ column: "id", op: "in", value }] });
  expect(ids("7.50, x, 1e9")).toBe('WHERE "id" IN (7.50)');
  // With no number among the items, the column is compared as text and the whole input stays one
  // quoted item.
  expect(ids("1 OR 1=1")).toBe(`WHERE "id"::text IN ('1 OR 1=1')`);
});

test("no name gets into a statement but a plain one that the table has", () => {
  expect(() => where({ filters: [{ column: 'name" OR 1=1', op: "isNull" }] })).toThrow(
    String.raw`Unknown column: "name\" OR 1=1"`,
  );
  expect(() => where({ search: "a" }, [column("first name", "text")])).toThrow('Unsupported column name: "first name"');
});
