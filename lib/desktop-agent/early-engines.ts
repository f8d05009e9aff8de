import type { ChildProcess } from "node:child_process";
import { closeSync, openSync, renameSync, rmSync } from "node:fs";
import { join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { framesPath } from "./engine-run.ts";

type Early = { child: ChildProcess; environment: Record<string, string>; frames: string; stderrPath: string };

/** Starts an engine's program with this environment, which writes to these files. */
type Start = (environment: Record<string, string>, frames: number, stderrPath: string) => ChildProcess;

/**
 * Engines that were started while their runs were still being prepared, so that nobody waits for their programs to load.
 * One without instructions does nothing, and ends with its input.
 */
export class EarlyEngines {
  readonly #runsDir: string;
  readonly #engines = new Map<string, Early>();

  constructor(runsDir: string) {
    this.#runsDir = runsDir;
  }

  start(runId: string, environment: Record<string, string>, start: Start): void {
    this.drop(runId);
    // What a crash leaves of them is removed with the folders of unfinished starts.
    const frames = join(this.#runsDir, `${runId}.early`);
    const stderrPath = `${frames}-stderr`;
    const file = openSync(frames, "a", 0o600);
    try {
      const child = start(environment, file, stderrPath);
      child.on("error", () => {}); // The run starts one of its own then, and tells why that fails.
      this.#engines.set(runId, { child, environment, frames, stderrPath });
    } finally {
      closeSync(file);
    }
  }

  /** The run's engine, which from now on writes into its folder; null when there is none that fits the environment. */
  take(runId: string, environment: Record<string, string>): ChildProcess | null {
    const early = this.#engines.get(runId);
    const isAlive = early?.child.pid !== undefined && early.child.exitCode === null && early.child.signalCode === null;
    if (!early || !isAlive || !isDeepStrictEqual(early.environment, environment)) {
      this.drop(runId);
      return null;
    }
    this.#engines.delete(runId);
    const folder = join(this.#runsDir, runId);
    renameSync(early.frames, framesPath(folder));
    renameSync(early.stderrPath, join(folder, "stderr.log"));
    return early.child;
  }

  /** Lets it end when the run got no further. */
  drop(runId: string): void {
    const early = this.#engines.get(runId);
    if (!early) return;
    this.#engines.delete(runId);
    early.child.stdin?.end();
    for (const file of [early.frames, early.stderrPath]) rmSync(file, { force: true });
  }

  dropAll(): void {
    for (const runId of [...this.#engines.keys()]) this.drop(runId);
  }
}
