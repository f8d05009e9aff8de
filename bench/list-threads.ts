/*
 * Shows whether the cost of a listing grows in step with the number of threads. One listing of
 * 5,000 is set against ten of 500, so both sides go through equally many threads: linear work
 * gives a ratio near 1, while work that grew with the square would give 10.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { ThreadHolds } from "../src/controller/base/thread-holds.ts";
import { Database } from "../src/controller/storage/database.ts";
import { selectThreadRows } from "../src/controller/storage/threads/thread-rows.ts";
import { storeThreads } from "../test/support/stored-threads.ts";
import { type Benchmark, byTurns, timeOf } from "./benchmark.ts";

const FEW = 500;
const ROUNDS = 9;

export const listThreads: Benchmark = {
  name: "listing ten times as many threads, against listing the few ten times",
  limit: 2,
  async run() {
    const folder = await mkdtemp(join(tmpdir(), "tarnwick-bench-"));
    await using databases = new AsyncDisposableStack();
    // The stack disposes in reverse order, so the folder, deferred first, is removed only after
    // both databases are closed.
    databases.defer(() => rm(folder, { recursive: true }));
    const open = async (count: number) => {
      // Each count has a folder of its own, which is filled before its database is opened here.
      const dataDir = join(folder, `${count}`);
      await storeThreads(
        dataDir,
        Array.from({ length: count }, (_, index) => `Thread ${index}`),
        { turns: 3 },
      );
      return databases.adopt(await Database.open(join(dataDir, "controller")), (database) => database.close());
    };
    const [few, many] = [await open(FEW), await open(10 * FEW)];
    const holds = new ThreadHolds(() => {});
    const list = (database: Database) => selectThreadRows({ database, holds }, "archived_at IS NULL");
    return await byTurns(ROUNDS, {
      floor: () => timeOf(() => Array.from({ length: 10 }, () => list(few))),
      measured: () => timeOf(() => list(many)),
    });
  },
};
