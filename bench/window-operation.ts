import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { build } from "../scripts/build.ts";
import { onDesktop } from "../test/support/desktop-tester.ts";
import { openTestPlatform } from "../test/support/loopback-platform.ts";
import { connectToPage } from "../test/support/page-connection.ts";
import { openApplication } from "../test/support/running-application.ts";
import { type Benchmark, byTurns } from "./benchmark.ts";

const CALLS = 300;
const ROUNDS = 20;

/** Runs in a page: a round of calls, one after another, in milliseconds. */
const timeCalls = (call: string) => `(async () => {
  const start = performance.now();
  for (let index = 0; index < ${CALLS}; index++) await ${call};
  return performance.now() - start;
})()`;

/** The same two links with nothing at either end: page, main, a child process and back. */
async function openEcho() {
  const { folder, platform, close } = await openTestPlatform();
  const entry = join(folder, "echo.mjs");
  await writeFile(entry, "process.on('message', (message) => process.send(message));");
  const echo = platform.spawnController(entry, [], { env: process.env, name: "echo" });
  const waiting: ((answer: unknown) => void)[] = [];
  echo.onMessage((message) => waiting.shift()?.(message));
  platform.handle("echo", async (_sender, request) => {
    const { promise, resolve } = Promise.withResolvers<unknown>();
    waiting.push(resolve);
    echo.post(request);
    return promise;
  });
  platform.serveScheme("tarn-local", async () => {
    return new Response("<title>Echo</title>", { headers: { "content-type": "text/html" } });
  });
  const size = { width: 600, height: 400, minWidth: 1, minHeight: 1 };
  const window = platform.createWindow({ ...size, title: "Echo", bridge: true, firstClick: true });
  await window.load("tarn-local://app/index.html");
  return { devTools: await onDesktop<string>(join(folder, "test.sock"), { do: "devtools" }), close };
}

export const windowOperation: Benchmark = {
  name: "one window operation through main to the controller and back, against a bare echo over the same two links",
  limit: 2,
  async run() {
    await build();
    const folder = await mkdtemp(join(tmpdir(), "tarnwick-bench-"));
    const application = openApplication({ dataDir: join(folder, "data"), socket: join(folder, "desktop") });
    const echo = await openEcho();
    try {
      const drawn = await application.firstPage();
      await drawn.context().browser()!.close();
      // The window reads much when it opens; that is not what is measured here.
      await delay(2_000);
      const window = await connectToPage(await application.desktop({ do: "devtools" }));
      const bare = await connectToPage(echo.devTools);
      const times = await byTurns(ROUNDS, {
        // An operation that costs the controller next to nothing, so that the way there and back is what counts.
        measured: () => window.run<number>(timeCalls(`tarnLocal.invoke("runQueue.status")`)),
        floor: () => bare.run<number>(timeCalls(`bridge.invoke("echo", {})`)),
      });
      window.close();
      bare.close();
      return times;
    } finally {
      await echo.close();
      await application.end();
      await rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 });
    }
  },
};
