import type { ChildProcess } from "node:child_process";
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { z } from "zod";
import { TimeLimit } from "#shared/time-limit.ts";
import { inTime } from "#shared/waiting.ts";
import { WakeUp } from "#shared/wake-up.ts";
import type { Log } from "../log.ts";
import type { EngineFrame } from "./engine-exchange.ts";
import { FrameLog } from "./frame-log.ts";
import { replaceFile } from "./replace-file.ts";
import { RunLogTail } from "./run-log-tail.ts";

/** What a cancelled engine and all that it started get when it has not ended by then. */
const ESCALATION = [
  [1_000, "SIGTERM"],
  [5_000, "SIGKILL"],
] as const;
const LOOK_FOR_EXIT_MS = 2_000;
/** How long an engine may take to end after its last frame. */
const MAX_FAREWELL_MS = 10_000;

const recordSchema = z.object({
  runId: z.string(),
  /** 0 when no process could be started. */
  pid: z.number(),
  startedAt: z.number(),
  dispatch: z.object({ generation: z.int(), key: z.string(), answerPath: z.string() }),
  done: z.boolean().default(false),
  exitCode: z.number().nullable().default(null),
  doneAt: z.number().default(0),
  acknowledged: z.boolean().default(false),
});
type EngineRunRecord = z.infer<typeof recordSchema>;

export const framesPath = (folder: string) => join(folder, "events.ndjson");
const recordPath = (folder: string) => join(folder, "meta.json");

/**
 * One generation of a run's engine: its process, and the folder with its frames and a record of it. The record is what
 * the next controller knows it by.
 */
export class EngineRun {
  readonly folder: string;
  readonly #frames: FrameLog;
  readonly #log: Log;
  readonly #following = new DisposableStack();
  readonly #news = new WakeUp();
  #record: EngineRunRecord;
  #isCancelled = false;
  #isLeaving = false;

  private constructor(folder: string, record: unknown, log: Log) {
    this.folder = folder;
    this.#frames = new FrameLog(framesPath(folder));
    this.#record = recordSchema.parse(record);
    this.#log = log;
  }

  /** The run of a process that just started. */
  static begin(folder: string, record: z.input<typeof recordSchema>, child: ChildProcess, log: Log): EngineRun {
    const run = new EngineRun(folder, record, log);
    child.once("exit", (exitCode) => run.finish(exitCode));
    child.once("error", ({ message }) => {
      run.fail("NODE_ENGINE_SPAWN_FAILED", `Could not start the local engine: ${message}`);
      run.finish(1);
    });
    try {
      run.#save();
    } catch (error) {
      // Without a record the next controller would not find it.
      run.signal("SIGKILL");
      throw error;
    }
    run.#follow();
    return run;
  }

  /** The run whose folder this is, or null when its record was never finished. */
  static load(folder: string, log: Log): EngineRun | null {
    const record = existsSync(recordPath(folder)) ? readFileSync(recordPath(folder), "utf8") : "";
    try {
      return new EngineRun(folder, JSON.parse(record), log);
    } catch {
      return null;
    }
  }

  get record(): Readonly<EngineRunRecord> {
    return this.#record;
  }

  /** Watches the frames and the process of an engine that another controller started. */
  adopt(): void {
    this.#follow();
    const look = () => {
      if (!send(this.#record.pid, 0)) this.finish(null);
    };
    this.#following.adopt(setInterval(look, LOOK_FOR_EXIT_MS), clearInterval).unref();
  }

  /** The frames after the first `from`, as many as fit a page. */
  read(from: number): { done: boolean; tail: number; events: EngineFrame[] } {
    this.#catchUp();
    const events = this.#frames.page(from).map((data, index) => ({ t: "event" as const, seq: from + index + 1, data }));
    return { done: this.#record.done, tail: this.#frames.length, events };
  }

  /** Completes with the next frame, with the engine's end, or after `ms`. */
  waitForChange(ms: number): Promise<void> {
    return inTime(this.#news.next, ms, () => {});
  }

  /** Asks the process to end, then all that it started, and then forces them. */
  cancel(): void {
    if (this.#isCancelled) return;
    this.#isCancelled = true;
    send(this.#record.pid, "SIGTERM");
    for (const [ms, signal] of ESCALATION)
      this.#following.adopt(new TimeLimit(ms, () => this.signal(signal)).unref(), (limit) => limit.stop());
  }

  /** Reaches the process and all that it started. */
  signal(signal: NodeJS.Signals): void {
    if (!send(-this.#record.pid, signal)) send(this.#record.pid, signal);
  }

  /** Ends the frames with an error, unless the engine itself wrote how it ended. */
  fail(code: string, message: string): void {
    try {
      this.#frames.fail(code, message);
    } catch (error) {
      this.#log(`Run ${this.#record.runId}'s engine log does not tell how it ended.`, error);
    }
  }

  /** Records that the process ended, null when a signal ended it. */
  finish(exitCode: number | null): void {
    if (this.#record.done || this.#following.disposed) return;
    this.#following.dispose();
    this.#look();
    // What a stopped or failed engine leaves would work on beside the next run. But where there is a process of this id
    // again, it is another program's, and so is the group.
    const { pid } = this.#record;
    if ((this.#isCancelled || !this.#frames.hasTerminal) && !send(pid, 0)) send(-pid, "SIGKILL");
    if (exitCode)
      this.fail(
        "NODE_ENGINE_PROCESS_FAILED",
        `Local engine exited with code ${exitCode} before producing a terminal event`,
      );
    this.#record = { ...this.#record, done: true, exitCode, doneAt: Date.now() };
    try {
      this.#save();
    } catch (error) {
      this.#log(`Could not record that run ${this.#record.runId}'s engine ended.`, error);
    }
    this.#news.wake();
  }

  /** Records that all frames were taken, `through` of them. */
  acknowledge(through: number): void {
    this.#catchUp();
    if (!this.#record.done || through !== this.#frames.length)
      throw new Error("cannot acknowledge an undrained execution");
    this.#record = { ...this.#record, acknowledged: true };
    this.#save();
    this.#frames.forget();
  }

  /** Stops watching. The process goes on, for the next controller to adopt. */
  release(): void {
    this.#following.dispose();
  }

  #follow(): void {
    this.#following.use(new RunLogTail(framesPath(this.folder), () => this.#look()));
  }

  #look(): void {
    try {
      this.#catchUp();
    } catch {} // The next look, or the reader, finds what this one could not read.
  }

  #save(): void {
    replaceFile(recordPath(this.folder), JSON.stringify(this.#record));
  }

  #catchUp(): void {
    if (this.#frames.catchUp()) this.#news.wake();
    if (!this.#frames.hasTerminal || this.#isLeaving || this.#following.disposed) return;
    // One that stays would keep its run, and with it the thread, from ending.
    this.#isLeaving = true;
    this.#following.adopt(new TimeLimit(MAX_FAREWELL_MS, () => this.cancel()).unref(), (limit) => limit.stop());
  }
}

/** Sends a signal to a process, or to a group by its negative id. Tells whether there was one; 0 only asks. */
function send(pid: number, signal: NodeJS.Signals | 0): boolean {
  // These mean the controller's own group, or every process of the person.
  if (Math.abs(pid) <= 1) return false;
  try {
    return process.kill(pid, signal);
  } catch {
    return false;
  }
}
