/*
 * Checks what a caller learns when the client of a change fails. An error reported by the database
 * proves that the change was not made and comes back as an answer; after a stopped client or a
 * lost connection nobody knows, so the request rejects. A stub shell plays the database, and each
 * failure meets both a row edit and a typed query.
 */
import { expect, test } from "vitest";
import { ClientFailed } from "./database-shell.ts";
import { LocalDatabaseBrowser } from "./local-database-browser.ts";

const DESCRIPTION = JSON.stringify({
  kind: "table",
  columns: [{ name: "id", type: "integer", nullable: false, default: null, enumValues: null }],
  primaryKey: ["id"],
});
const place = {
  threadId: "thread",
  connection: { source: "service", name: "db" },
} as const;

/** The clients of a change end like this. */
function browserWhose(failure: Error) {
  const exec = async ({ stdin }: { stdin: string }) => {
    // Reading the table's description has to succeed, or the edit would fail before its DELETE is
    // sent and the outcome would not be in doubt.
    if (!/DELETE FROM/.test(stdin)) return DESCRIPTION;
    throw failure;
  };
  return new LocalDatabaseBrowser(async () => ({
    services: [{ name: "db", environment: {}, connectionEnv: { DATABASE_URL: "postgres://db/shop" } }],
    live: async () => new Map([["db", "ready"]]),
    shell: {
      exec,
      execBoth: () => expect.unreachable(),
    },
    checkFile: async () => {},
  }));
}

test.each([
  [new Error("The database client was stopped."), false],
  [new ClientFailed({ stdout: "", stderr: "connection to server was lost" }), false],
  [new ClientFailed({ stdout: "", stderr: "ERROR:  no" }), true],
])("a change whose client ended with %j surely failed: %o", async (failure, isSure) => {
  const browser = browserWhose(failure);
  const asked = [
    browser.request("mutate", {
      ...place,
      table: { schema: null, name: "hats" },
      ops: [{ op: "delete", key: { id: 1 } }],
    }),
    browser.request("query", { ...place, text: "DELETE FROM hats", mode: "run" }),
  ];
  // Rejection is the expected result in the unsure cases, so both requests are left to settle
  // before either is looked at.
  for (const answer of await Promise.allSettled(asked)) {
    expect(answer).toMatchObject(
      isSure
        ? { value: { status: "engine-error", message: "ERROR:  no" } }
        : { reason: { message: failure instanceof ClientFailed ? failure.output : failure.message } },
    );
  }
});
