/*
 * Checks how connection and table references become id strings.
 */
import { expect, test } from "vitest";
import { dbConnectionId, dbTableId } from "./types.ts";

// Only the database part is percent-encoded; a file path keeps its space and slash.
test.each([
  [{ source: "service", name: "db" }, "service:db"],
  [{ source: "service", name: "db", database: "my shop/a-_.!~*'()" }, "service:db:database:my%20shop%2Fa-_.!~*'()"],
  [{ source: "file", path: "data/my shop.db" }, "file:data/my shop.db"],
] as const)("%o is %s", (ref, id) => {
  expect(dbConnectionId(ref)).toBe(id);
});

test("a table without a schema goes by its name", () => {
  // An empty schema is falsy, so it leaves no leading dot.
  expect(["public", "", null].map((schema) => dbTableId({ schema, name: "users" }))).toEqual([
    "public.users",
    "users",
    "users",
  ]);
});
