import type { Turn } from "../driver.ts";
import type { ToolOutcome } from "../tool.ts";
import type { Worker, WorkerReport } from "./worker.ts";

export type TaskCallOptions = {
  id: string;
  args: Record<string, unknown>;
  /** What the call is about, in a few words. */
  description: string;
  workers: readonly Worker[];
  emit: Turn["emit"];
  /** Cuts what is too long for the lead, and keeps it for its tools. */
  shorten(text: string): Promise<string>;
};

/** A call of the lead that started workers. Its result may come long after the lead went on. */
export class TaskCall {
  readonly ended: Promise<WorkerReport>;
  readonly #options: TaskCallOptions;
  readonly #startedAt = Date.now();
  #jobId: string | null = null;

  constructor(options: TaskCallOptions) {
    this.#options = options;
    void Promise.race(options.workers.map(({ begun }) => begun)).then(() => this.#tellBeginning());
    this.ended = this.#run();
  }

  get workers(): readonly Worker[] {
    return this.#options.workers;
  }

  /** Lets the lead go on, and says so in the words by which the transcript knows that this is not yet the result. */
  goOnInBackground(jobId: string): ToolOutcome {
    const { workers, description } = this.#options;
    this.#jobId = jobId;
    for (const worker of workers) worker.moveToBackground();
    const { mode } = workers[0]!.task;
    const ids = workers.map(({ task }) => task.id).join(", ");
    const text =
      `Background Task ${jobId} started (mode=${mode}): ${description}. It is running now. ` +
      `Its report will reach you by itself. For TaskMessage and TaskStop: ${ids}.`;
    return { ok: true, content: [{ type: "text", text }] };
  }

  /** Tells that the sub-agents are lost, and says so for the lead. */
  leave(): string {
    const { workers, description } = this.#options;
    const reason = "Tarnwick closed before this sub-agent was done.";
    for (const worker of workers) worker.leave(reason);
    this.#tellResult(this.#jobId ?? "lost", { ok: false, text: reason });
    return `The sub-agents of "${description}" were lost when the application closed. Start them again if you still need them.`;
  }

  async #run(): Promise<WorkerReport> {
    const reports = await Promise.all(this.#options.workers.map((worker) => worker.run()));
    const { ok, text } = this.#joined(reports);
    const report = { ok, text: await this.#options.shorten(text) };
    if (this.#jobId) this.#tellResult(this.#jobId, report);
    return report;
  }

  /** Until now the lead was writing the call, or it waited for its turn. */
  #tellBeginning(): void {
    const { id, args, workers, emit } = this.#options;
    const now = Date.now();
    const model = workers.length === 1 ? { model: workers[0]!.task.model.model } : {};
    const call = { id, name: "Task" as const, args, startedAt: this.#startedAt, runtime: "env" as const, ...model };
    emit({ kind: "tool.call", data: { ...call, executionState: "running", executionStartedAt: now } });
  }

  #joined(reports: WorkerReport[]): WorkerReport {
    const [only, second] = reports;
    if (!second) return only!;
    const parts = reports.map(({ ok, text }, index) => {
      const { description } = this.#options.workers[index]!.task;
      return `# ${description}${ok ? "" : " (failed)"}\n\n${text}`;
    });
    return { ok: reports.some(({ ok }) => ok), text: parts.join("\n\n") };
  }

  #tellResult(backgroundJobId: string, { ok, text }: WorkerReport): void {
    const { id, emit } = this.#options;
    const elapsedMs = Math.max(0, Date.now() - this.#startedAt);
    const outcome = ok ? { ok, result: text } : { ok, error: text };
    emit({ kind: "tool.result", data: { id, backgroundJobId, elapsedMs, ...outcome } });
  }
}
