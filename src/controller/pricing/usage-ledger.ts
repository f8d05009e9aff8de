import type { Database } from "../storage/database.ts";
import type { LedgerRecord, RecordedCall } from "./recorded-call.ts";
import { agentsOnApiKey, credentialOf, eachOnce, helperCall, modelCall, recordedCall } from "./recorded-call.ts";

/** The run that a call was made for. */
type SpendRun = {
  engineId: string | null;
  model: string | null;
  speed: string | null;
  hasEnded: boolean;
  projectId: string;
  projectName: string;
};

/** A model call with its run; one of the device itself has none. */
export type SpendCall = RecordedCall & { run: SpendRun | null };

/** What is on record of a run. */
export type RunRecords = {
  /** The calls that its engine told of one by one. */
  calls: SpendCall[];
  /** The calls that were made for it, in the order in which they were recorded. */
  helpers: SpendCall[];
  /** On whose account the engine works. */
  credential: LedgerRecord | null;
};

type RunRow = { runId: string; recordedAt: string; json: string };

const PAGE = 1_000;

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
      "SELECT run_id AS runId, write_json AS json FROM model_calls WHERE run_id IN (SELECT value FROM json_each(?))",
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
      `SELECT engine_id AS engineId, model, intent_json ->> '$.speed' AS speed, ended_at IS NOT NULL AS hasEnded,
         projects.id AS projectId, projects.name AS projectName
       FROM runs JOIN threads ON threads.id = thread_id JOIN projects ON projects.id = project_id
       WHERE runs.id = ?`,
    );
  }

  /** The payloads of the run's direct receipts about usage, in the order in which they were stored. */
  receipts(runId: string): LedgerRecord[] {
    return this.#receiptsOfRuns.all(JSON.stringify([runId])).map((row) => JSON.parse(row["json"] as string));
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

  /** What is on record of the runs. Those that nothing was written about are left out. */
  recordsOf(runIds: readonly string[]): Map<string, RunRecords> {
    const ids = JSON.stringify(runIds);
    const callsByRun = Map.groupBy(this.#callsOfRuns.all(ids) as Omit<RunRow, "recordedAt">[], ({ runId }) => runId);
    const receiptsByRun = Map.groupBy(this.#receiptsOfRuns.all(ids) as RunRow[], ({ runId }) => runId);
    const records = new Map<string, RunRecords>();
    for (const runId of new Set([...callsByRun.keys(), ...receiptsByRun.keys()])) {
      const receipts = (receiptsByRun.get(runId) ?? []).map(({ json, recordedAt }) => ({
        payload: JSON.parse(json) as LedgerRecord,
        recordedAt,
      }));
      const credential = credentialOf(receipts.map(({ payload }) => payload));
      const row = this.#run.get(runId) as Omit<SpendRun, "hasEnded"> & { hasEnded: 0 | 1 };
      const run = { ...row, hasEnded: row.hasEnded === 1, agentsOnApiKey: agentsOnApiKey(credential) };
      records.set(runId, {
        calls: (callsByRun.get(runId) ?? []).map(({ json }) => ({ ...modelCall(JSON.parse(json), run), run })),
        helpers: receipts.flatMap(({ payload, recordedAt }) => {
          const call = helperCall(payload, run, recordedAt);
          return call ? [{ ...call, run }] : [];
        }),
        credential,
      });
    }
    return records;
  }

  /** Every call of the runs, each once. Runs without a call are left out. */
  callsOfRuns(runIds: readonly string[]): Map<string, SpendCall[]> {
    const records = [...this.recordsOf(runIds)];
    const calls = records.map(([runId, { calls, helpers }]) => [runId, eachOnce(calls, helpers)] as const);
    return new Map(calls.filter(([, all]) => all.length > 0));
  }

  /** The calls that were made outside any run since the instant, or at all. */
  deviceCalls(since = ""): SpendCall[] {
    return (this.#deviceReceipts.all(since) as Omit<RunRow, "runId">[]).map(({ json, recordedAt }) => ({
      ...recordedCall("run", { ...JSON.parse(json), recordedAt }, { engineId: null, model: null }),
      run: null,
    }));
  }
}
