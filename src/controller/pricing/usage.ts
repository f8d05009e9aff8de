import { randomUUID } from "node:crypto";
import type { SQLInputValue, StatementSync } from "node:sqlite";
import type { TokenUsage } from "#shared/events/run-result.ts";
import { canonicalJson } from "../storage/canonical-json.ts";
import type { Database } from "../storage/database.ts";
import type { RecordedCall } from "./recorded-call.ts";
import type { ModelCall, UsageWrite } from "./usage-write.ts";
import { usageWriteSchema } from "./usage-write.ts";

const DAY_LENGTH = "2026-01-01".length;

/** What runs used, as a ledger of receipts to which is only ever added. */
export class Usage {
  /** Called when a new receipt is committed. It must not throw. */
  onRecorded: (runId: string, write: UsageWrite) => void = () => {};

  readonly #database: Database;
  readonly #find;
  readonly #insert;
  readonly #findCall;
  readonly #updateCall;
  readonly #calls;

  constructor(database: Database) {
    const { sqlite } = database;
    this.#database = database;
    this.#find = sqlite.prepare("SELECT write_json AS write FROM usage_receipts WHERE receipt_key = ?");
    this.#insert = sqlite.prepare(
      "INSERT INTO usage_receipts (id, run_id, receipt_key, write_json, created_at) VALUES (?, ?, ?, ?, ?)",
    );
    this.#findCall = sqlite.prepare("SELECT write_json AS json FROM model_calls WHERE run_id = ? AND call_id = ?");
    this.#updateCall = sqlite.prepare(
      `INSERT INTO model_calls (run_id, call_id, revision, status, write_json) VALUES (?, ?, ?, ?, ?)
       ON CONFLICT (run_id, call_id) DO UPDATE
       SET revision = excluded.revision, status = excluded.status, write_json = excluded.write_json
       WHERE excluded.revision > revision AND (status <> 'complete' OR excluded.status = 'complete')`,
    );
    this.#calls = sqlite.prepare(
      "SELECT run_id, write_json FROM model_calls WHERE run_id IN (SELECT value FROM json_each(?))",
    );
    this.#calls.setReturnArrays(true);
  }

  /** Adds a receipt to a run. False when this very one was there already. */
  record(runId: string, write: UsageWrite): boolean {
    const { writeId = randomUUID(), ...receipt } = usageWriteSchema.parse(write);
    const isNew = this.#database.transaction(() => {
      if (!this.#database.sqlite.prepare("SELECT 1 FROM runs WHERE id = ?").get(runId))
        throw new Error("Run not found.");
      const key = `relay:${runId}:${writeId}`;
      const json = canonicalJson(receipt);
      if (isReplay(this.#find, key, json)) return false;
      const now = new Date().toISOString();
      this.#insert.run(randomUUID(), runId, key, json, now);
      if (receipt.kind === "modelCall") this.#storeCall(runId, receipt.payload, now);
      return true;
    });
    if (isNew) this.onRecorded(runId, write);
    return isNew;
  }

  #storeCall(runId: string, call: ModelCall, recordedAt: string): void {
    const { callId, revision = 0, status = call.tokens ? "complete" : "started" } = call;
    const before = this.#findCall.get(runId, callId);
    const earlier = before ? earlierSteps(JSON.parse(before["json"] as string), recordedAt) : [];
    const stored = { ...call, recordedAt, ...(earlier.length > 0 && { earlier }) };
    this.#updateCall.run(runId, callId, revision, status, canonicalJson(stored));
  }

  /** The tokens that each run's own model calls used. Runs without such calls are left out. */
  totalsForRuns(runIds: readonly string[]): Map<string, TokenUsage> {
    const totals = new Map<string, TokenUsage>();
    // SQLite takes four times as long to add up what is in the calls.
    for (const [runId, json] of this.#calls.all(JSON.stringify(runIds)) as unknown as [string, string][]) {
      const { role, tokens } = JSON.parse(json) as ModelCall;
      // One with a role was made for the run by a helper, and is no part of the run's own usage.
      if (role) continue;
      const total = totals.get(runId) ?? { inputTokens: 0, outputTokens: 0, cacheRead: 0, cacheCreate: 0 };
      total.inputTokens += tokens?.inputTokens ?? 0;
      total.outputTokens += tokens?.outputTokens ?? 0;
      total.cacheRead += tokens?.cacheRead ?? 0;
      total.cacheCreate += tokens?.cacheCreate ?? 0;
      totals.set(runId, total);
    }
    return totals;
  }
}

type StoredCall = Pick<RecordedCall, "recordedAt" | "earlier"> & Pick<ModelCall, "tokens">;

/** An agent's work is one call that grows, perhaps over days: what it had used by the last word of each day before. */
function earlierSteps({ earlier = [], recordedAt, tokens }: Partial<StoredCall>, now: string) {
  const isOfToday = recordedAt?.slice(0, DAY_LENGTH) === now.slice(0, DAY_LENGTH);
  return tokens && !isOfToday ? [...earlier, { recordedAt, tokens }] : earlier;
}

/** What this device used outside any run. */
export class DeviceUsage {
  readonly #database: Database;
  readonly #find;
  readonly #insert;

  constructor(database: Database) {
    this.#database = database;
    this.#find = database.sqlite.prepare("SELECT write_json AS write FROM device_usage_receipts WHERE receipt_key = ?");
    this.#insert = database.sqlite.prepare(
      "INSERT INTO device_usage_receipts (id, receipt_key, kind, write_json, created_at) VALUES (?, ?, ?, ?, ?)",
    );
  }

  /** Adds a receipt. Every model call needs a write id of its own; false when this very one was there already. */
  record(writeId: string, kind: string, payload: Record<string, unknown>): boolean {
    return this.#database.transaction(() => {
      const json = canonicalJson({ kind, payload });
      if (isReplay(this.#find, writeId, json)) return false;
      this.#insert.run(randomUUID(), writeId, kind, json, new Date().toISOString());
      return true;
    });
  }
}

/** Whether the ledger has the receipt. Another one under the same key is an error: one of the two would not count. */
function isReplay(find: StatementSync, key: SQLInputValue, json: string): boolean {
  const stored = find.get(key);
  if (stored && stored["write"] !== json) throw new Error("Conflicting replay of a usage receipt.");
  return stored !== undefined;
}
