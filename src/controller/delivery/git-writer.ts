import type { ChildProcessByStdio } from "node:child_process";
import { spawn } from "node:child_process";
import { createHash } from "node:crypto";
import { once } from "node:events";
import { open, rm } from "node:fs/promises";
import type { Readable } from "node:stream";
import { isMissing, lstatIfPresent } from "../workspace/paths.ts";

export type GitCall = {
  argv: readonly string[];
  cwd: string;
  /** Laid over the writer's environment. */
  env?: Record<string, string>;
  signal?: AbortSignal;
  /** Keep all of the output. What is parsed as a list must not end early without anyone noticing. */
  whole?: boolean;
};

export type GitFileCall = Omit<GitCall, "signal" | "whole">;

export type GitResult = {
  /** Null when git took too long and was stopped. */
  exitCode: number | null;
  stdout: string;
  stderr: string;
  /** The output was longer than what was kept. */
  cut: boolean;
};

export type GitFile = {
  /** The SHA-256 of what was written. */
  hash: string;
  size: number;
};

/**
 * Runs the person's own git, with their settings and hooks, for what delivery writes into their repositories. It never
 * asks for anything, and it answers in English, whatever the exit code.
 */
export type GitWriter = ((call: GitCall) => Promise<GitResult>) & {
  /** Writes the output of a command into a new file; `what` names the step in the sentence of a failure. */
  toFile(call: GitFileCall, destination: string, what: string): Promise<GitFile>;
};

export type GitWriterOptions = {
  /** How long one command may take, with all that its hooks start. */
  timeoutMs?: number;
  /** How much is kept of each of the two outputs. */
  outputBytes?: number;
  env?: NodeJS.ProcessEnv;
};

export const GIT_WRITER_LIMITS = { timeoutMs: 300_000, outputBytes: 4_194_304 };

const DETAIL_LENGTH = 600;

/** What git and the hooks that it starts see: no leftover of another git, and nobody there to answer a question. */
export function baseEnv(source: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const kept = Object.entries(source).filter(([name]) => !name.startsWith("GIT_") && name !== "SSH_ASKPASS");
  return {
    ...Object.fromEntries(kept),
    GIT_TERMINAL_PROMPT: "0",
    GIT_EDITOR: ":",
    GIT_SEQUENCE_EDITOR: ":",
    GIT_MERGE_AUTOEDIT: "no",
    GCM_INTERACTIVE: "never",
    LANGUAGE: "en",
  };
}

/** The output of a command that ended well; otherwise fails with what git said about it. */
export function gitOk(
  { exitCode, stdout, stderr }: Pick<GitResult, "exitCode" | "stdout" | "stderr">,
  what: string,
): string {
  if (exitCode === 0) return stdout;
  const detail = (stderr || stdout).trim().slice(0, DETAIL_LENGTH);
  throw new Error(detail ? `${what} failed: ${detail}` : `${what} failed.`);
}

export function createGitWriter({
  timeoutMs = GIT_WRITER_LIMITS.timeoutMs,
  outputBytes = GIT_WRITER_LIMITS.outputBytes,
  env = process.env,
}: GitWriterOptions = {}): GitWriter {
  const start = (call: GitCall) => new RunningGit(call, { ...baseEnv(env), ...call.env }, timeoutMs);

  async function run(call: GitCall): Promise<GitResult> {
    const { signal } = call;
    if (signal?.aborted) throw abortError(signal);
    const git = start(call);
    const stop = () => git.stop();
    signal?.addEventListener("abort", stop);
    try {
      const limit = call.whole ? Number.POSITIVE_INFINITY : outputBytes;
      const stdout = new KeptOutput(git.stdout, limit);
      const stderr = new KeptOutput(git.stderr, limit);
      const exitCode = await git.ended;
      if (signal?.aborted) throw abortError(signal);
      return { exitCode, stdout: stdout.text, stderr: git.errorText(stderr), cut: stdout.cut || stderr.cut };
    } finally {
      signal?.removeEventListener("abort", stop);
    }
  }

  async function toFile(call: GitFileCall, destination: string, what: string): Promise<GitFile> {
    // An existing file is a failure, and so is a link.
    await using file = await open(destination, "wx", 0o600);
    try {
      const git = start(call);
      const stderr = new KeptOutput(git.stderr, outputBytes);
      const digest = createHash("sha256");
      let size = 0;
      let writing = Promise.resolve();
      let failure: unknown;
      git.stdout.on("data", (piece: Buffer) => {
        // Git waits while the piece is written, so that one is held at a time.
        git.stdout.pause();
        digest.update(piece);
        size += piece.length;
        writing = file.writeFile(piece).then(
          () => void git.stdout.resume(),
          (error) => {
            failure = error;
            git.stop();
          },
        );
      });
      const exitCode = await git.ended;
      await writing;
      if (failure) throw failure;
      gitOk({ exitCode, stdout: "", stderr: git.errorText(stderr) }, what);
      await file.sync();
      return { hash: digest.digest("hex"), size };
    } catch (error) {
      // The first failure is the one to tell.
      await rm(destination, { force: true }).catch(() => {});
      throw error;
    }
  }

  return Object.assign(run, { toFile });
}

function abortError({ reason }: AbortSignal): Error {
  return reason instanceof Error ? reason : new DOMException("The operation was aborted.", "AbortError");
}

/** One git, which ends with all that it started. */
class RunningGit {
  readonly stdout: Readable;
  readonly stderr: Readable;
  /** The exit code, once both outputs have ended; null when the time was up. */
  readonly ended: Promise<number | null>;
  readonly #child: ChildProcessByStdio<null, Readable, Readable>;
  readonly #timeoutMs: number;
  #timedOut = false;

  constructor({ argv, cwd }: GitCall, env: NodeJS.ProcessEnv, timeoutMs: number) {
    this.#timeoutMs = timeoutMs;
    this.#child = spawn("git", ["--no-pager", ...argv], {
      cwd,
      env,
      stdio: ["ignore", "pipe", "pipe"],
      // The leader of a group of its own, so that its hooks can be stopped with it.
      detached: true,
    });
    this.stdout = this.#child.stdout;
    this.stderr = this.#child.stderr;
    this.ended = this.#end(cwd);
  }

  async #end(cwd: string): Promise<number | null> {
    const timer = setTimeout(() => {
      this.#timedOut = true;
      this.stop();
    }, this.#timeoutMs).unref();
    try {
      const [exitCode] = await once(this.#child, "close");
      return this.#timedOut ? null : exitCode;
    } catch (error) {
      // A working directory that is gone gives the same error.
      if (isMissing(error) && (await lstatIfPresent(cwd)))
        throw new Error("Install Git to commit and merge this thread’s changes.", { cause: error });
      throw error;
    } finally {
      clearTimeout(timer);
    }
  }

  stop(): void {
    try {
      process.kill(-this.#child.pid!, "SIGKILL");
    } catch {
      // There is no such group; the child alone may still run.
      this.#child.kill("SIGKILL");
    }
    // A program that left the group could hold the outputs open for ever.
    this.stdout.destroy();
    this.stderr.destroy();
  }

  /** What git reported, with the reason when it was stopped. */
  errorText(stderr: KeptOutput): string {
    if (!this.#timedOut) return stderr.text;
    const seconds = Math.round(this.#timeoutMs / 1000);
    return `${stderr.text}\nGit did not finish within ${seconds} s and was stopped.`.trim();
  }
}

/** Reads an output to its end and keeps the beginning of it. */
class KeptOutput {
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

  get text(): string {
    return Buffer.concat(this.#pieces).toString();
  }
}
