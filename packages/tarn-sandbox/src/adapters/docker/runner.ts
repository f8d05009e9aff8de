import type { ChildProcess } from "node:child_process";
import { spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { closeSync, constants, existsSync, openSync, unlinkSync, writeSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { StringDecoder } from "node:string_decoder";
import { TimeLimit } from "#shared/time-limit.ts";
import { inTime } from "#shared/waiting.ts";
import { dockerEnvironment } from "./docker-program.ts";

const TIMEOUT_MS = 15_000;
const OUTPUT_BYTES = 1_000_000;
const KILL_GRACE_MS = 250;
const MAX_FAILURE = 2_000;

export type DockerOptions = {
  input?: string | Uint8Array;
  /** Laid over what every call gets. */
  env?: Record<string, string>;
  /** Null waits without limit. */
  timeoutMs?: number | null;
  /** For both outputs together. */
  maxBytes?: number;
  signal?: AbortSignal;
  /** Gets every line as it comes, also what the answer has no room for. */
  onLine?(line: string): void;
  /** It runs also while the controller closes, and goes on without it. Nobody hears what it writes or limits its time. */
  outlives?: boolean;
};

export type DockerResult = {
  code: number;
  stdout: string;
  stderr: string;
  /** Something of the output was dropped. */
  truncated: boolean;
};

/** Runs Docker's program with these arguments. An exit code other than 0 is an answer, not a failure. */
export type DockerRunner = {
  (args: readonly string[], options?: DockerOptions): Promise<DockerResult>;
  /** How many commands run. */
  readonly inFlight: number;
  /** Takes no more commands, and ends those that do not end by themselves in time. */
  drain(waitMs: number, killGraceMs?: number): Promise<{ finished: number; stopped: number }>;
};

/** Where a command of Docker's is to reach a container. */
export type ContainerTarget = { endpoint: string; container: string };

export class DockerClosing extends Error {
  override readonly name = "DockerClosing";
}

export class DockerTimeout extends Error {
  override readonly name = "DockerTimeout";
}

/** The one way to Docker: every call is bounded in time and memory, and none outlives the controller by much. */
export function dockerCommand(program: string, source: Readonly<Record<string, string | undefined>>): DockerRunner {
  const base = dockerEnvironment(program, source);
  const running = new Map<ChildProcess, Promise<void>>();
  let closing = false;

  async function run(args: readonly string[], options: DockerOptions = {}): Promise<DockerResult> {
    if (closing && !options.outlives)
      throw new DockerClosing(`The host is closing; Docker was not asked (${summaryOf(args)}).`);
    const { signal, timeoutMs = TIMEOUT_MS } = options;
    if (signal?.aborted) throw reasonOf(signal);
    if (options.outlives) {
      const child = spawn(program, args, { env: { ...base, ...options.env }, detached: true, stdio: "ignore" });
      child.unref();
      return { code: (await ending(child)) ?? 1, stdout: "", stderr: "", truncated: false };
    }
    const child = start(program, args, { ...base, ...options.env }, options.input);
    const output = new Output(child, options);
    const closed = Promise.withResolvers<void>();
    running.set(child, closed.promise);
    const end = () => kill(child);
    let timedOut = false;
    const limit =
      timeoutMs === null
        ? undefined
        : new TimeLimit(timeoutMs, () => {
            timedOut = true;
            end();
          });
    signal?.addEventListener("abort", end, { once: true });
    try {
      const code = await ending(child);
      output.end();
      if (timedOut) throw new DockerTimeout(`Docker did not answer in time (${summaryOf(args)}).`);
      if (signal?.aborted) throw reasonOf(signal);
      if (code === null) throw new Error("The Docker command stopped before it answered.");
      return { code, ...output.read() };
    } finally {
      limit?.stop();
      signal?.removeEventListener("abort", end);
      running.delete(child);
      closed.resolve();
    }
  }

  async function drain(waitMs: number, killGraceMs = KILL_GRACE_MS) {
    closing = true;
    const children = new Map(running);
    const open = () => [...children.keys()].filter((child) => running.has(child));
    const closedWithin = (ms: number) => inTime(Promise.all(children.values()), ms, () => {});
    await closedWithin(waitMs);
    const late = open();
    for (const end of [(child: ChildProcess) => child.kill("SIGTERM"), kill]) {
      if (open().length === 0) break;
      for (const child of open()) end(child);
      await closedWithin(killGraceMs);
    }
    return { finished: children.size - late.length, stopped: late.length };
  }

  return Object.defineProperty(Object.assign(run, { drain }), "inFlight", { get: () => running.size }) as DockerRunner;
}

export function isDockerRunner(runner: object): runner is DockerRunner {
  return "drain" in runner;
}

/** What a command that has to succeed wrote. Half an answer is a failure too. */
export async function checked(runner: DockerRunner, args: readonly string[], options?: DockerOptions): Promise<string> {
  const { code, stdout, stderr, truncated } = await runner(args, options);
  if (code === 0 && !truncated) return stdout.trim();
  const verb = args.length < 3 ? args[0] : args[2];
  throw new Error((stderr.trim() || stdout.trim() || `docker ${verb} failed`).slice(0, MAX_FAILURE));
}

/** Both outputs of a command, as far as there is room for them. */
class Output {
  readonly #chunks: Record<"stdout" | "stderr", Buffer[]> = { stdout: [], stderr: [] };
  readonly #lines: Lines[] = [];
  #room: number;
  #truncated = false;

  constructor(child: ChildProcess, { maxBytes = OUTPUT_BYTES, onLine }: DockerOptions) {
    this.#room = maxBytes;
    for (const stream of ["stdout", "stderr"] as const) {
      const lines = onLine && new Lines(onLine);
      if (lines) this.#lines.push(lines);
      child[stream]?.on("data", (chunk: Buffer) => {
        lines?.add(chunk);
        this.#keep(stream, chunk);
      });
    }
  }

  #keep(stream: "stdout" | "stderr", chunk: Buffer): void {
    const kept = chunk.subarray(0, this.#room);
    if (kept.length < chunk.length) this.#truncated = true;
    if (kept.length > 0) this.#chunks[stream].push(kept);
    this.#room -= kept.length;
  }

  end(): void {
    for (const lines of this.#lines) lines.end();
  }

  read() {
    const { stdout, stderr } = this.#chunks;
    return {
      stdout: Buffer.concat(stdout).toString("utf8"),
      stderr: Buffer.concat(stderr).toString("utf8"),
      truncated: this.#truncated,
    };
  }
}

/** Hands over whole lines that hold something. */
class Lines {
  readonly #decoder = new StringDecoder("utf8");
  readonly #take: (line: string) => void;
  #rest = "";

  constructor(take: (line: string) => void) {
    this.#take = take;
  }

  add(chunk: Buffer): void {
    const lines = (this.#rest + this.#decoder.write(chunk)).split("\n");
    this.#rest = lines.pop()!;
    for (const line of lines) this.#tell(line);
  }

  end(): void {
    this.#tell(this.#rest + this.#decoder.end());
    this.#rest = "";
  }

  #tell(line: string): void {
    const text = line.trim();
    if (!text) return;
    try {
      this.#take(text);
    } catch {
      // Who only watches does not stop the command.
    }
  }
}

function start(
  program: string,
  args: readonly string[],
  env: Record<string, string>,
  input: string | Uint8Array | undefined,
): ChildProcess {
  // There Docker's program cannot open a pipe by that name.
  const asFile = input !== undefined && process.platform === "linux" && args.includes("/dev/stdin");
  const file = asFile ? privateFile(input) : null;
  try {
    const child = spawn(program, args, { env, stdio: [file ?? "pipe", "pipe", "pipe"] });
    child.stdin?.on("error", () => {}); // It need not read what it gets.
    child.stdin?.end(input);
    return child;
  } finally {
    if (file !== null) closeSync(file);
  }
}

/** A file that nobody else can open, and that is gone with its last reader. */
function privateFile(content: string | Uint8Array): number {
  const folder = existsSync("/dev/shm") ? "/dev/shm" : tmpdir();
  const path = join(folder, `.tarn-sandbox-stdin-${randomUUID()}`);
  const { O_CREAT, O_EXCL, O_RDWR } = constants;
  const file = openSync(path, O_CREAT | O_EXCL | O_RDWR, 0o600);
  try {
    unlinkSync(path);
    const bytes = Buffer.from(content);
    // At places of the file, so that its reader begins at the first.
    for (let written = 0; written < bytes.length; )
      written += writeSync(file, bytes, written, bytes.length - written, written);
    return file;
  } catch (error) {
    closeSync(file);
    throw error;
  }
}

/** Ends it for good. Another process that it started may hold its outputs open, and nobody waits for that one. */
function kill(child: ChildProcess): void {
  child.kill("SIGKILL");
  child.stdout?.destroy();
  child.stderr?.destroy();
}

/** The exit code; null when a signal ended it. Fails when the program could not start. */
function ending(child: ChildProcess): Promise<number | null> {
  return new Promise((resolve, reject) => {
    child.once("error", reject);
    child.once("close", (code) => resolve(code));
  });
}

function reasonOf(signal: AbortSignal): unknown {
  return signal.reason ?? new Error("Docker command cancelled.");
}

/** Enough of a command to know it by. The daemon's socket says nothing to the person. */
function summaryOf(args: readonly string[]): string {
  return args
    .filter((argument) => !argument.startsWith("unix:"))
    .slice(0, 3)
    .join(" ");
}
