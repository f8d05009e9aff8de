import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { build } from "../scripts/build.ts";
import { openApplication } from "../test/support/running-application.ts";
import { storeThreads } from "../test/support/stored-threads.ts";
import type { Benchmark } from "./benchmark.ts";

const THREADS = 10_000;
const STARTS = 4;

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
      const best = { full: Number.POSITIVE_INFINITY, empty: Number.POSITIVE_INFINITY };
      for (let start = 0; start < STARTS; start++) {
        best.full = Math.min(best.full, await timeStart(full));
        best.empty = Math.min(best.empty, await timeStart(join(folder, "empty/data")));
      }
      return { measured: best.full, floor: best.empty };
    } finally {
      await rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 });
    }
  },
};

async function timeStart(dataDir: string): Promise<number> {
  const start = performance.now();
  const application = openApplication({ dataDir, socket: join(dataDir, "../desktop") });
  try {
    await application.firstPage();
    return performance.now() - start;
  } finally {
    await application.desktop({ do: "quit" }).catch(() => {});
    await application.exited;
    await application.end();
  }
}
