import { z } from "zod";
import type { RunStatus } from "#ipc/runs.ts";
import { supportsDirectWorkerControls } from "#shared/engines/engine-id.ts";
import { Refusal } from "#shared/refusal.ts";
import type { WorkerControl, WorkerControlReceipt } from "#shared/worker-management/worker-controls.ts";
import { workerControlInputSchema, workerControlReceiptSchema } from "#shared/worker-management/worker-controls.ts";
import { canonicalJson } from "./canonical-json.ts";
import type { Database } from "./database.ts";

/** The most controls that an engine gets at once. */
const MAX_HANDED_OUT = 64;

/** Declines a control that would reach no worker, or whose id already stands for another one. */
export class WorkerControlRefused extends Refusal {}

type LeadRun = { status: RunStatus; parentRunId: string | null; engineId: string | null };
type ListedControl = { control: WorkerControl; receipt: WorkerControlReceipt | null };

/** What the person tells the workers of a lead run, kept until the run's engine says what it did with it. */
export class LocalWorkerControls {
  readonly #database: Database;

  constructor(database: Database) {
    this.#database = database;
  }

  /** Keeps a control for the run's engine. When it was sent before, this only gives the receipt that came meanwhile. */
  enqueue(runId: string, value: unknown): { id: string; receipt: WorkerControlReceipt | null } {
    const input = workerControlInputSchema.parse(value);
    const { sqlite, installationId } = this.#database;
    return this.#database.transaction(() => {
      const run = this.#getRun(runId);
      const stored = sqlite
        .prepare("SELECT run_id, payload_json, receipt_json FROM worker_controls WHERE id = ?")
        .get(input.id);
      if (stored) {
        const { control, receipt } = toListed(stored);
        const isSame = canonicalJson(workerControlInputSchema.parse(control)) === canonicalJson(input);
        if (stored["run_id"] !== runId || !isSame) {
          throw new WorkerControlRefused("Control ID was already used for another request");
        }
        return { id: input.id, receipt };
      }

      if (run.status !== "running" || run.parentRunId) {
        throw new WorkerControlRefused("This lead run is no longer accepting worker controls");
      }
      if (!run.engineId || !supportsDirectWorkerControls(run.engineId)) {
        throw new WorkerControlRefused("This engine does not support direct worker controls");
      }
      const control: WorkerControl = { ...input, authorId: `device:${installationId}`, createdAt: Date.now() };
      sqlite
        .prepare("INSERT INTO worker_controls (id, run_id, worker_id, payload_json, created_at) VALUES (?, ?, ?, ?, ?)")
        .run(control.id, runId, control.workerId, JSON.stringify(control), control.createdAt);
      return { id: control.id, receipt: null };
    });
  }

  /** Every control of the run, oldest first. Those that an ended run left without a receipt show as rejected. */
  list(runId: string): ListedControl[] {
    const { status } = this.#getRun(runId);
    return this.#database.sqlite
      .prepare("SELECT payload_json, receipt_json FROM worker_controls WHERE run_id = ? ORDER BY created_at, rowid")
      .all(runId)
      .map(toListed)
      .map(({ control, receipt }) => ({
        control,
        receipt: receipt ?? (status === "running" ? null : missedReceipt(control)),
      }));
  }

  /** Stores the receipts that an engine brings and gives it the controls that still wait for one, oldest first. */
  exchange(runId: string, receipts: readonly unknown[]): WorkerControl[] {
    const checked = z.array(workerControlReceiptSchema).parse(receipts);
    const { sqlite } = this.#database;
    return this.#database.transaction(() => {
      const acknowledge = sqlite.prepare(
        `UPDATE worker_controls SET receipt_json = ?
         WHERE id = ? AND run_id = ? AND worker_id = ? AND json_extract(payload_json, '$.action') = ?
           AND receipt_json IS NULL`,
      );
      for (const receipt of checked) {
        acknowledge.run(JSON.stringify(receipt), receipt.id, runId, receipt.workerId, receipt.action);
      }
      return sqlite
        .prepare(
          `SELECT payload_json, receipt_json FROM worker_controls
           WHERE run_id = ? AND receipt_json IS NULL AND run_id IN (SELECT id FROM runs WHERE status = 'running')
           ORDER BY created_at, rowid LIMIT ${MAX_HANDED_OUT}`,
        )
        .all(runId)
        .map((row) => toListed(row).control);
    });
  }

  #getRun(runId: string): LeadRun {
    const run = this.#database.sqlite
      .prepare("SELECT status, parent_run_id AS parentRunId, engine_id AS engineId FROM runs WHERE id = ?")
      .get(runId);
    if (!run) throw new WorkerControlRefused("Run not found");
    return run as LeadRun;
  }
}

function toListed(row: Record<string, unknown>): ListedControl {
  return {
    control: JSON.parse(row["payload_json"] as string),
    receipt: JSON.parse((row["receipt_json"] as string | null) ?? "null"),
  };
}

/** Made up for the person who looks at the list; the engine that could have answered is gone. */
function missedReceipt({ id, workerId, action }: WorkerControl): WorkerControlReceipt {
  return {
    id,
    workerId,
    action,
    status: "rejected",
    error: "The run ended before this control was acknowledged. It will not be sent to a replacement worker.",
    updatedAt: Date.now(),
  };
}
