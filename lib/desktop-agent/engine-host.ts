import type { EngineBundle } from "./engine-bundle.ts";
import type { EngineAnswer, EngineCancel, FramePage } from "./engine-exchange.ts";

/** Starts an engine process of its own for each run, and finds the ones again that outlived their controller. */
export interface EngineHost {
  /** Registers the whole environment of the run's next start. */
  setRunEnvironment(runId: string, environment: Record<string, string>): void;
  /** Starts the run's engine. The same generation and key again start nothing and answer the same process. */
  start(
    runId: string,
    generation: number,
    dispatchKey: string,
    payload: Record<string, unknown>,
  ): Promise<{ pid?: number }>;
  /** The frames after the first `fromSeq`, a page at a time. */
  read(runId: string, generation: number, fromSeq: number): Promise<FramePage>;
  /** Answers what the engine asked under this token. The first answer holds. */
  answer(runId: string, generation: number, token: string, answer: EngineAnswer): Promise<void>;
  /** The answer that the engine was given under this token, whether it still saw it or not. */
  answered(runId: string, generation: number, token: string): EngineAnswer | null;
  /** Says that all frames of an ended run were taken, `through` of them. */
  ack(runId: string, generation: number, through: number): Promise<void>;
  /** Asks the engine to stop, and forces it after a while. */
  cancel(runId: string, generation: number): Promise<EngineCancel>;
  /** Ends the engine and all that it started at once. */
  kill(runId: string): void;
  isRunning(runId: string): boolean;
  pid(runId: string): number | undefined;
  /** Null when a signal ended the engine, undefined while it runs or when the run is unknown. */
  exitCode(runId: string): number | null | undefined;
  /** Completes with the run's next frame, with its end, or after `ms`. */
  waitForChange(runId: string, ms: number): Promise<void>;
  /** Whether an engine was ever started for the run, or its start tried. */
  hasReceipt(runId: string): boolean;
  hasLog(runId: string): boolean;
  /** The end of what the engine wrote to its standard error, without secrets, for a failure's log line. */
  stderrExcerpt(runId: string): string | null;
  /** Takes up the runs of an earlier controller. Called once, before any run goes on. */
  adopt(): { live: string[]; finished: string[] };
  bundle(): EngineBundle;
  /** Lets go of all engines without ending them: the next controller adopts them. */
  stop(): void;
}
