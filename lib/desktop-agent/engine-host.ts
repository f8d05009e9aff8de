import { type ChildProcess, spawn as spawnProcess } from "node:child_process";
import { existsSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import type { Log } from "../log.ts";
import { readAnswers } from "./answers-file.ts";
import { type EngineBundle, inspectBundle } from "./engine-bundle.ts";
import type { EngineAnswer, EngineCancel, EngineFrame, FramePage } from "./engine-exchange.ts";
import { instructEngine, runsEngine, type Spawn, startEngineProcess } from "./engine-process.ts";
import { framesPath } from "./engine-run.ts";
import { SpareEngine } from "./spare-engine.ts";
import { stderrExcerpt } from "./stderr-excerpt.ts";
import { TarndServer } from "./tarnd-server.ts";

const STOPPED = "The engine host has stopped.";
const WAIT_FOR_UNKNOWN_MS = 250;
const KEEP_BUNDLE_MS = 10_000;

export type EngineHostOptions = {
  /** Holds a folder for each run. */
  runsDir: string;
  /** The folder of the engine's program. */
  engineDir: string;
  engineFile?: string;
  /** The source checkout that the program was built from. */
  repoRoot?: string | null;
  /** Runs the engine's program; by default what runs this one. */
  nodeExecutable?: string;
  /** Whether a process is an engine that an earlier controller left. */
  isAdoptable?: (pid: number) => boolean;
  spawn?: Spawn;
  log?: Log;
};

type Reply = { ok?: boolean; error?: string } & Record<string, unknown>;

/** Starts an engine process of its own for each run, and finds the ones again that outlived their controller. */
export class EngineHost {
  readonly #runsDir: string;
  readonly #enginePath: string;
  readonly #repoRoot: string | null;
  readonly #server: TarndServer;
  readonly #connection: ReturnType<TarndServer["handleConnection"]>;
  readonly #log: Log;
  readonly #spare: SpareEngine;
  readonly #environments = new Map<string, Record<string, string>>();
  /** What the tools of engines that start now wait for. */
  readonly #holds = new Map<string, Promise<unknown>>();
  readonly #pending = new Map<string, PromiseWithResolvers<Reply>>();
  #requests = 0;
  #isStopped = false;
  #bundle: { value: EngineBundle; at: number } | null = null;

  constructor({
    runsDir,
    engineDir,
    engineFile = "engine.cjs",
    repoRoot = null,
    nodeExecutable = process.execPath,
    isAdoptable = (pid) => runsEngine(pid, this.#enginePath),
    spawn = spawnProcess,
    log = () => {},
  }: EngineHostOptions) {
    this.#runsDir = runsDir;
    this.#enginePath = join(engineDir, engineFile);
    this.#repoRoot = repoRoot;
    this.#log = log;
    const startProgram = (
      runId: string,
      environment: Record<string, string>,
      frames: number,
      stderrPath: string,
    ): ChildProcess => {
      const program = { nodeExecutable, enginePath: this.#enginePath, runId, environment, frames, stderrPath };
      return startEngineProcess(program, spawn, log);
    };
    this.#spare = new SpareEngine(runsDir, (...start) => startProgram("spare", ...start));
    this.#server = new TarndServer({
      runsDir,
      isAdoptable,
      log,
      spawnEngine: (runId, payload, frames) => {
        const environment = this.#environments.get(runId);
        if (!environment) throw new Error("This run has no engine environment.");
        const child =
          this.#spare.take(runId, environment) ?? startProgram(runId, environment, frames, this.#stderrPath(runId));
        instructEngine(child, payload, this.#holds.get(runId));
        return child;
      },
    });
    this.#connection = this.#server.handleConnection((line) => this.#receive(line));
  }

  /** Has an engine load its program ahead of the next start. One that needs another environment does without. */
  prepareNext(environment: Record<string, string>): void {
    if (this.#isStopped) return;
    try {
      this.#spare.prepare(environment);
    } catch (error) {
      this.#log("No engine is ready ahead of the next run.", error);
    }
  }

  /** Registers the whole environment of the run's next start. */
  setRunEnvironment(runId: string, environment: Record<string, string>): void {
    this.#environments.set(runId, environment);
  }

  /**
   * Starts the run's engine. The same generation and key again start nothing and answer the same process. Its tools wait
   * until `holdTools` has settled, while its model can begin.
   */
  async start(
    runId: string,
    generation: number,
    dispatchKey: string,
    payload: object,
    holdTools?: Promise<unknown>,
  ): Promise<{ pid?: number }> {
    if (holdTools) this.#holds.set(runId, holdTools);
    try {
      const { pid } = await this.#request("startEngine", { runId, generation, dispatchKey, payload });
      return typeof pid === "number" ? { pid } : {};
    } finally {
      this.#environments.delete(runId);
      this.#holds.delete(runId);
    }
  }

  /** The frames after the first `fromSeq`, a page at a time. */
  async read(runId: string, generation: number, fromSeq: number): Promise<FramePage> {
    const { found, done, tail, events } = await this.#request("readEngine", { runId, generation, fromSeq });
    return {
      found: found === true,
      done: done === true,
      tail: (tail as number | undefined) ?? 0,
      events: (events as EngineFrame[] | undefined) ?? [],
    };
  }

  /** Answers what the engine asked under this token. The first answer holds. */
  async answer(runId: string, generation: number, token: string, answer: EngineAnswer): Promise<void> {
    await this.#request("answerEngine", { runId, generation, token, answer });
  }

  /** What the engine was answered under this token, whether it still read it or not. */
  answered(runId: string, generation: number, token: string): EngineAnswer | null {
    const answers = readAnswers(this.#server.receipts.answersPath(runId, generation));
    return Object.hasOwn(answers, token) ? answers[token]! : null;
  }

  /** Says that all frames of an ended engine were taken, `through` of them. */
  async ack(runId: string, generation: number, through: number): Promise<void> {
    await this.#request("ackEngine", { runId, generation, through });
  }

  /** Asks the engine to stop, and forces it after a while. */
  async cancel(runId: string, generation: number): Promise<EngineCancel> {
    const { found, state } = await this.#request("cancelEngine", { runId, generation });
    return { found: found === true, state: (state as EngineCancel["state"] | undefined) ?? "unknown" };
  }

  /** Ends the engine and all that it started at once. */
  kill(runId: string): void {
    if (this.isRunning(runId)) this.#server.runs.get(runId)!.signal("SIGKILL");
  }

  isRunning(runId: string): boolean {
    return this.#server.runs.get(runId)?.record.done === false;
  }

  /** Completes once no engine works any more. */
  async whenIdle(): Promise<void> {
    for (const run of this.#server.runs.values()) while (!run.record.done) await run.waitForChange(WAIT_FOR_UNKNOWN_MS);
  }

  pid(runId: string): number | undefined {
    return this.#server.runs.get(runId)?.record.pid || undefined;
  }

  /** Null when a signal ended the engine, undefined while it runs or when the run is unknown. */
  exitCode(runId: string): number | null | undefined {
    const record = this.#server.runs.get(runId)?.record;
    return record?.done ? record.exitCode : undefined;
  }

  /** Completes with the run's next frame, with its end, or after `ms`. */
  async waitForChange(runId: string, ms: number): Promise<void> {
    const run = this.#server.runs.get(runId);
    if (run) await run.waitForChange(ms);
    else await wait(Math.min(ms, WAIT_FOR_UNKNOWN_MS), undefined, { ref: false });
  }

  /** Whether an engine was ever started for the run, or its start tried. */
  hasReceipt(runId: string): boolean {
    return this.#server.receipts.has(runId);
  }

  hasLog(runId: string): boolean {
    return existsSync(framesPath(join(this.#runsDir, runId)));
  }

  /** The end of what the engine wrote to its standard error, without secrets, for a failure's log line. */
  stderrExcerpt(runId: string): string | null {
    return stderrExcerpt(this.#stderrPath(runId));
  }

  /** Takes up the runs of an earlier controller. Called once, before any run goes on. */
  adopt(): { live: string[]; finished: string[] } {
    return this.#server.adoptPersistedRuns();
  }

  /** Whether the engine's program is there. The answer may be some seconds old. */
  bundle(): EngineBundle {
    if (!this.#bundle || Date.now() - this.#bundle.at >= KEEP_BUNDLE_MS)
      this.#bundle = { value: inspectBundle(this.#enginePath, this.#repoRoot), at: Date.now() };
    return this.#bundle.value;
  }

  /** Lets go of all engines without ending them: the next controller adopts them. */
  stop(): void {
    if (this.#isStopped) return;
    this.#isStopped = true;
    this.#spare.drop();
    this.#connection.onClose();
    this.#server.stop();
    for (const { reject } of this.#pending.values()) reject(new Error(STOPPED));
    this.#pending.clear();
  }

  async #request(op: string, fields: object): Promise<Reply> {
    if (this.#isStopped) throw new Error(STOPPED);
    const id = `local-${++this.#requests}`;
    const request = Buffer.from(`${JSON.stringify({ id, op, ...fields })}\n`);
    const pending = Promise.withResolvers<Reply>();
    this.#pending.set(id, pending);
    this.#connection.onData(request);
    return pending.promise;
  }

  #receive(line: string): void {
    const { id, ...reply } = JSON.parse(line) as Reply & { id: string };
    const pending = this.#pending.get(id);
    this.#pending.delete(id);
    if (reply.ok === false)
      pending?.reject(new Error((reply.error ?? "The engine host refused the request.").replace(/^internal: /, "")));
    else pending?.resolve(reply);
  }

  #stderrPath(runId: string): string {
    return join(this.#runsDir, runId, "stderr.log");
  }
}
