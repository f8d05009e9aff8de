import type { Log } from "#lib/log.ts";
import type { RunBus } from "../../streams/run-bus.ts";
import { type Copy, copyChangesSince, snapshotCopy } from "./copy-snapshot.ts";
import { isPermanentStorageFailure } from "./storage-failure.ts";
import { TimedLanes } from "./timed-lanes.ts";
import type { FileChange } from "./work-tree-snapshot.ts";
import { changesSince, snapshotWorkTree } from "./work-tree-snapshot.ts";

/** When many runs begin at once, reading all their folders side by side would be too slow for each. */
const READINGS = { lanes: 4, limitMs: 10_000 };

/** A folder as a run found it. */
type Baseline = AsyncDisposable & { changes(signal: AbortSignal): Promise<FileChange[] | null> };

type Turn = {
  stop: AbortController;
  baseline: Promise<Baseline | null>;
  changes?: Promise<FileChange[] | null>;
};

export type TurnChangesOptions = {
  bus: RunBus;
  log: Log;
  /** The copy in which the run's thread works, if it has one of its own. */
  copyOf(runId: string): Copy | null;
};

/**
 * Finds out what each run changes in its folder, from its first engine's start to its end. One whose folder cannot be
 * read in time goes without the list.
 */
export class TurnChanges {
  readonly #options: TurnChangesOptions;
  readonly #readings = new TimedLanes(READINGS);
  readonly #turns = new Map<string, Turn>();

  constructor(options: TurnChangesOptions) {
    this.#options = options;
  }

  /** Looks at the folder as it is. No tool may write there until `ready`. */
  begin(runId: string, root: string): void {
    const stop = new AbortController();
    const copy = this.#options.copyOf(runId);
    const look = (signal: AbortSignal) => (copy?.hostPath === root ? ofCopy(copy, signal) : ofFolder(root, signal));
    const baseline = this.#readings.run(look, stop.signal);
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
      (before) => before && this.#readings.run((signal) => before.changes(signal), stop.signal),
    );
    const files = await turn.changes;
    try {
      if (files) await this.#options.bus.publish(runId, { kind: "file.changes", data: { files } });
    } catch (error) {
      if (!isPermanentStorageFailure(error)) throw error;
      this.#options.log(`Could not store what run ${runId} changed.`, error);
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
      this.#options.log(`Could not remove the files kept for run ${runId}.`, error);
    }
  }

  async forgetAll(): Promise<void> {
    await Promise.all([...this.#turns.keys()].map((runId) => this.forget(runId)));
  }
}

async function ofFolder(root: string, signal: AbortSignal): Promise<Baseline | null> {
  const snapshot = await snapshotWorkTree(root, signal);
  return (
    snapshot && {
      changes: (signal) => changesSince(snapshot, signal),
      [Symbol.asyncDispose]: () => snapshot[Symbol.asyncDispose](),
    }
  );
}

/** It has no Git data, but its beginning is kept. */
async function ofCopy(copy: Copy, signal: AbortSignal): Promise<Baseline | null> {
  const snapshot = await snapshotCopy(copy, signal);
  return snapshot && { changes: (signal) => copyChangesSince(snapshot, signal), async [Symbol.asyncDispose]() {} };
}
