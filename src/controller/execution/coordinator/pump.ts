import { setTimeout as sleep } from "node:timers/promises";
import type { FramePage } from "#lib/desktop-agent/engine-exchange.ts";
import { TimeSlices } from "#lib/runtime/time-slices.ts";
import type { RunEnds } from "./end.ts";
import { ENGINE_LOST } from "./end.ts";
import type { EngineFramesOptions } from "./frames.ts";
import { EngineFrames } from "./frames.ts";
import { FullDisk } from "./full-disk.ts";
import type { RunControl, WorkingRuns } from "./working-runs.ts";

const FIRST_RETRY_MS = 250;
const MAX_RETRY_MS = 5_000;
const MAX_WAIT_MS = 1_000;
/**
 * Text is written to the disk so often. A process that dies loses none: the engine's log has it, and is read again from
 * the position that was saved last.
 */
const TEXT_WAITS_MS = 5_000;

type FramePumpOptions = EngineFramesOptions & { working: WorkingRuns; ends: RunEnds };

/** Brings what engines write into their runs. */
export class FramePump {
  readonly #options: FramePumpOptions;

  constructor(options: FramePumpOptions) {
    this.#options = options;
  }

  /** Stores an engine's frames until it has ended, and then ends its run. A pump goes on where an earlier one stopped. */
  async pump(runId: string, control: RunControl): Promise<void> {
    const { bus, ends, engine, runs, working } = this.#options;
    const run = runs.get(runId);
    const frames = new EngineFrames(this.#options, run, control);
    const slices = new TimeSlices();
    const disk = new FullDisk(this.#options, run);
    let cursor = run.daemonCursor ?? 0;
    let saved = { cursor, at: performance.now() };
    let stalls = 0;
    while (!working.stopped) {
      const page = await engine.read(runId, run.engineGeneration, cursor);
      if (!page.found) return ends.finishWithout(runId, ENGINE_LOST);
      cursor = await this.#store(page, frames, cursor, slices);
      const isDue = !bus.hasWaiting(runId) || performance.now() - saved.at >= TEXT_WAITS_MS;
      if (cursor > saved.cursor && isDue) {
        this.#save(runId, cursor);
        saved = { cursor, at: performance.now() };
      }

      if (cursor < (page.events.at(-1)?.seq ?? 0)) {
        await disk.look();
        await sleep(Math.min(FIRST_RETRY_MS * 2 ** stalls++, MAX_RETRY_MS), undefined, { ref: false });
        continue;
      }
      stalls = 0;
      if (page.done && cursor >= page.tail) return ends.finalize(runId, cursor, control);
      if (page.events.length > 0) continue;
      await disk.look();
      await engine.waitForChange(runId, MAX_WAIT_MS);
    }
  }

  /** Gives the number of the last frame before the first that has to be tried again. */
  async #store({ events }: FramePage, frames: EngineFrames, cursor: number, slices: TimeSlices): Promise<number> {
    let reached = cursor;
    for (const frame of events) {
      // The run may have been ended, and nothing comes after that.
      if (this.#options.working.stopped || (await frames.persistFrame(frame)) === "retry") break;
      reached = frame.seq;
      await slices.pause();
    }
    return reached;
  }

  #save(runId: string, cursor: number): void {
    const { bus, log, runs } = this.#options;
    try {
      bus.writeWaiting(runId, () => runs.saveDaemonCursor(runId, cursor));
    } catch (error) {
      log(`Could not save run ${runId}'s engine cursor; frames after it will be read again.`, error);
    }
  }
}
