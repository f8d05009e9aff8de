/**
 * Supplies the SQL for usage and cost records: receipts per run or per device, single model calls,
 * and one cost summary per run. A receipt_key is unique in its table, so a receipt sent twice is
 * refused the second time and can't be counted double.
 */
export const usageReceipts = `
  CREATE TABLE usage_receipts (
    id TEXT PRIMARY KEY,
    run_id TEXT NOT NULL REFERENCES runs(id),
    receipt_key TEXT NOT NULL UNIQUE,
    write_json TEXT NOT NULL CHECK(json_valid(write_json)),
    created_at TEXT NOT NULL
  ) STRICT;
`;

/**
 * Has no run_id, so usage can be recorded here without a run; the kind and time index stands in
 * for looking it up by run.
 */
export const deviceUsageReceipts = `
  CREATE TABLE IF NOT EXISTS device_usage_receipts (
    id TEXT PRIMARY KEY,
    receipt_key TEXT NOT NULL UNIQUE,
    kind TEXT NOT NULL,
    write_json TEXT NOT NULL CHECK(json_valid(write_json)),
    created_at TEXT NOT NULL
  ) STRICT;
  CREATE INDEX IF NOT EXISTS device_usage_receipts_by_kind ON device_usage_receipts(kind, created_at);
`;

/**
 * revision is not in the key, so a call has one row and a newer revision must overwrite the older.
 */
export const modelCalls = `
  CREATE TABLE model_calls (
    run_id TEXT NOT NULL REFERENCES runs(id),
    call_id TEXT NOT NULL,
    revision INTEGER NOT NULL,
    status TEXT NOT NULL,
    write_json TEXT NOT NULL CHECK(json_valid(write_json)),
    PRIMARY KEY(run_id, call_id)
  ) STRICT;
`;

/**
 * The three costs are separate required columns, so a cost of nothing is written as 0, not null.
 */
export const runCostSnapshots = `
  CREATE TABLE IF NOT EXISTS run_cost_snapshots (
    run_id TEXT PRIMARY KEY REFERENCES runs(id),
    usage_json TEXT NOT NULL CHECK(json_valid(usage_json)),
    usage_accounting_json TEXT CHECK(usage_accounting_json IS NULL OR json_valid(usage_accounting_json)),
    cost REAL NOT NULL,
    billable_cost REAL NOT NULL,
    provider_cost REAL NOT NULL,
    cost_basis TEXT NOT NULL,
    cost_breakdown_json TEXT NOT NULL CHECK(json_valid(cost_breakdown_json)),
    credential_kind TEXT,
    frozen_at TEXT NOT NULL,
    updated_at TEXT NOT NULL
  ) STRICT;
`;
