// The program of an engine process. It reads on standard input what one run is to do, leads it, and tells the
// controller on standard output what happens.
import { setVariables } from "../account-environment.ts";
import { engineLog } from "./engine-log.ts";
import { Frames } from "./frames.ts";
import { readPayload } from "./payload-line.ts";
import { Run } from "./run.ts";

const frames = new Frames({ output: 1, log: engineLog });
let run: Run | null = null;

process.on("SIGTERM", () => {
  if (run) run.stop();
  else {
    frames.fail("CANCELLED", "Stopped.");
    process.exit();
  }
});

async function main(): Promise<void> {
  const payload = await readPayload(process.stdin);
  if (!payload)
    return frames.fail("INCOMPLETE_PAYLOAD", "Tarnwick closed while it handed this run over. Send the prompt again.");
  run = new Run({ payload, frames, environment: setVariables(process.env), log: engineLog });
  await run.lead();
}

main()
  .catch((error: unknown) => {
    engineLog("The run failed.", error);
    frames.fail("ENGINE_FAILED", error instanceof Error ? error.message : String(error));
  })
  // Whatever a library left open is not to hold the process.
  .finally(() => process.exit());
