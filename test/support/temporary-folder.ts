import { mkdtemp, realpath, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { onTestFinished } from "vitest";
import { endEnginesOf } from "./left-engines.ts";

/** A new empty folder, reached through no symbolic link, that goes away after the running test. */
export async function temporaryFolder(): Promise<string> {
  const folder = await mkdtemp(join(await realpath(tmpdir()), "tarnwick-"));
  onTestFinished(async () => {
    endEnginesOf(folder);
    // Programs that the test ended may still write their last files here.
    await rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 });
  });
  return folder;
}
