import { setTimeout as sleep } from "node:timers/promises";
import { TimeSlices } from "#lib/runtime/time-slices.ts";
import type { Run } from "../../storage/runs/run.ts";
import { EngineFrames, type EngineFramesOptions, type FrameOwner } from "./frames.ts";
import { FullDisk } from "./full-disk.ts";
import type { TerminalEvent } from "./run-events.ts";
import type { CoordinatorOptions } from "./services.ts";

const FIRST_RETRY_MS = 250;
const MAX_RETRY_MS = 5_000;
const MAX_WAIT_MS = 1_000;
/**
 * Text is written to the disk so often. A process that dies loses none: the engine's log has it, and is read again from
 * the position that was saved last.
 */
const TEXT_WAITS_MS = 5_000;

type EngineOwner = FrameOwner & {
  /** Nobody reads any more, and nothing may be stored. */
  isStopped(): boolean;
};

/** How far an engine's log was read. */
type EngineReading = {
  /** "ended": to its end. "lost": there is no log. "stopped": somebody else has to go on. */
  state: "ended" | "lost" | "stopped";
  /** The last frame that needs not be read again. */
  cursor: number;
  /** What the engine told last. */
  terminal: TerminalEvent | null;
};

export type EngineReaderOptions = EngineFramesOptions &
  Pick<CoordinatorOptions, "activity" | "database" | "engine" | "runs">;

/** Brings what an engine writes into its run. */
export class EngineReader {
  readonly #options: EngineReaderOptions;

  constructor(options: EngineReaderOptions) {
    this.#options = options;
  }

  /** Stores an engine's frames until it has ended. A reader goes on where an earlier one stopped. */
  async read(run: Run, owner: EngineOwner): Promise<EngineReading> {
    const { bus, engine } = this.#options;
    const { id, engineGeneration } = run;
    const frames = new EngineFrames(this.#options, run, owner);
    const slices = new TimeSlices();
    const disk = new FullDisk(this.#options, run);
    let cursor = run.daemonCursor ?? 0;
    let saved = { cursor, at: performance.now() };
    let stalls = 0;
    const reading = (state: EngineReading["state"]) => ({ state, cursor, terminal: frames.terminal });
    while (!owner.isStopped()) {
      const page = await engine.read(id, engineGeneration, cursor);
      if (!page.found) return reading("lost");
      for (const frame of page.events) {
        // The run may have been ended, and nothing comes after that.
        if (owner.isStopped() || (await frames.persistFrame(frame)) === "retry") break;
        cursor = frame.seq;
        await slices.pause();
      }
      const isDue = !bus.hasWaiting(id) || performance.now() - saved.at >= TEXT_WAITS_MS;
      // Another controller has to find a last event again that is not stored yet.
      const isStored = !frames.terminal || owner.lastEvent !== undefined;
      if (cursor > saved.cursor && isDue && isStored) {
        this.#save(owner, id, cursor);
        saved = { cursor, at: performance.now() };
      }

      if (cursor < (page.events.at(-1)?.seq ?? 0)) {
        await disk.look();
        await sleep(Math.min(FIRST_RETRY_MS * 2 ** stalls++, MAX_RETRY_MS), undefined, { ref: false });
        continue;
      }
      stalls = 0;
      if (page.done && cursor >= page.tail) return reading("ended");
      if (page.events.length > 0) continue;
      await disk.look();
      await engine.waitForChange(id, MAX_WAIT_MS);
    }
    return reading("stopped");
  }

  #save({ label }: EngineOwner, runId: string, cursor: number): void {
    const { bus, log, runs } = this.#options;
    try {
      bus.writeWaiting(runId, () => runs.saveDaemonCursor(runId, cursor));
    } catch (error) {
      log(`Could not save ${label} ${runId}'s engine cursor; frames after it will be read again.`, error);
    }
  }
}
