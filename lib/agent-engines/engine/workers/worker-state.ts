import type { TarnEvent } from "#shared/events/tarn-event.ts";
import type { WorkerSnapshot } from "#shared/worker-management/worker-snapshot.ts";

/** How often it is told what a worker has used, when nothing else changes. */
const TELL_USAGE_EVERY_MS = 5_000;

const ENDS: readonly string[] = ["done", "error", "cancelled"];

/** What the person sees of a worker. */
export class WorkerState {
  readonly #emit: (event: TarnEvent) => void;
  #snapshot: WorkerSnapshot;
  #toldAt = 0;

  constructor(first: Omit<WorkerSnapshot, "revision" | "updatedAt">, emit: (event: TarnEvent) => void) {
    this.#emit = emit;
    this.#snapshot = { ...first, revision: 0, updatedAt: Date.now() };
    this.#tell();
  }

  get hasEnded(): boolean {
    return ENDS.includes(this.#snapshot.phase);
  }

  /** Tells of a change. An ended worker changes no more. */
  change(changes: Partial<WorkerSnapshot>): void {
    if (this.hasEnded) return;
    this.#set(changes);
    if (this.hasEnded) this.#set({ canMessage: false, canPause: false, canCancel: false, endedAt: Date.now() });
    this.#tell();
  }

  /** What it said of a delay holds no more. */
  goOn(): void {
    if (this.#snapshot.activity !== undefined) this.change({ activity: undefined });
  }

  noteUsage(usage: WorkerSnapshot["usage"]): void {
    this.#set({ usage });
    if (Date.now() - this.#toldAt >= TELL_USAGE_EVERY_MS) this.#tell();
  }

  #set(changes: Partial<WorkerSnapshot>): void {
    this.#snapshot = { ...this.#snapshot, ...changes };
  }

  #tell(): void {
    this.#toldAt = Date.now();
    this.#set({ revision: this.#snapshot.revision + 1, updatedAt: this.#toldAt });
    this.#emit({ kind: "worker.state", data: this.#snapshot });
  }
}
