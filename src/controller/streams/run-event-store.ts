import type { SQLOutputValue } from "node:sqlite";
import type { RunEvent, TarnEvent, TarnEventKind } from "#shared/events/tarn-event.ts";
import type { Database } from "../storage/database.ts";
import { IS_ENDED } from "../storage/runs/run-kinds.ts";
import { parkOnAsk } from "../storage/runs/run-questions.ts";

/** Kinds that end a run. */
const TERMINAL_KINDS: ReadonlySet<TarnEventKind> = new Set(["done", "error"]);

/** From so much on a page of events is full: some runs hold more than fits into memory. */
const PAGE_CHARS = 4_000_000;

export type StoredRunEvent = { seq: number; ts: number; event: TarnEvent };

/**
 * The events of every run, numbered from 1 without a gap. The run's row holds the number of the newest one that is
 * written. Pieces of text may wait in memory for that: each write costs the disk many times what a piece holds.
 */
export class RunEventStore {
  readonly #database: Database;
  /** By run, those that are numbered and not written yet. */
  readonly #waiting = new Map<string, (StoredRunEvent & { sourceKey: string })[]>();
  readonly #run;
  readonly #kind;
  readonly #fromSource;
  readonly #page;
  readonly #insert;
  readonly #advance;

  constructor(database: Database) {
    const { sqlite } = database;
    this.#database = database;
    this.#run = sqlite.prepare(`SELECT next_seq AS newestSeq, ${IS_ENDED} AS hasEnded FROM runs WHERE id = ?`);
    this.#kind = sqlite.prepare(
      "SELECT json_extract(event_json, '$.kind') AS kind FROM run_events WHERE run_id = ? AND seq = ?",
    );
    this.#fromSource = sqlite.prepare(
      "SELECT seq, ts, event_json AS json FROM run_events WHERE run_id = ? AND source_key = ?",
    );
    this.#page = sqlite.prepare(
      "SELECT seq, ts, event_json AS json FROM run_events WHERE run_id = ? AND seq > ? ORDER BY seq LIMIT ?",
    );
    this.#insert = sqlite.prepare(
      "INSERT INTO run_events (run_id, seq, event_json, ts, source_key) VALUES (?, ?, ?, ?, ?)",
    );
    this.#advance = sqlite.prepare("UPDATE runs SET next_seq = ? WHERE id = ?");
  }

  /**
   * Stores the event under the run's next number. One that came before under the same source key is given as it was
   * stored then, even when the run has ended since. Null when the run takes no new event, having ended or told its end.
   */
  append(runId: string, event: TarnEvent, sourceKey?: string): Appended | null {
    return this.#write(runId, () => {
      const { newestSeq, hasEnded } = this.#get(runId);
      const earlier = sourceKey === undefined ? undefined : this.#fromSource.get(runId, sourceKey);
      if (earlier) return { event: toRunEvent(toStored(earlier)), isNew: false };
      // An engine's readers drop what follows its last event, and it writes too much to look each time.
      if (hasEnded || (sourceKey === undefined && this.#isTerminal(runId, newestSeq))) return null;
      const stored = this.#add(runId, newestSeq + 1, event, sourceKey);
      parkOnAsk(this.#database.sqlite, runId, event);
      return { event: toRunEvent(stored), isNew: true };
    });
  }

  /**
   * Numbers the event like `append`, and writes it with the run's next event or with `writeWaiting`. Only for a source
   * that tells all its events again in the same order, after the last position that was written, should this process die.
   */
  appendLater(runId: string, event: TarnEvent, sourceKey: string): Appended | null {
    const { newestSeq, hasEnded } = this.#get(runId);
    const earlier = this.#fromSource.get(runId, sourceKey);
    if (earlier) return { event: toRunEvent(toStored(earlier)), isNew: false };
    if (hasEnded) return null;
    const numbered = { seq: newestSeq + 1, ts: Date.now(), event, sourceKey };
    const waiting = this.#waiting.get(runId);
    if (waiting) waiting.push(numbered);
    else this.#waiting.set(runId, [numbered]);
    return { event: toRunEvent(numbered), isNew: true };
  }

  hasWaiting(runId: string): boolean {
    return this.#waiting.has(runId);
  }

  /** Writes the run's events that wait, in one transaction with what `also` writes. */
  writeWaiting(runId: string, also?: () => void): void {
    this.#write(runId, () => also?.());
  }

  /** Gives a run that has ended the event that tells so. False when it has one. */
  ensureTerminal(runId: string, event: TarnEvent): boolean {
    if (!TERMINAL_KINDS.has(event.kind)) throw new Error("Only a done or error event can end a run.");
    return this.#write(runId, () => {
      const { newestSeq } = this.#get(runId);
      if (this.#isTerminal(runId, newestSeq)) return false;
      this.#add(runId, newestSeq + 1, event);
      return true;
    });
  }

  /** The run's events above `after`, rising: at most `limit`, and fewer where they are large. None after the last. */
  read(runId: string, after: number, limit: number): StoredRunEvent[] {
    const page: StoredRunEvent[] = [];
    let size = 0;
    for (const row of this.#page.iterate(runId, after, limit)) {
      page.push(toStored(row));
      size += (row["json"] as string).length;
      if (size >= PAGE_CHARS) return page;
    }
    const waiting = this.#waiting.get(runId)?.filter(({ seq }) => seq > after) ?? [];
    return [...page, ...waiting.slice(0, limit - page.length)];
  }

  /** The number of the run's newest event, 0 before the first. */
  newestSeq(runId: string): number {
    return this.#waiting.get(runId)?.at(-1)?.seq ?? (this.#run.get(runId)?.["newestSeq"] as number | undefined) ?? 0;
  }

  hasEnded(runId: string): boolean {
    return this.#run.get(runId)?.["hasEnded"] === 1;
  }

  #get(runId: string): { newestSeq: number; hasEnded: boolean } {
    const run = this.#run.get(runId);
    if (!run) throw new Error("Run not found.");
    const newestSeq = this.#waiting.get(runId)?.at(-1)?.seq ?? (run["newestSeq"] as number);
    return { newestSeq, hasEnded: run["hasEnded"] === 1 };
  }

  /** Runs the action in a transaction that first writes what waits. When it fails, that waits on. */
  #write<Result>(runId: string, action: () => Result): Result {
    const result = this.#database.transaction(() => {
      const waiting = this.#waiting.get(runId) ?? [];
      for (const { seq, ts, event, sourceKey } of waiting)
        this.#insert.run(runId, seq, JSON.stringify(event), ts, sourceKey);
      if (waiting.length > 0) this.#advance.run(waiting.at(-1)!.seq, runId);
      return action();
    });
    this.#waiting.delete(runId);
    return result;
  }

  #isTerminal(runId: string, seq: number): boolean {
    const stored = this.#kind.get(runId, seq);
    return stored !== undefined && TERMINAL_KINDS.has(stored["kind"] as TarnEventKind);
  }

  #add(runId: string, seq: number, event: TarnEvent, sourceKey: string | null = null): StoredRunEvent {
    const ts = Date.now();
    this.#insert.run(runId, seq, JSON.stringify(event), ts, sourceKey);
    this.#advance.run(seq, runId);
    return { seq, ts, event };
  }
}

type Appended = { event: RunEvent; isNew: boolean };

export function toRunEvent({ event, seq, ts }: StoredRunEvent): RunEvent {
  return { ...event, seq, ts };
}

function toStored({ seq, ts, json }: Record<string, SQLOutputValue>): StoredRunEvent {
  return { seq: seq as number, ts: ts as number, event: JSON.parse(json as string) };
}
