import { globSync, readFileSync } from "node:fs";
import { readdir, rm, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { vi } from "vitest";
import { temporaryFolder } from "./temporary-folder.ts";

/** Gives the programs that load it a clock of the test's own. */
const CLOCK_LIBRARY = globSync("/usr/lib/*/faketime/libfaketimeMT.so.1")[0];

/** The engine program of the built application. */
const ENGINE = join(import.meta.dirname, "../../dist/node-engine");

export const canSleep = () => CLOCK_LIBRARY !== undefined;

/**
 * A laptop whose lid a test can close. Programs with its variables, and all that they started, then stand still, and go
 * on with clocks that moved, also the steady one: so it is on a Mac, where every timer that came due fires on waking.
 */
export async function sleepingMachine() {
  const clock = join(await temporaryFolder(), "clock");
  await writeFile(clock, "+0");
  let asleep = 0;
  const variables = { LD_PRELOAD: CLOCK_LIBRARY!, FAKETIME_TIMESTAMP_FILE: clock, FAKETIME_NO_CACHE: "1" };
  return {
    variables,
    /** The same for a controller. Its engines get an environment of their own, so they start themselves anew with it. */
    async controllerVariables(): Promise<Record<string, string>> {
      const folder = await temporaryFolder();
      for (const name of await readdir(ENGINE)) await symlink(join(ENGINE, name), join(folder, name));
      await rm(join(folder, "engine.cjs"));
      await writeFile(
        join(folder, "engine.cjs"),
        `const variables = { ...process.env, ...${JSON.stringify(variables)} };
if (!process.env.LD_PRELOAD) process.execve(process.execPath, [process.execPath, ...process.argv.slice(1)], variables);
// Commands that are kept from most of the disk cannot load it.
delete process.env.LD_PRELOAD;
require(${JSON.stringify(join(ENGINE, "engine.cjs"))});`,
      );
      return { ...variables, TARN_LOCAL_ENGINE_DIR: folder };
    },
    async sleep(minutes: number): Promise<void> {
      const processes = processesOf(clock);
      for (const { pid } of processes) signal(pid, "SIGSTOP");
      // One that is just starting another waits for that, which has stopped.
      await vi.waitUntil(() => processes.every(({ pid }) => /^[TZD]?$/.test(processState(pid))), { interval: 5 });
      asleep += minutes * 60;
      await writeFile(clock, `+${asleep}`);
      for (const { pid } of processes) signal(pid, "SIGCONT");
    },
  };
}

function processesOf(clock: string): { pid: number }[] {
  const all = globSync("/proc/[0-9]*").map((folder) => {
    const pid = Number(folder.slice("/proc/".length));
    return { pid, parent: Number(statOf(pid)[1]), knowsClock: readOrNothing(`${folder}/environ`).includes(clock) };
  });
  const found = new Set(all.filter(({ knowsClock }) => knowsClock));
  // A set also gives what joins it meanwhile.
  for (const { pid } of found) for (const child of all) if (child.parent === pid) found.add(child);
  return [...found];
}

const processState = (pid: number) => statOf(pid)[0] ?? "";

/** What follows the program's name, which may hold anything. */
const statOf = (pid: number) => readOrNothing(`/proc/${pid}/stat`).split(") ").at(-1)!.split(" ");

function readOrNothing(path: string): string {
  try {
    return readFileSync(path, "latin1");
  } catch {
    return ""; // The process has ended.
  }
}

function signal(pid: number, name: "SIGSTOP" | "SIGCONT"): void {
  try {
    process.kill(pid, name);
  } catch {} // It has ended.
}
