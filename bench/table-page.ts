/*
 * Compares reading one page of a large table through the dbRows operation with running a like
 * query in psql inside the database's own container. The table is filled once, before the rounds,
 * and both sides only read it. The two numbers include everything on the way: the operation's
 * whole round trip on one side, the start of the client program on the other.
 */
import { spawnSync } from "node:child_process";
import { startDatabaseSandbox } from "../test/support/database-sandbox.ts";
import { findDockerEngine, program } from "../test/support/docker-engine.ts";
import { type Benchmark, byTurns, timeOf } from "./benchmark.ts";

const ROUNDS = 20;
const ROWS = 1_000_000;
const PAGE = { page: 3, pageSize: 500 };

export const tablePage: Benchmark = {
  name: "a page of 500 rows of a large table, against the bare client program with the same query",
  limit: 1.5,
  lacks: () => (findDockerEngine() ? null : "Docker engine"),
  async run() {
    const { ask, container, end, url } = await startDatabaseSandbox();
    try {
      const connection = { source: "service", name: "db" };
      const run = (text: string) => ask("dbQuery", { connection, text, mode: "run" });
      const row = "n AS id, 'Hat number ' || n AS name, n * 1.5 AS price, now() AS made";
      await run(`CREATE TABLE hats AS SELECT ${row} FROM generate_series(1, ${ROWS}) n`);
      await run("ALTER TABLE hats ADD PRIMARY KEY (id)");
      const page = () =>
        ask<{ status: string; result: { rows: unknown[] } }>("dbRows", {
          connection,
          table: { schema: "public", name: "hats" },
          query: PAGE,
        });
      // This untimed call proves that a full page comes back, so that no error or short answer is
      // timed as if it were one.
      const { result } = await page();
      if (result.rows.length !== PAGE.pageSize) throw new Error(`The page has ${result.rows.length} rows.`);

      const { page: number, pageSize } = PAGE;
      // Pages count from zero here: page 3 with 500 rows becomes LIMIT 501 OFFSET 1500.
      const query = `SELECT json_agg(h.*) FROM (SELECT * FROM hats LIMIT ${pageSize + 1} OFFSET ${number * pageSize}) h`;
      // -X leaves out the person's psql settings, and -qAt prints the bare JSON without headings
      // or alignment.
      const client = ["exec", "-i", container, "psql", url, "-XqAt", "-c", query];
      return await byTurns(ROUNDS, {
        floor: () => timeOf(() => spawnSync(program, client)),
        measured: () => timeOf(page),
      });
    } finally {
      await end();
    }
  },
};
