/*
 * Checks that a change which returns rows reports a failed commit, whether its rows are read with
 * get or with iterate.
 */
import { expect, test } from "vitest";
import { Connection } from "./connection.ts";

test.each([
  ["get", (sqlite: Connection, sql: string) => sqlite.prepare(sql).get()],
  ["iterate", (sqlite: Connection, sql: string) => sqlite.prepare(sql).iterate().next()],
])("`%s` fails with a change that could not be committed", (_name, change) => {
  using sqlite = new Connection(":memory:");
  // A broken reference that only the commit notices, as it alone notices a full disk.
  sqlite.exec(`
    PRAGMA foreign_keys = ON;
    CREATE TABLE threads (id INTEGER PRIMARY KEY);
    CREATE TABLE runs (thread_id INTEGER REFERENCES threads DEFERRABLE INITIALLY DEFERRED);
  `);
  expect(() => change(sqlite, "INSERT INTO runs VALUES (1) RETURNING thread_id")).toThrow("FOREIGN KEY");
  // The failed commit took the row with it, so the error tells the truth: nothing was stored.
  expect(sqlite.prepare("SELECT * FROM runs").all()).toEqual([]);
});
