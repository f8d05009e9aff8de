import { execFileSync, spawnSync } from "node:child_process";
import { existsSync } from "node:fs";
import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { onTestFinished } from "vitest";
import { temporaryFolder } from "./temporary-folder.ts";

const SOURCE = join(import.meta.dirname, "caseless-disk.c");

/** Whether `caselessDisk` works here: on a Mac, and on Linux with FUSE's headers and a C compiler. */
export function canMakeCaselessDisk(): boolean {
  if (process.platform === "darwin") return true;
  return (
    existsSync("/dev/fuse") &&
    process.getuid!() === 0 &&
    spawnSync("pkg-config", ["--exists", "fuse3"]).status === 0 &&
    spawnSync("cc", ["--version"]).status === 0
  );
}

/** A new folder on a disk that finds names whatever their letter case, as a Mac's does, for the running test. */
export async function caselessDisk(): Promise<string> {
  const folder = await temporaryFolder();
  if (process.platform === "darwin") return folder;
  const [program, store, disk] = [join(folder, "program"), join(folder, "store"), join(folder, "disk")];
  const flags = execFileSync("pkg-config", ["--cflags", "--libs", "fuse3"], { encoding: "utf8" }).trim().split(/\s+/);
  execFileSync("cc", ["-O2", "-o", program, SOURCE, ...flags]);
  await mkdir(store);
  await mkdir(disk);
  execFileSync(program, [store, disk], { stdio: "ignore" });
  onTestFinished(() => void execFileSync("umount", ["--lazy", disk]));
  return disk;
}
