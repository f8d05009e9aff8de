import { parentChannel } from "#platform/child.ts";
import { startWorker } from "./worker.ts";

const channel = parentChannel();
const dataDir = process.argv[2];

if (channel && dataDir) {
  startWorker(channel, dataDir).catch((error: unknown) => {
    const reason = error instanceof Error ? error.message : "Unknown error";
    // The open channel would keep the process alive, and main waiting.
    process.stderr.write(`Local controller startup failed: ${reason}\n`, () => process.exit(1));
  });
}
