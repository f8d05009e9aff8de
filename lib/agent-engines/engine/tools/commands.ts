import type { TarnEvent } from "#shared/events/tarn-event.ts";
import { inTime, unlessAborted } from "#shared/waiting.ts";
import type { CommandEnd, Place } from "../place.ts";
import { CommandOutput } from "./command-output.ts";
import { type LongResults, MOST_RESULT_BYTES } from "./long-results.ts";

const LIVE_EVERY_MS = 100;
const MOST_LIVE_CHARACTERS = 16 * 1_024;
/** What stays for the output of a command that is long itself. */
const LEAST_OUTPUT_BYTES = MOST_RESULT_BYTES / 3;

/** What the model reads of a command, and the window shows. */
export type CommandRecord = {
  status: "completed" | "failed" | "timed out" | "stopped" | "running";
  jobId?: string;
  command: string;
  cwd: string;
  output: string;
  exitCode: number | null;
  durationMs: number;
  outputBytes: number;
  timedOut: boolean;
  outputTruncated: boolean;
};

export type CommandStart = {
  place: Place;
  command: string;
  cwd: string;
  readOnly: boolean;
  timeoutMs: number | undefined;
  /** Gets the output while it comes. */
  onLive(chunk: string): void;
};

/** A command that the model started. */
export class Command {
  readonly ended: Promise<void>;
  readonly #start: CommandStart;
  readonly #stop = new AbortController();
  readonly #output = new CommandOutput();
  readonly #startedAt = Date.now();
  #news = Promise.withResolvers<void>();
  #live = "";
  #liveTimer: NodeJS.Timeout | undefined;
  #end: (CommandEnd & { at: number }) | undefined;
  #failure: unknown;

  constructor(start: CommandStart) {
    this.#start = start;
    const { place, command, cwd, readOnly, timeoutMs } = start;
    const options = { cwd, readOnly, ...(timeoutMs !== undefined && { timeoutMs }), signal: this.#stop.signal };
    // One stream keeps complaints where they happened.
    const run = place.run(`exec 2>&1\n${command}`, { ...options, onOutput: (chunk) => this.#hear(chunk) });
    this.ended = this.#follow(run);
  }

  async #follow(run: Promise<CommandEnd>): Promise<void> {
    try {
      this.#end = { ...(await run), at: Date.now() };
    } catch (error) {
      this.#failure = error;
    }
    this.#tellLive();
    this.#news.resolve();
  }

  get isRunning(): boolean {
    return !this.#end && !this.#failure;
  }

  stop(): Promise<void> {
    this.#stop.abort();
    return this.ended;
  }

  /** Waits for output that was not read yet, or for the end. */
  news(ms: number, signal: AbortSignal): Promise<void> {
    return unlessAborted(
      inTime(this.#news.promise, ms, () => {}),
      signal,
      () => {},
    );
  }

  /** Tells how it stands, with the output since the last time. */
  async report(results: LongResults, jobId?: string): Promise<CommandRecord> {
    if (this.#failure) throw this.#failure;
    if (this.isRunning) this.#news = Promise.withResolvers();
    const all = this.#output.take();
    const { exitCode = null, timedOut = false, at = Date.now() } = this.#end ?? {};
    const record: CommandRecord = {
      status: this.#status(),
      ...(jobId && { jobId }),
      command: this.#start.command,
      cwd: this.#start.cwd,
      output: "",
      exitCode,
      durationMs: at - this.#startedAt,
      outputBytes: this.#output.bytes,
      timedOut,
      outputTruncated: false,
    };
    // In the record a colour or a quote takes more than it does in the output.
    const most = Math.max(MOST_RESULT_BYTES - sizeInRecord(record), LEAST_OUTPUT_BYTES);
    const output = await results.shorten(all, { most, sizeOf: sizeInRecord });
    return { ...record, output, outputTruncated: output !== all };
  }

  #status(): CommandRecord["status"] {
    if (!this.#end) return "running";
    const { exitCode, timedOut } = this.#end;
    if (timedOut) return "timed out";
    if (exitCode === null) return "stopped";
    return exitCode === 0 ? "completed" : "failed";
  }

  #hear(chunk: string): void {
    this.#output.add(chunk);
    this.#news.resolve();
    // Nobody reads more than the end of what rushes by.
    this.#live = (this.#live + chunk).slice(-MOST_LIVE_CHARACTERS);
    this.#liveTimer ??= setTimeout(() => this.#tellLive(), LIVE_EVERY_MS);
  }

  #tellLive(): void {
    clearTimeout(this.#liveTimer);
    this.#liveTimer = undefined;
    if (this.#live) this.#start.onLive(this.#live);
    this.#live = "";
  }
}

const sizeInRecord = (part: unknown) => Buffer.byteLength(JSON.stringify(part));

export const liveOutput = (id: string, chunk: string): TarnEvent => ({
  kind: "tool.output",
  data: { id, chunk, stream: "stdout" },
});
