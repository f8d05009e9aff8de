/*
 * Pins the layout that the migration list produces, so that an edit to an entry already in use
 * shows up as a failure. One test compares counts and two hashes with fixed values, one runs the
 * list over a file entry by entry and compares it with an in-memory run, and one repeats the later
 * entries. The tests look at the layout; the rows are not compared.
 */
import { createHash } from "node:crypto";
import { join } from "node:path";

import { expect, test } from "vitest";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { Connection } from "../connection.ts";
import { migrations } from "./list.ts";

/**
 * In LIKE an underscore stands for one character, so the last pattern needs something after "fts"
 * and thread_history_fts itself is still counted as a table.
 */
const TABLES = "m.type = 'table' AND m.name NOT LIKE 'sqlite_%' AND m.name NOT LIKE 'thread_history_fts_%'";

function layout(sqlite: Connection) {
  // Rowid order keeps the order of creation, so a comparison also fails when the same objects are
  // made in another sequence.
  return sqlite.prepare("SELECT type, name, tbl_name, sql FROM sqlite_master ORDER BY rowid").all();
}

function sha256(text: string): string {
  return createHash("sha256").update(text).digest("hex");
}

function newDatabase(): Connection {
  const sqlite = new Connection(":memory:");
  for (const { up } of migrations) up(sqlite);
  return sqlite;
}

test("a new database has the layout that every stored one has", () => {
  using sqlite = newDatabase();
  const count = (sql: string) => Object.values(sqlite.prepare(`SELECT count(*) ${sql}`).get()!)[0];
  // A line for the id of web_artifacts reads "web_artifacts.id|TEXT|1||1". A key column counts as
  // not null even where its definition doesn't say so.
  const columns = sqlite
    .prepare(`
      SELECT m.name || '.' || c.name || '|' || c.type || '|' || (c."notnull" OR c.pk > 0) || '|'
        || ifnull(c.dflt_value, '') || '|' || c.pk AS line
      FROM sqlite_master m, pragma_table_info(m.name) c
      WHERE ${TABLES} AND m.name != 'thread_history_fts' ORDER BY m.name, c.cid
    `)
    .all()
    .map(({ line }) => `${line}\n`);
  const checks = sqlite
    .prepare(`SELECT sql FROM sqlite_master m WHERE ${TABLES}`)
    .all()
    .flatMap(({ sql }) => String(sql).match(/\bCHECK\(/g) ?? []);

  expect({
    tables: count(`FROM sqlite_master m WHERE ${TABLES}`),
    columns: columns.length,
    references: count("FROM sqlite_master m, pragma_foreign_key_list(m.name) WHERE m.type = 'table'"),
    cascading: count(
      "FROM sqlite_master m, pragma_foreign_key_list(m.name) f WHERE m.type = 'table' AND f.on_delete = 'CASCADE'",
    ),
    checks: checks.length,
    indexes: count("FROM sqlite_master WHERE type = 'index' AND sql IS NOT NULL"),
    triggers: count("FROM sqlite_master WHERE type = 'trigger'"),
  }).toEqual({
    tables: 78,
    columns: 638,
    references: 78,
    cascading: 13,
    checks: 151,
    indexes: 41,
    triggers: 3,
  });
  // The counts above show what kind of thing changed; the hash also catches a renamed, retyped or
  // reordered column that leaves them equal.
  expect(sha256(columns.join(""))).toBe("b8380d53f7c9c1af94bd23322b5603d88acd6a4f0e6f639137ee84d1062da6cd");
  // Checks, references, indexes and triggers stand in the texts alone. The search index's own tables are SQLite's.
  const texts = layout(sqlite)
    .filter(({ type, name }) => type !== "table" || !String(name).startsWith("thread_history_fts_"))
    .map(({ sql }) => String(sql).replaceAll(/\s+/g, " "));
  expect(sha256(texts.join("\n"))).toBe("0da4314ac9be5ccdec74128673bc842dfcde2dc5812d606abc0e509b6a5e5a79");
});

test("a database migrated version by version is laid out like a new one", async () => {
  const path = join(await temporaryFolder(), "stepwise.sqlite");
  for (const [index, { version, up }] of migrations.entries()) {
    expect(version).toBe(index + 1);
    // The connection closes at the end of each turn, so the next entry must work from what the
    // file holds.
    using sqlite = new Connection(path);
    up(sqlite);
  }
  using stepwise = new Connection(path);
  using atOnce = newDatabase();
  expect(layout(stepwise)).toEqual(layout(atOnce));
});

test("entries that may meet their own changes leave them as they are", () => {
  using sqlite = newDatabase();
  // The index of the secrets is made anew each time, so its place in the list moves.
  const sorted = () => layout(sqlite).sort((a, b) => String(a["name"]).localeCompare(String(b["name"])));
  const before = sorted();
  for (const { version, up } of migrations) if (version >= 24) up(sqlite);
  expect(sorted()).toEqual(before);
});
