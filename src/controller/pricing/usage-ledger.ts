import type { Database } from "../storage/database.ts";
import type { LedgerRecord, RecordedCall } from "./recorded-call.ts";
import { agentsOnApiKey, eachOnce, helperCall, modelCall, recordedCall } from "./recorded-call.ts";

/** The run that a call was made for. */
type SpendRun = {
  engineId: string | null;
  model: string | null;
  hasEnded: 0 | 1;
  projectId: string;
  projectName: string;
};

/** A model call with its time and its run; one of the device itself has none. */
export type SpendCall = RecordedCall & { recordedAt: string; run: SpendRun | null };

type RunRow = { runId: string; recordedAt: string; json: string };

const PAGE = 1_000;

const CALL = "run_id AS runId, write_json ->> '$.recordedAt' AS recordedAt, write_json AS json";
const RECEIPT = "created_at AS recordedAt, write_json -> '$.payload' AS json";
/** Leaves out what engines note about a run's context, which is most of the ledger's text. */
const IS_ABOUT_USAGE = `write_json GLOB '{"kind":"direct"*'
  AND write_json NOT GLOB '{"kind":"direct","payload":{"kind":"contextManifest"*'
  AND write_json NOT GLOB '{"kind":"direct","payload":{"kind":"compactionSummary"*'`;

/** Reads what `Usage` and `DeviceUsage` wrote. */
export class UsageLedger {
  readonly #callsOfRuns;
  readonly #receiptsOfRuns;
  readonly #deviceReceipts;
  readonly #runIds;
  readonly #rows;
  readonly #run;

  constructor({ sqlite }: Database) {
    this.#callsOfRuns = sqlite.prepare(
      `SELECT ${CALL} FROM model_calls WHERE run_id IN (SELECT value FROM json_each(?))`,
    );
    this.#receiptsOfRuns = sqlite.prepare(
      `SELECT run_id AS runId, ${RECEIPT}
       FROM json_each(?) AS run CROSS JOIN usage_receipts AS receipt ON run_id = run.value
       WHERE ${IS_ABOUT_USAGE} ORDER BY receipt.rowid`,
    );
    this.#deviceReceipts = sqlite.prepare(`SELECT ${RECEIPT} FROM device_usage_receipts WHERE created_at >= ?`);
    this.#runIds = sqlite.prepare("SELECT DISTINCT run_id FROM usage_receipts");
    this.#rows = sqlite.prepare(
      `SELECT rowid AS row, run_id AS runId, created_at AS recordedAt FROM usage_receipts
       WHERE rowid > ? AND rowid < ? ORDER BY rowid DESC LIMIT ${PAGE}`,
    );
    this.#run = sqlite.prepare(
      `SELECT engine_id AS engineId, model, ended_at IS NOT NULL AS hasEnded,
         projects.id AS projectId, projects.name AS projectName
       FROM runs JOIN threads ON threads.id = thread_id JOIN projects ON projects.id = project_id
       WHERE runs.id = ?`,
    );
  }

  /** The latest record of each model call of the runs. */
  modelCalls(runIds: readonly string[]): Map<string, LedgerRecord[]> {
    return recordsByRun(this.#callsOfRuns.all(JSON.stringify(runIds)) as RunRow[]);
  }

  /** The payloads of the runs' direct receipts about usage, in the order in which they were stored. */
  receipts(runIds: readonly string[]): Map<string, LedgerRecord[]> {
    return recordsByRun(this.#receiptsOfRuns.all(JSON.stringify(runIds)) as RunRow[]);
  }

  /** Every run that was written about. */
  runIds(): string[] {
    return this.#runIds.all().map((row) => row["run_id"] as string);
  }

  /**
   * The runs that were written about since the instant, by receipts after the given row, and the last row by now.
   * Rows are written in the order of time but where the clock was set, so only a whole page of older ones ends the search.
   */
  runsSince(since: string, afterRow: number): { runIds: Set<string>; lastRow: number } {
    const runIds = new Set<string>();
    let lastRow = afterRow;
    for (let before = Number.MAX_SAFE_INTEGER; ; ) {
      const rows = this.#rows.all(afterRow, before) as { row: number; runId: string; recordedAt: string }[];
      const fitting = rows.filter(({ recordedAt }) => recordedAt >= since);
      for (const { runId } of fitting) runIds.add(runId);
      lastRow = Math.max(lastRow, rows[0]?.row ?? 0);
      if (fitting.length === 0 || rows.length < PAGE) return { runIds, lastRow };
      before = rows.at(-1)!.row;
    }
  }

  /** Every call of the runs, each once. Runs without a call are left out. */
  callsOfRuns(runIds: readonly string[]): Map<string, SpendCall[]> {
    const ids = JSON.stringify(runIds);
    const callsByRun = Map.groupBy(this.#callsOfRuns.all(ids) as RunRow[], ({ runId }) => runId);
    const receiptsByRun = Map.groupBy(this.#receiptsOfRuns.all(ids) as RunRow[], ({ runId }) => runId);
    const spent = new Map<string, SpendCall[]>();
    for (const runId of new Set([...callsByRun.keys(), ...receiptsByRun.keys()])) {
      const receipts = (receiptsByRun.get(runId) ?? []).map(({ json, recordedAt }) => ({
        payload: JSON.parse(json) as LedgerRecord,
        recordedAt,
      }));
      const run = {
        ...(this.#run.get(runId) as SpendRun),
        agentsOnApiKey: agentsOnApiKey(receipts.map(({ payload }) => payload)),
      };
      const own = (callsByRun.get(runId) ?? []).map(({ json, recordedAt }) => ({
        ...modelCall(JSON.parse(json), run),
        recordedAt,
        run,
      }));
      const helpers = receipts.flatMap(({ payload, recordedAt }) => {
        const call = helperCall(payload, run);
        return call ? [{ ...call, recordedAt, run }] : [];
      });
      const all = eachOnce(own, helpers);
      if (all.length > 0) spent.set(runId, all);
    }
    return spent;
  }

  /** The calls that were made outside any run since the instant, or at all. */
  deviceCalls(since = ""): SpendCall[] {
    return (this.#deviceReceipts.all(since) as Omit<RunRow, "runId">[]).map(({ json, recordedAt }) => ({
      ...recordedCall("run", JSON.parse(json), { engineId: null, model: null }),
      recordedAt,
      run: null,
    }));
  }
}

function recordsByRun(rows: readonly RunRow[]): Map<string, LedgerRecord[]> {
  const records = new Map<string, LedgerRecord[]>();
  for (const { runId, json } of rows) {
    const ofRun = records.get(runId) ?? [];
    ofRun.push(JSON.parse(json));
    records.set(runId, ofRun);
  }
  return records;
}
