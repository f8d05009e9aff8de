/*
 * Times the application from its launch to its first page, over a data folder full of stored
 * threads and over one that begins empty. Both folders stay in place between rounds, so only the
 * first start on the empty side meets a folder that does not exist yet. The build and the storing
 * of threads come before any timing.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { build } from "../scripts/build.ts";
import { openApplication } from "../test/support/running-application.ts";
import { storeThreads } from "../test/support/stored-threads.ts";
import { type Benchmark, byTurns } from "./benchmark.ts";

const THREADS = 10_000;
const STARTS = 5;

export const startUp: Benchmark = {
  name: `start to first window with ${THREADS.toLocaleString("en")} threads in the database, against an empty one`,
  limit: 1.3,
  async run() {
    await build();
    const folder = await mkdtemp(join(tmpdir(), "tarnwick-bench-"));
    try {
      const full = join(folder, "full/data");
      await storeThreads(
        full,
        Array.from({ length: THREADS }, (_, index) => `Thread ${index}`),
      );
      return await byTurns(STARTS, {
        measured: () => timeStart(full),
        floor: () => timeStart(join(folder, "empty/data")),
      });
    } finally {
      await rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 });
    }
  },
};

async function timeStart(dataDir: string): Promise<number> {
  const start = performance.now();
  // The socket lies beside the data folder: full/data gets full/desktop and empty/data gets
  // empty/desktop.
  const application = openApplication({ dataDir, socket: join(dataDir, "../desktop") });
  try {
    await application.firstPage();
    return performance.now() - start;
  } finally {
    // The time is already taken here, so quitting is not counted. A failed request to quit must
    // not hide the result, and waiting for the exit keeps the next start from overlapping this
    // one.
    await application.desktop({ do: "quit" }).catch(() => {});
    await application.exited;
    await application.end();
  }
}
