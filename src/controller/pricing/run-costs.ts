import type { RunStatus } from "#ipc/runs.ts";
import type { Log } from "#lib/log.ts";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import { isLive } from "#shared/product/run-status.ts";
import type { Database } from "../storage/database.ts";
import { IS_ABSORBED } from "../storage/runs/run-kinds.ts";
import type { PriceCatalog } from "./catalog.ts";
import { agentsOnApiKey, credentialOf, helperCall, modelCall } from "./recorded-call.ts";
import type { NativeUsage, RunCosts, RunPrice } from "./run-price.ts";
import { isPriced, priceRun, runCosts } from "./run-price.ts";
import { UsageLedger } from "./usage-ledger.ts";
import type { UsageWrite } from "./usage-write.ts";

type RunRef = { id: string; engineId: string | null; model: string | null; status: RunStatus };
type PricedRef = RunRef & { engineId: string };
type UsageEvent = Extract<TarnEvent, { kind: "usage" }>;

/**
 * What runs cost. A run's amounts are frozen when it ends, so that a price which changes later does not change the past.
 * An amount that is not known stays open until the catalog tells it.
 */
export class RunPricing {
  readonly #database: Database;
  readonly #ledger: UsageLedger;
  readonly #catalog: Pick<PriceCatalog, "rates">;

  constructor({ database, catalog }: { database: Database; catalog: Pick<PriceCatalog, "rates"> }) {
    this.#database = database;
    this.#ledger = new UsageLedger(database);
    this.#catalog = catalog;
  }

  /** Freezes the cost of an ended run, once. */
  freeze(runId: string): void {
    const run = this.#run(runId);
    if (run) this.#store(this.#prices([run]).news);
  }

  /** Adds a receipt that came after its run's end to the frozen cost. The other parts of it stay as they are. */
  receiptRecorded(runId: string, { kind, payload }: UsageWrite): void {
    const run = this.#run(runId);
    if (!run || isLive(run.status)) return;
    const call = kind === "modelCall" ? modelCall(payload, run) : helperCall(payload, run, "");
    const frozen = this.#frozen([runId]).get(runId);
    if (!call || !frozen) return;
    const { [call.part]: _late, ...parts } = frozen.parts;
    this.#store(new Map([[runId, withFrozen(this.#price([run]).get(runId)!, parts)]]));
  }

  /** What each run cost, or cost so far. Runs without an engine are left out. */
  costsForRuns(runs: readonly RunRef[]): Map<string, RunCosts> {
    const { prices, news } = this.#prices(runs.filter((run): run is PricedRef => Boolean(run.engineId)));
    try {
      this.#store(news);
    } catch {
      // What cannot be written now is frozen by a later read.
    }
    return new Map([...prices].map(([id, price]) => [id, runCosts(price)]));
  }

