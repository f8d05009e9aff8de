/*
 * Checks the pure functions behind the catalog: how entries are grouped and searched, what stands
 * beside a name, and how a mapping becomes lines.
 */
import { expect, test } from "vitest";
import type { DbCatalogEntry } from "#shared/db-browser/types.ts";
import { catalogEntryMeta, groupCatalog } from "./catalog-groups.ts";
import { mappingFields } from "./mapping-fields.ts";

/**
 * A table without schema or estimate, unless the test says otherwise.
 */
const entry = (name: string, more: Partial<DbCatalogEntry> = {}): DbCatalogEntry => ({
  schema: null,
  name,
  kind: "table",
  estimatedRows: null,
  ...more,
});

test("tables stand under their schemas, and what is no table below them", () => {
  const entries = [
    entry("users", { schema: "public" }),
    entry("open_orders", { schema: "audit", kind: "view" }),
    entry("logins", { schema: "audit" }),
    entry("Orders", { schema: "public" }),
    entry("settings"),
  ];
  const shown = (search: string) =>
    groupCatalog(entries, search).map(({ id, label, entries }) => [id, label, ...entries.map(({ name }) => name)]);
  // The missing schema counts as "" and sorts first. Within a schema the given order stays, so
  // users comes before Orders, and the view leaves its schema for a group of its own.
  expect(shown("")).toEqual([
    ["tables:", "Tables", "settings"],
    ["tables:audit", "Tables · audit", "logins"],
    ["tables:public", "Tables · public", "users", "Orders"],
    ["views", "Views", "open_orders"],
  ]);
  // The search is trimmed and ignores case, and groups left without entries vanish.
  expect(shown(" order ")).toEqual([
    ["tables:public", "Tables · public", "Orders"],
    ["views", "Views", "open_orders"],
  ]);
  expect(shown("nothing")).toEqual([]);
});

test.each<[Partial<DbCatalogEntry>, string]>([
  [{ estimatedRows: 48_210 }, "48.2k rows"],
  [{ estimatedRows: null }, ""],
  // A table that was never counted.
  [{ estimatedRows: -1 }, ""],
  [{ kind: "keyspace", estimatedRows: 0 }, "0 keys"],
  [{ kind: "keyspace", estimatedRows: 9_310 }, "9,310 keys"],
  [{ kind: "collection", estimatedRows: 640 }, "640 docs"],
  [{ kind: "materialized_view", estimatedRows: 5 }, "view"],
  [{ kind: "alias", estimatedRows: 5 }, "alias"],
])("beside the name of %o stands %o", (more, text) => {
  expect(catalogEntryMeta(entry("x", more))).toBe(text);
});

test("a mapping is read with the fields in its fields, whichever engine wrote it", () => {
  const title = { type: "text", fields: { raw: { type: "keyword" } } };
  const customer = { properties: { email: { type: "keyword" } } };
  // Path, type, depth and whether it holds others. The customer has no type of its own and is read
  // as "object".
  const lines = [
    ["title", "text", 0, true],
    ["title.raw", "keyword", 1, false],
    ["customer", "object", 0, true],
    ["customer.email", "keyword", 1, false],
  ];
  // The same fields, once wrapped in "mappings" and once bare, must give the same lines.
  for (const mapping of [{ mappings: { properties: { title, customer } } }, { properties: { title, customer } }]) {
    expect(mappingFields(mapping).map(({ path, type, depth, hasFields }) => [path, type, depth, hasFields])).toEqual(
      lines,
    );
  }
  expect([mappingFields(undefined), mappingFields({ mappings: {} })]).toEqual([[], []]);
});
