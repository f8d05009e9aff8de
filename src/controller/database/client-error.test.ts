/*
 * Hands sample output of the database clients to the two message functions and compares the
 * sentence that the person reads. The first table goes through engineErrorMessage, which strips
 * client noise and names missing programs and time-outs. The second goes through
 * changeErrorMessage, which also turns a failed row check into a count and treats an unreadable
 * answer as a change that may have been saved.
 */
import { expect, test } from "vitest";
import { UnreadableOutput } from "#lib/db-browser/adapters/json-payload.ts";
import { changeErrorMessage, engineErrorMessage } from "./client-error.ts";
import { ClientFailed, OutputTooLarge } from "./database-shell.ts";

const failed = (stderr: string) => new ClientFailed({ stdout: "", stderr });

// Output that names both nix-env and mariadb fits two entries of MISSING, and the mysql one wins
// because it stands first. A time-out behind ERROR keeps the engine's own words. Of 700 characters
// 600 stay, and the ellipsis comes on top.
test.each([
  ['psql:<stdin>:3: ERROR:  relation "x" does not exist\n', 'ERROR:  relation "x" does not exist'],
  ["Error: near line 1: no such table: x", "no such table: x"],
  ['ERROR:  no "x"\nLINE 2: SELECT x\n               ^\nHINT:  "y"', 'ERROR:  no "x"\nSELECT x\nHINT:  "y"'],
  ["ERROR:  syntax error\nLINE 3: ) __tarn_read LIMIT 501) t;\n        ^", "ERROR:  syntax error"],
  ["Error: in prepare, no x\n  SELECT x\n         ^--- error here", "no x\nSELECT x"],
  ["/usr/bin/mysql: Deprecated program name. Use mariadb.\nERROR 1064 (42000): No", "ERROR 1064 (42000): No"],
  ["mysql: [Warning] Using a password on the command line", "The database command failed."],
  ["e".repeat(700), `${"e".repeat(600)}…`],
  ["psql: error: connection timed out", "The query took too long and was cancelled."],
  ["psql:<stdin>:1: ERROR:  the job timed out", "ERROR:  the job timed out"],
  [
    "bash: line 3: nix-env: command not found\nbash: line 4: exec: mariadb: not found",
    "the mysql client is not available in this workspace and could not be installed.",
  ],
  ["bash: line 4: exec: psql: not found", "psql is not available in this workspace and could not be installed."],
])("of a client that said %j the person reads %j", (stderr, message) => {
  expect(engineErrorMessage(failed(stderr))).toBe(message);
});

/**
 * Must match the text that rowCountMessage puts after its count, word for word.
 */
const NOT_ONE_ROW =
  "did not affect exactly one row — the row may have been changed or deleted by someone else. Nothing was saved.";

// Only TARN_ROWCOUNT carries a number, so 2 gives "2 changes". The tarn_one_row failures always
// count as 1.
test.each([
  [failed("ERROR:  TARN_ROWCOUNT: 2 change(s) did not affect exactly one row"), `2 changes ${NOT_ONE_ROW}`],
  [failed("Error: stepping, CHECK constraint failed: tarn_one_row (19)"), `1 change ${NOT_ONE_ROW}`],
  [failed("ERROR 1048 (23000) at line 9: Column 'tarn_one_row' cannot be null"), `1 change ${NOT_ONE_ROW}`],
  [failed("ERROR:  null value in column"), "ERROR:  null value in column"],
  // Its script had run through.
  [new OutputTooLarge(), expect.stringMatching(/^The changes may have been saved/)],
  [new UnreadableOutput("sqlite"), expect.stringMatching(/^The changes may have been saved/)],
])("of a change that failed with %s the person reads what became of it", (error, message) => {
  // toEqual and not toBe, because some expected values are matchers.
  expect(changeErrorMessage(error)).toEqual(message);
});
