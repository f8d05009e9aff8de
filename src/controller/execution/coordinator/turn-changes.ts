import type { Log } from "#lib/log.ts";
import type { RunBus } from "../../streams/run-bus.ts";
import { isPermanentStorageFailure } from "./storage-failure.ts";
import { TimedLanes } from "./timed-lanes.ts";
import type { FileChange, WorkTreeSnapshot } from "./work-tree-snapshot.ts";
import { changesSince, snapshotWorkTree } from "./work-tree-snapshot.ts";

/** When many runs begin at once, reading all their folders side by side would be too slow for each. */
const READINGS = { lanes: 4, limitMs: 10_000 };

type Turn = {
  stop: AbortController;
  baseline: Promise<WorkTreeSnapshot | null>;
  changes?: Promise<FileChange[] | null>;
};

/**
 * Finds out what each run changes in its folder, from its first engine's start to its end. One whose folder cannot be
 * read in time goes without the list.
 */
export class TurnChanges {
  readonly #bus: RunBus;
  readonly #log: Log;
  readonly #readings = new TimedLanes(READINGS);
  readonly #turns = new Map<string, Turn>();

  constructor(bus: RunBus, log: Log) {
    this.#bus = bus;
    this.#log = log;
  }

  /** Looks at the folder as it is. No tool may write there until `ready`. */
  begin(runId: string, root: string): void {
    const stop = new AbortController();
    const baseline = this.#readings.run((signal) => snapshotWorkTree(root, signal), stop.signal);
    this.#turns.set(runId, { stop, baseline });
  }

  async ready(runId: string): Promise<void> {
    await this.#turns.get(runId)?.baseline;
  }

  /**
   * Tells once what the run changed. That comes before its last event, which readers take for the end. It fails only
   * when another attempt may store it.
   */
  async publishMeasuredChanges(runId: string): Promise<void> {
    const turn = this.#turns.get(runId);
    if (!turn) return;
    const { baseline, stop } = turn;
    turn.changes ??= baseline.then(
      (before) => before && this.#readings.run((signal) => changesSince(before, signal), stop.signal),
    );
    const files = await turn.changes;
    try {
      if (files) await this.#bus.publish(runId, { kind: "file.changes", data: { files } });
    } catch (error) {
      if (!isPermanentStorageFailure(error)) throw error;
      this.#log(`Could not store what run ${runId} changed.`, error);
    }
    await this.forget(runId);
  }

  /** Removes what was kept for the run. */
  async forget(runId: string): Promise<void> {
    const turn = this.#turns.get(runId);
    if (!turn) return;
    this.#turns.delete(runId);
    turn.stop.abort();
    try {
      await turn.changes;
      await (await turn.baseline)?.[Symbol.asyncDispose]();
    } catch (error) {
      this.#log(`Could not remove the files kept for run ${runId}.`, error);
    }
  }

  async forgetAll(): Promise<void> {
    await Promise.all([...this.#turns.keys()].map((runId) => this.forget(runId)));
  }
}