  /** The frozen prices, and those of today where there are none. The news are to be frozen. */
  #prices(runs: readonly PricedRef[]): Record<"prices" | "news", Map<string, RunPrice>> {
    const prices = this.#frozen(runs.filter((run) => !isLive(run.status)).map(({ id }) => id));
    const news = new Map<string, RunPrice>();
    const open = runs.filter(({ id }) => {
      const frozen = prices.get(id);
      return !frozen || this.#canSettle(frozen);
    });
    const current = this.#price(open);
    for (const run of open) {
      const frozen = prices.get(run.id);
      const price = withFrozen(current.get(run.id)!, frozen?.parts ?? {});
      prices.set(run.id, price);
      if (!isLive(run.status) && (!frozen || isPriced(price))) news.set(run.id, price);
    }
    return { prices, news };
  }

  /** Whether the catalog has come to know a price that was missing. Without one, a look at the ledger tells nothing new. */
  #canSettle(frozen: RunPrice): boolean {
    return !isPriced(frozen) && frozen.unpriced.some((model) => this.#catalog.rates(model) !== null);
  }

  /** The agents whose work in the run the person pays by the token. */
  agentsOnApiKey(runId: string): readonly string[] {
    return agentsOnApiKey(credentialOf(this.#ledger.receipts(runId)));
  }

  /** What a working run cost so far, by what its engine just counted. */
  liveUsage(runId: string, event: UsageEvent["data"]): Partial<UsageEvent["data"]> {
    const run = this.#run(runId);
    if (!run) return {};
    const { cost = null, contextTokens = null } = event;
    const native = { usage: event, cost, model: null, contextWindow: null, contextTokens };
    const price = this.#price([run], new Map([[runId, native]])).get(runId)!;
    const costs = runCosts(price);
    return {
      ...(costs.cost !== null && { cost: costs.cost }),
      ...(costs.billableCost !== null && { billableCost: costs.billableCost }),
      costBasis: price.basis,
      costBreakdown: costs.costBreakdown ?? {},
      ...(price.accounting && { usageAccounting: price.accounting }),
    };
  }

  #run(runId: string): PricedRef | null {
    const run = this.#database.sqlite
      .prepare("SELECT id, engine_id AS engineId, model, status FROM runs WHERE id = ?")
      .get(runId) as RunRef | undefined;
    return run?.engineId ? (run as PricedRef) : null;
  }

  /** The prices of the runs by what is on record, and by what their engines counted. */
  #price(runs: readonly PricedRef[], native?: ReadonlyMap<string, NativeUsage>): Map<string, RunPrice> {
    if (runs.length === 0) return new Map();
    const runIds = runs.map(({ id }) => id);
    const counted = native ?? this.#resultsOf(runIds);
    const records = this.#ledger.recordsOf(runIds);
    const findRates = this.#catalog.rates.bind(this.#catalog);
    return new Map(
      runs.map((run) => {
        const ledger = records.get(run.id) ?? { calls: [], helpers: [], credential: null };
        const paid = { ...run, isLive: isLive(run.status), agentsOnApiKey: agentsOnApiKey(ledger.credential) };
        return [run.id, priceRun(paid, ledger, counted.get(run.id) ?? null, findRates)];
      }),
    );
  }

  /** What the ends of the runs say. A run's last event is its end. */
  #resultsOf(runIds: readonly string[]): Map<string, NativeUsage> {
    const rows = this.#database.sqlite
      .prepare(
        `WITH ends AS (
           SELECT run_id, coalesce(event_json -> '$.data.result', event_json -> '$.data') AS result
           FROM runs JOIN run_events ON run_id = id AND seq = next_seq
           WHERE id IN (SELECT value FROM json_each(?)) AND event_json ->> '$.kind' IN ('done', 'error')
         )
         SELECT run_id AS runId, result -> '$.usage' AS usage, result ->> '$.cost' AS cost,
           result ->> '$.model' AS model, result ->> '$.contextWindow' AS contextWindow,
           result ->> '$.contextTokens' AS contextTokens
         FROM ends`,
      )
      .all(JSON.stringify(runIds)) as ({ runId: string; usage: string | null } & Omit<NativeUsage, "usage">)[];
    return new Map(
      rows.map(({ runId, usage, ...result }) => [runId, { ...result, usage: JSON.parse(usage ?? "null") }]),
    );
  }

  #frozen(runIds: readonly string[]): Map<string, RunPrice> {
    const rows = this.#database.sqlite
      .prepare("SELECT run_id, usage_json FROM run_cost_snapshots WHERE run_id IN (SELECT value FROM json_each(?))")
      .all(JSON.stringify(runIds));
    return new Map(rows.map((row) => [row["run_id"] as string, JSON.parse(row["usage_json"] as string)]));
  }

  /**
   * The table's own columns are for those who add up costs by themselves; an unknown amount counts as none there.
   * A prompt that a working run took along has no cost to freeze, and may yet come to have a turn of its own.
   */
  #store(prices: ReadonlyMap<string, RunPrice>): void {
    if (prices.size === 0) return;
    const write = this.#database.sqlite.prepare(
      `INSERT INTO run_cost_snapshots (run_id, usage_json, usage_accounting_json, cost, billable_cost, provider_cost,
         cost_basis, cost_breakdown_json, credential_kind, frozen_at, updated_at)
       SELECT :runId, :usage, :accounting, :cost, :billable, :provider, :basis, :breakdown, :credentialKind, :now, :now
       FROM runs WHERE id = :runId AND (${IS_ABSORBED}) IS NOT TRUE
       ON CONFLICT (run_id) DO UPDATE SET usage_json = excluded.usage_json,
         usage_accounting_json = excluded.usage_accounting_json, cost = excluded.cost,
         billable_cost = excluded.billable_cost, provider_cost = excluded.provider_cost,
         cost_basis = excluded.cost_basis, cost_breakdown_json = excluded.cost_breakdown_json,
         credential_kind = excluded.credential_kind, updated_at = excluded.updated_at`,
    );
    this.#database.transaction(() => {
      for (const [runId, price] of prices) {
        const costs = runCosts(price);
        write.run({
          runId,
          usage: JSON.stringify(price),
          accounting: price.accounting && JSON.stringify(price.accounting),
          cost: costs.cost ?? 0,
          billable: costs.billableCost ?? 0,
          provider: costs.providerCost ?? 0,
          basis: price.basis,
          breakdown: JSON.stringify(costs.costBreakdown),
          credentialKind: price.credentialKind,
          now: new Date().toISOString(),
        });
      }
    });
  }
}

/** Adds what a run cost so far to its engine's count. Without a price the event stays as it came. */
export function pricedUsageEvent(
  pricing: Pick<RunPricing, "liveUsage"> | undefined,
  runId: string,
  event: TarnEvent,
  log: Log,
): TarnEvent {
  if (event.kind !== "usage" || !pricing) return event;
  try {
    return { ...event, data: { ...event.data, ...pricing.liveUsage(runId, event.data) } };
  } catch (error) {
    log(`Could not price a usage event for run ${runId}; it keeps the engine's own figures.`, error);
    return event;
  }
}

/** The price with the amounts that were known before. */
function withFrozen(price: RunPrice, frozen: RunPrice["parts"]): RunPrice {
  const known = Object.entries(frozen).filter(([, { cost, billable }]) => cost !== null && billable !== null);
  return { ...price, parts: { ...price.parts, ...Object.fromEntries(known) } };
}
