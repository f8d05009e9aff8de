/*
 * Checks how consoleStatement splits a console's text and tells reads from writes under three SQL
 * syntaxes. The first table holds texts that all three must judge alike, the second texts whose
 * reading hangs on one engine's quotes, comments or trigger bodies. Both go through kindOf, which
 * turns a result or a refusal into one string, so a table row can expect either.
 */
import { expect, test } from "vitest";
import type { SqlSyntax } from "./sql-console.ts";
import { consoleStatement, MYSQL_SYNTAX, POSTGRES_SYNTAX, SQLITE_SYNTAX } from "./sql-console.ts";

/**
 * These repeat the thrown messages word for word and are compared whole, so new wording there must
 * be copied here.
 */
const MANY = "One statement at a time.";
const NONE = "There is nothing to run.";
const UNCLOSED = "A quoted text or a comment in this statement has no end.";

/**
 * The keyword is empty when a text begins with no word: "1 + 1" gives " write", with the blank in
 * front.
 */
function kindOf(text: string, syntax: SqlSyntax): string {
  try {
    const { keyword, kind, wrappable } = consoleStatement(text, syntax);
    return [keyword, kind, ...(wrappable ? ["limited"] : [])].join(" ");
  } catch (error) {
    return (error as Error).message;
  }
}

test.each([
  ["-- a\nSELECT 1;", "SELECT read limited"],
  ["/* a; */ (WITH hats AS (SELECT 1) SELECT * FROM hats);;", "WITH read limited"],
  ["SELECT ';' -- ;", "SELECT read limited"],
  ["VALUES ('it''s; fine')", "VALUES read limited"],
  ["explain SELECT 1", "EXPLAIN read"],
  ["INSERT INTO hats VALUES (';')", "INSERT write"],
  ["1 + 1", " write"],
  ["SELECT 1; SELECT 2", MANY],
  [" ; -- a\n /* b */ ;", NONE],
  ["SELECT 'a", UNCLOSED],
  ["SELECT 1 /* a", UNCLOSED],
])("in every engine %j is: %s", (text, expected) => {
  expect([POSTGRES_SYNTAX, SQLITE_SYNTAX, MYSQL_SYNTAX].map((syntax) => kindOf(text, syntax))).toEqual(
    Array(3).fill(expected),
  );
});

// For example, MySQL needs a blank after two dashes to begin a comment, so "5--1" subtracts, the
// semicolon behind it counts and the text is refused as two statements. In SQLite a backslash
// escapes nothing: 'a\' ends at its second quote, which lays the DELETE bare.
test.each<[text: string, syntax: SqlSyntax, expected: string]>([
  ["WITH gone AS (DELETE FROM hats RETURNING *) SELECT * FROM gone", POSTGRES_SYNTAX, "WITH write"],
  ["WITH old AS (SELECT 1) /* a */ UPDATE hats SET id = 2", MYSQL_SYNTAX, "WITH write"],
  ["WITH a AS (SELECT (replace(name, 'a', 'b')) FROM hats) SELECT * FROM a", SQLITE_SYNTAX, "WITH read limited"],
  ["DO $$ BEGIN; END; $$", POSTGRES_SYNTAX, "DO write"],
  ["DO $$ BEGIN; END; $$", SQLITE_SYNTAX, MANY],
  ["SELECT a$x$ ; DELETE FROM hats; --$x$", POSTGRES_SYNTAX, MANY],
  ["SHOW E'\\'' ; DELETE FROM hats; --'", POSTGRES_SYNTAX, MANY],
  ["/* /* */ SELECT 1 */ DELETE FROM hats", POSTGRES_SYNTAX, "DELETE write"],
  ["create trigger t after insert on a begin delete from b; select 1; end;", SQLITE_SYNTAX, "CREATE write"],
  ["CREATE TEMP TRIGGER t AFTER DELETE ON a BEGIN SELECT 1; END; DELETE FROM a; END", SQLITE_SYNTAX, MANY],
  ["CREATE TABLE trigger (begin); COMMIT; END", SQLITE_SYNTAX, MANY],
  ["/* /* */ SELECT 1", MYSQL_SYNTAX, "SELECT read limited"],
  ["SELECT 1 -- a\r; DELETE FROM hats", POSTGRES_SYNTAX, MANY],
  ["SELECT [it's]; DELETE FROM hats; --'", SQLITE_SYNTAX, MANY],
  ["SELECT 5--1; DELETE FROM hats", MYSQL_SYNTAX, MANY],
  ["SELECT 'a\\'; b' # ;", MYSQL_SYNTAX, "SELECT read limited"],
  ["SELECT 'a\\'; DELETE FROM hats; --'", SQLITE_SYNTAX, MANY],
  ["SELECT 1 /*! ; DELETE FROM hats; */", MYSQL_SYNTAX, expect.stringContaining("Write it without the comment.")],
  ["SELECT 1 \\! rm -r /", POSTGRES_SYNTAX, expect.stringContaining("a command of the client program")],
])("no write hides in %j", (text, syntax, expected) => {
  // toEqual also takes the stringContaining matchers, so long refusals are checked by a part of
  // their wording.
  expect(kindOf(text, syntax)).toEqual(expected);
});
