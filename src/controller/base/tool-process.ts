import type { ChildProcessByStdio } from "node:child_process";
import { spawn } from "node:child_process";
import { once } from "node:events";
import type { Readable, Writable } from "node:stream";
import { endWithThisProcess } from "#lib/runtime/process-keeper.ts";
import { TimeLimit } from "#shared/time-limit.ts";
import { isMissing, lstatIfPresent } from "./paths.ts";

export const GH_MISSING =
  "GitHub is not connected, so this thread cannot open a pull request. Install GitHub CLI and run `gh auth login`, then try again.";

/** The programs that delivery runs, and what a person without one reads. */
const MISSING = { git: "Install Git to commit and merge this thread’s changes.", gh: GH_MISSING };
const NAMES = { git: "Git", gh: "GitHub CLI" };

type ToolStart = {
  program: keyof typeof MISSING;
  argv: readonly string[];
  /** A command that starts the program in turn, and limits what it can do. */
  within?: readonly string[] | undefined;
  cwd: string;
  env: NodeJS.ProcessEnv;
  input?: string | Uint8Array | undefined;
  timeoutMs: number;
  /** Ends it also when this process is killed. */
  endsWithThisProcess: boolean;
};

/** One run of a program, which ends with all that it started. */
export class ToolProcess {
  readonly stdout: Readable;
  readonly stderr: Readable;
  /** The exit code, once both outputs have ended; null when the time was up. */
  readonly ended: Promise<number | null>;
  readonly #child: ChildProcessByStdio<Writable | null, Readable, Readable>;
  readonly #program: ToolStart["program"];
  readonly #timeoutMs: number;
  #timedOut = false;

  constructor({ program, argv, within = [], cwd, env, input, timeoutMs, endsWithThisProcess }: ToolStart) {
    const [command, ...args] = [...within, program, ...argv];
    this.#program = program;
    this.#timeoutMs = timeoutMs;
    this.#child = spawn(command!, args, {
      cwd,
      env,
      stdio: [input === undefined ? "ignore" : "pipe", "pipe", "pipe"],
      // The leader of a group of its own, so that what it starts can be stopped with it.
      detached: true,
    }) as ChildProcessByStdio<Writable | null, Readable, Readable>;
    const { pid, stdin, stdout, stderr } = this.#child;
    this.stdout = stdout;
    this.stderr = stderr;
    this.ended = this.#end(cwd, endsWithThisProcess && pid !== undefined ? endWithThisProcess(pid) : () => {});
    // It may end without reading all of its input; its exit code tells whether that is a failure.
    stdin?.on("error", () => {});
    stdin?.end(input);
  }

  async #end(cwd: string, release: () => void): Promise<number | null> {
    const limit = new TimeLimit(this.#timeoutMs, () => {
      this.#timedOut = true;
      this.stop();
    }).unref();
    try {
      const [exitCode] = await once(this.#child, "close");
      return this.#timedOut ? null : exitCode;
    } catch (error) {
      // A working directory that is gone gives the same error.
      if (isMissing(error) && (await lstatIfPresent(cwd)))
        throw new ToolMissing(MISSING[this.#program], { cause: error });
      throw error;
    } finally {
      limit.stop();
      release();
    }
  }

  stop(): void {
    try {
      process.kill(-this.#child.pid!, "SIGKILL");
    } catch {
      // There is no such group; the child alone may still run.
      this.#child.kill("SIGKILL");
    }
    const { exitCode, signalCode } = this.#child;
    const hasEnded = exitCode !== null || signalCode !== null;
    if (hasEnded) this.#closeOutputs();
    // What it said last is still read.
    else this.#child.once("exit", () => setImmediate(() => this.#closeOutputs()));
  }

  /** A program that left the group could hold them open for ever. */
  #closeOutputs(): void {
    this.stdout.destroy();
    this.stderr.destroy();
  }

  /** What it reported, with the reason when it was stopped. */
  errorText(stderr: KeptOutput): string {
    if (!this.#timedOut) return stderr.text;
    const seconds = Math.round(this.#timeoutMs / 1000);
    return `${stderr.text}\n${NAMES[this.#program]} did not finish within ${seconds} s and was stopped.`.trim();
  }
}

/** This machine has no such program. */
export class ToolMissing extends Error {}

/** Whether this is all that Git had to say: a Mac without developer tools has one that only tells how to get them. */
export function saysNoGit(stderr: string): boolean {
  return /^xc(ode-select|run): /.test(stderr);
}

/** Reads an output to its end and keeps the beginning of it. */
export class KeptOutput {
  readonly #pieces: Buffer[] = [];
  #room: number;
  cut = false;

  constructor(output: Readable, limit: number) {
    this.#room = limit;
    output.on("data", (piece: Buffer) => {
      if (piece.length > this.#room) this.cut = true;
      if (this.#room > 0) this.#pieces.push(piece.subarray(0, this.#room));
      this.#room = Math.max(0, this.#room - piece.length);
    });
  }

  get bytes(): Buffer {
    return Buffer.concat(this.#pieces);
  }

  get text(): string {
    return this.bytes.toString();
  }
}
