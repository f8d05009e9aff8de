import type { ChildProcess } from "node:child_process";
import { closeSync, mkdirSync, openSync, readdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { z } from "zod";
import { parsedJson } from "#shared/parsed-json.ts";
import type { Log } from "../log.ts";
import { addAnswer } from "./answers-file.ts";
import { DispatchReceipts } from "./dispatch-receipts.ts";
import type { EngineAnswer, EngineCancel, FramePage } from "./engine-exchange.ts";
import { ENGINE_DIED } from "./engine-exchange.ts";
import { EngineRun, framesPath } from "./engine-run.ts";
import { collectLines } from "./request-lines.ts";

const HOUR_MS = 3_600_000;
const REMOVE_OLD_EVERY_MS = HOUR_MS / 2;
const KEEP_TAKEN_MS = 6 * HOUR_MS;
const KEEP_UNTAKEN_MS = 24 * HOUR_MS;

/** What only machines do that run sandboxes for others. */
const NOT_ON_A_DESKTOP = ["fork", "kill", "exec"];

const IDENTITY = "invalid execution identity";
const CURSOR = "invalid cursor";
const STALE = "stale execution generation";

const requestSchema = z.looseObject({ id: z.unknown(), op: z.string() });
const executionSchema = z.object({
  runId: z.string(IDENTITY).regex(/^[0-9a-f-]{36}$/, IDENTITY),
  generation: z.int(IDENTITY).min(1, IDENTITY),
});
const dispatchSchema = executionSchema.extend({ dispatchKey: z.string(IDENTITY) });
const startSchema = dispatchSchema.extend({ payload: z.record(z.string(), z.unknown()) });
const readSchema = executionSchema.extend({ fromSeq: z.int(CURSOR).min(0, CURSOR) });
const answerSchema = executionSchema.extend({ token: z.string(), answer: z.custom<EngineAnswer>() });
const acknowledgeSchema = executionSchema.extend({ through: z.number() });

export type TarndServerOptions = {
  /** Holds a folder for each run. What outlives those folders stands beside it. */
  runsDir: string;
  /** Starts an engine process that writes its frames to the open file. */
  spawnEngine(runId: string, payload: object, frames: number): ChildProcess;
  /** Whether the process is an engine that an earlier controller left. */
  isAdoptable(pid: number): boolean;
  log: Log;
};

/** Keeps the engines of all runs, and what they wrote, beyond the life of its controller. */
export class TarndServer {
  readonly runs = new Map<string, EngineRun>();
  readonly receipts: DispatchReceipts;
  readonly #options: TarndServerOptions;
  readonly #removing = setInterval(() => this.#removeOldRuns(), REMOVE_OLD_EVERY_MS).unref();

  constructor(options: TarndServerOptions) {
    this.#options = options;
    mkdirSync(options.runsDir, { recursive: true, mode: 0o700 });
    this.receipts = new DispatchReceipts(`${options.runsDir}-dispatch-receipts`);
  }

  /** Serves a connection: each request is a line of JSON, and so is its reply, which carries the request's id. */
  handleConnection(send: (line: string) => void): { onData(bytes: Uint8Array): void; onClose(): void } {
    let isOpen = true;
    const onData = collectLines((line) => {
      const reply = this.#reply(line);
      if (isOpen) send(`${JSON.stringify(reply)}\n`);
    });
    const onClose = () => {
      isOpen = false;
    };
    return { onData, onClose };
  }

  /** Takes up what an earlier server left: follows the engines that live on, and closes the logs of the others. */
  adoptPersistedRuns(): { live: string[]; finished: string[] } {
    const { runsDir, log } = this.#options;
    const adopted = { live: [] as string[], finished: [] as string[] };
    for (const name of readdirSync(runsDir)) {
      const folder = join(runsDir, name);
      try {
        const run = EngineRun.load(folder, log);
        if (run) adopted[this.#adopt(run)].push(run.record.runId);
        else rmSync(folder, { recursive: true, force: true });
      } catch (error) {
        log(`Could not take up the engine run in ${folder}.`, error);
      }
    }
    // Whoever is only ever open for minutes sees no timer fire. What nobody took yet is about to be taken.
    this.#removeOldRuns(Number.POSITIVE_INFINITY);
    const counts = { live: adopted.live.length, finished: adopted.finished.length };
    log("adopted persisted runs after an app restart", { evt: "desktop-agent.runs_adopted", ...counts });
    return adopted;
  }

  /** Lets go of all engines, with a signal to none. */
  stop(): void {
    clearInterval(this.#removing);
    for (const run of this.runs.values()) run.release();
  }

  #reply(line: string): object {
    const request = requestSchema.safeParse(parsedJson(line)).data;
    if (!request) return { id: null, ok: false, error: "bad json" };
    try {
      return { id: request.id, ok: true, ...this.#handle(request.op, request) };
    } catch (error) {
      return { id: request.id, ok: false, t: "exit", code: 1, error: `internal: ${(error as Error).message}` };
    }
  }

  #handle(op: string, request: object): object {
    switch (op) {
      case "startEngine":
        return this.#start(parse(startSchema, request));
      case "closeEngineDispatch":
        return this.#closeDispatch(parse(dispatchSchema, request));
      case "readEngine":
        return this.#read(parse(readSchema, request));
      case "answerEngine":
        return this.#answer(parse(answerSchema, request));
      case "ackEngine":
        return this.#acknowledge(parse(acknowledgeSchema, request));
      case "cancelEngine":
        return this.#cancel(parse(executionSchema, request));
      default:
        return {
          ok: false,
          error: NOT_ON_A_DESKTOP.includes(op) ? `op '${op}' unsupported on a desktop node` : `unknown op: ${op}`,
        };
    }
  }

  #start({ runId, generation, dispatchKey: key, payload }: z.infer<typeof startSchema>): { pid: number | undefined } {
    const held = this.runs.get(runId)?.record;
    if (held?.dispatch.generation === generation && held.dispatch.key === key) return { pid: held.pid || undefined };
    if (held && !(held.done && held.acknowledged && held.dispatch.generation < generation))
      throw new Error("stale or overlapping execution");
    if (this.receipts.covers(runId, generation)) throw new Error("execution receipt exists but engine is unavailable");
    this.receipts.write(runId, { generation, key });
    this.runs.delete(runId);

    const folder = join(this.#options.runsDir, runId);
    rmSync(folder, { recursive: true, force: true });
    mkdirSync(folder, { mode: 0o700 });
    const answerPath = this.receipts.answersPath(runId, generation);
    const child = this.#spawn(runId, { ...payload, answerPath }, folder);
    const record = { runId, pid: child.pid ?? 0, startedAt: Date.now(), dispatch: { generation, key, answerPath } };
    const run = EngineRun.begin(folder, record, child, this.#options.log);
    this.runs.set(runId, run);
    return { pid: child.pid };
  }

  #spawn(runId: string, payload: object, folder: string): ChildProcess {
    const frames = openSync(framesPath(folder), "a", 0o600);
    try {
      return this.#options.spawnEngine(runId, payload, frames);
    } finally {
      closeSync(frames);
    }
  }

  #closeDispatch({ runId, generation, dispatchKey: key }: z.infer<typeof dispatchSchema>): { found: boolean } {
    if (this.runs.get(runId)?.record.dispatch.generation === generation) return { found: true };
    if (!this.receipts.covers(runId, generation)) this.receipts.write(runId, { generation, key, closed: true });
    return { found: false };
  }

  #read({ runId, generation, fromSeq }: z.infer<typeof readSchema>): Partial<FramePage> {
    const run = this.runs.get(runId);
    if (!run || generation > run.record.dispatch.generation) return { found: false, events: [] };
    if (generation < run.record.dispatch.generation) throw new Error(STALE);
    return { found: true, ...run.read(fromSeq) };
  }

  #answer({ runId, generation, token, answer }: z.infer<typeof answerSchema>): object {
    const dispatch = this.runs.get(runId)?.record.dispatch;
    if (dispatch?.generation !== generation) throw new Error(STALE);
    addAnswer(dispatch.answerPath, token, answer);
    return {};
  }

  #acknowledge({ runId, generation, through }: z.infer<typeof acknowledgeSchema>): object {
    const run = this.runs.get(runId);
    if (run && run.record.dispatch.generation !== generation) throw new Error(STALE);
    run?.acknowledge(through);
    return {};
  }

  #cancel({ runId }: z.infer<typeof executionSchema>): EngineCancel & { pid?: number; exitCode?: number | null } {
    const run = this.runs.get(runId);
    if (!run) return { found: false, state: "unknown_run" };
    const { pid, done, exitCode } = run.record;
    if (done) return { found: true, state: "already_done", pid, exitCode };
    run.cancel();
    return { found: true, state: "terminating", pid };
  }

  #adopt(run: EngineRun): "live" | "finished" {
    const { runId, pid, done } = run.record;
    this.runs.set(runId, run);
    if (done) return "finished";
    if (this.#options.isAdoptable(pid)) {
      run.adopt();
      return "live";
    }
    // In this order: what an engine left is ended only while its log has no end.
    run.finish(null);
    run.fail(ENGINE_DIED, "The Tarnwick agent restarted and this run's engine did not survive it.");
    return "finished";
  }

  #removeOldRuns(keepUntakenMs = KEEP_UNTAKEN_MS): void {
    for (const [runId, { folder, record }] of this.runs) {
      if (!record.done || Date.now() - record.doneAt < (record.acknowledged ? KEEP_TAKEN_MS : keepUntakenMs)) continue;
      this.runs.delete(runId);
      try {
        rmSync(folder, { recursive: true, force: true });
      } catch (error) {
        this.#options.log(`Could not remove the engine log of run ${runId}.`, error);
      }
    }
    try {
      this.receipts.removeAnswers((runId) => this.runs.has(runId));
    } catch (error) {
      this.#options.log("Could not remove the answers to engines that ended long ago.", error);
    }
  }
}

/** Fails with the refusal that the schema gives the first wrong field. */
function parse<Schema extends z.ZodType>(schema: Schema, request: object): z.infer<Schema> {
  const { data, error } = schema.safeParse(request);
  if (error) throw new Error(error.issues[0]!.message);
  return data as z.infer<Schema>;
}
