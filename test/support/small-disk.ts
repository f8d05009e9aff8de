import { execFileSync } from "node:child_process";
import { rmSync, statfsSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { onTestFinished } from "vitest";
import { temporaryFolder } from "./temporary-folder.ts";

/** A disk of its own for the running test, which can be full. */
export async function smallDisk() {
  const folder = await temporaryFolder();
  execFileSync("mount", ["-t", "tmpfs", "-o", "size=24m", "tarnwick-test", folder]);
  onTestFinished(() => void execFileSync("umount", ["--lazy", folder]));
  const ballast = join(folder, "ballast");
  return {
    folder,
    /** Leaves so many bytes free. */
    fill(left = 0) {
      const { bsize, bfree } = statfsSync(folder);
      writeFileSync(ballast, Buffer.alloc(Math.max(0, bsize * bfree - left)));
    },
    free: () => rmSync(ballast),
  };
}
