import type { ChildProcess } from "node:child_process";
import { closeSync, openSync, renameSync, rmSync } from "node:fs";
import { join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { framesPath } from "./engine-run.ts";

/** A spare engine that nobody took for so long is not worth its memory. */
const KEEP_MS = 10 * 60_000;

type Spare = { child: ChildProcess; environment: Record<string, string>; timer: NodeJS.Timeout };

/** Starts an engine's program with this environment, which writes to these files. */
type Start = (environment: Record<string, string>, frames: number, stderrPath: string) => ChildProcess;

/**
 * Keeps one engine whose program is loaded already, so that nobody waits for that after a prompt. Without instructions it
 * does nothing, and it ends with its input.
 */
export class SpareEngine {
  readonly #runsDir: string;
  readonly #start: Start;
  // What a crash leaves of them is removed with the folders of unfinished starts.
  readonly #frames: string;
  readonly #stderr: string;
  #spare: Spare | null = null;

  constructor(runsDir: string, start: Start) {
    this.#runsDir = runsDir;
    this.#start = start;
    this.#frames = join(runsDir, "spare");
    this.#stderr = join(runsDir, "spare-stderr");
  }

  /** Has one ready for the next start that needs just this environment. */
  prepare(environment: Record<string, string>): void {
    if (this.#fits(environment)) return void this.#spare!.timer.refresh();
    this.drop();
    const frames = openSync(this.#frames, "a", 0o600);
    try {
      const child = this.#start(environment, frames, this.#stderr);
      child.on("error", () => {}); // The run starts one of its own then, and tells why that fails.
      this.#spare = { child, environment, timer: setTimeout(() => this.drop(), KEEP_MS).unref() };
    } finally {
      closeSync(frames);
    }
  }

  /** The engine, which from now on writes into the run's folder; null when there is none that fits. */
  take(runId: string, environment: Record<string, string>): ChildProcess | null {
    if (!this.#fits(environment)) return null;
    const { child, timer } = this.#spare!;
    clearTimeout(timer);
    this.#spare = null;
    const folder = join(this.#runsDir, runId);
    renameSync(this.#frames, framesPath(folder));
    renameSync(this.#stderr, join(folder, "stderr.log"));
    return child;
  }

  /** Lets it end. */
  drop(): void {
    if (!this.#spare) return;
    clearTimeout(this.#spare.timer);
    this.#spare.child.stdin?.end();
    this.#spare = null;
    for (const file of [this.#frames, this.#stderr]) rmSync(file, { force: true });
  }

  #fits(environment: Record<string, string>): boolean {
    if (!this.#spare) return false;
    const { child, environment: known } = this.#spare;
    const isAlive = child.pid !== undefined && child.exitCode === null && child.signalCode === null;
    return isAlive && isDeepStrictEqual(known, environment);
  }
}
