/*
 * Takes one sandbox with a Postgres service and an SQLite file through a whole life, asking for
 * connections, catalog, rows and changes on the way. The steps build on each other: a table is
 * made, given a key, paged, edited and widened. Then the service and the sandbox are stopped in
 * turn, and the answers have to tell the two apart.
 */
import { expect, onTestFinished, test } from "vitest";
import { startDatabaseSandbox } from "#test/database-sandbox.ts";
import { docker } from "#test/docker-engine.ts";
import { describeWith } from "#test/machine.ts";

const connection = { source: "service", name: "db" };
const table = { schema: "public", name: "hats" };
const file = { source: "file", path: "data/shop.db" };

describeWith("a Docker engine", "the databases of a thread's sandbox", () => {
  test("are read and changed in it, until it stops", async () => {
    const { ask, container, end } = await startDatabaseSandbox();
    onTestFinished(end);
    // One table makes a file of two SQLite pages of 4096 bytes, one for the schema and one for the
    // table, hence the 8 KB expected below.
    docker("exec", container, "sh", "-c", "mkdir data; sqlite3 data/shop.db 'CREATE TABLE hats (id)'");
    expect(await ask("dbConnections")).toMatchObject({
      status: "ok",
      connections: [
        { ref: connection, kind: "postgres", envVar: null, status: "ready" },
        { ref: file, kind: "sqlite", detail: "8 KB" },
      ],
    });
    expect(await ask("dbCatalog", { connection: file })).toMatchObject({ entries: [{ name: "hats" }] });

    const run = (text: string) => ask("dbQuery", { connection, text, mode: "run" });
    expect(await run("CREATE TABLE hats AS SELECT n AS id, 'felt' AS name FROM generate_series(1, 3) n")).toMatchObject(
      {
        result: { committed: true },
      },
    );
    // CREATE TABLE AS makes no primary key, and the update further down addresses its row by one.
    await run("ALTER TABLE hats ADD PRIMARY KEY (id)");
    const rows = (page: number) => ask("dbRows", { connection, table, query: { page, pageSize: 2 } });
    // Three rows at two a page: page 0 holds ids 1 and 2 and has more, page 1 holds id 3 and is
    // the last.
    expect(await rows(0)).toMatchObject({ result: { rows: [{ id: 1 }, { id: 2 }], hasMore: true } });
    expect(await rows(1)).toMatchObject({ result: { rows: [{ id: 3, name: "felt" }], hasMore: false } });
    const update = { op: "update", key: { id: 3 }, patch: { name: "wool" } };
    expect(await ask("dbMutate", { connection, table, ops: [update] })).toMatchObject({
      status: "ok",
      result: { updated: [{ row: { id: 3, name: "wool" } }] },
    });
    // The table was read before, so a remembered list of its columns would miss this one.
    await run("ALTER TABLE hats ADD size int DEFAULT 7");
    expect(await rows(1)).toMatchObject({ result: { rows: [{ id: 3, name: "wool", size: 7 }] } });

    const stopped = { status: "service-stopped", service: "db" };
    // Stops the database alone, without a grace period. Reads and changes must both answer with
    // the stopped service instead of failing, while the SQLite file needs no service and stays
    // ready.
    docker("stop", "-t", "0", `${container}-db`);
    expect(await Promise.all([rows(1), ask("dbMutate", { connection, table, ops: [update] })])).toEqual([
      stopped,
      stopped,
    ]);
    expect(await ask("dbConnections")).toMatchObject({ connections: [{ status: "stopped" }, { status: "ready" }] });

    // Now the file is out of reach too and drops out of the connections, whereas the service is
    // reported as before.
    docker("kill", container);
    const message = "The workspace is stopped. Start it from the Environment tab.";
    expect(await ask("dbCatalog", { connection: file })).toEqual({ status: "engine-error", message });
    expect(await rows(1)).toEqual(stopped);
    expect(await ask("dbConnections")).toMatchObject({ connections: [{ status: "stopped" }] });
  });
});
