import type { SpendBudgets, SpendGroup, SpendOverview, SpendTotals } from "#ipc/usage.ts";
import { spendBudgetsSchema } from "#ipc/usage.ts";
import { isPublicServer } from "#lib/network/public-address.ts";
import { TimeSlices } from "#lib/runtime/time-slices.ts";
import { type ProviderId, providerOfEngine } from "#shared/engines/engine-id.ts";
import { ownServerModelId } from "#shared/engines/own-server-model.ts";
import { budgetRefusal } from "#shared/product/api-budget.ts";
import type { Database } from "../storage/database.ts";
import type { Settings } from "../storage/settings.ts";
import type { FindRates } from "./call-cost.ts";
import { callCost, callWithin, isAtLeast } from "./call-cost.ts";
import type { PriceCatalog } from "./catalog.ts";
import { PaidCalls } from "./paid-calls.ts";
import type { SpendCall } from "./usage-ledger.ts";
import { UsageLedger } from "./usage-ledger.ts";

const SPEND_BUDGET_KEY = "usage.apiBudgets";
const NO_BUDGETS: SpendBudgets = { dailyUsd: null, monthlyUsd: null };

/** Declines new paid work by a budget of the person. */
export class SpendBudgetExceeded extends Error {
  override readonly name = "SpendBudgetExceeded";
}

type SpendOptions = {
  database: Database;
  settings: Settings;
  catalog: Pick<PriceCatalog, "rates">;
  /** Where the server answers whose address the person saved with a key; an empty text for none. */
  ownServer?: () => string;
};

/** What this device spends on models, and the person's budgets for it. Days and months are those of UTC. */
export class DeviceSpend {
  readonly #ledger: UsageLedger;
  readonly #paidCalls: PaidCalls;
  readonly #settings: Settings;
  readonly #catalog: Pick<PriceCatalog, "rates">;
  readonly #ownServer: () => string;
  /** Whether an agent works on an API key now. Set by who looks after the agents. */
  worksOnApiKey: (provider: ProviderId) => boolean = () => false;

  constructor(options: SpendOptions) {
    this.#ledger = new UsageLedger(options.database);
    this.#paidCalls = new PaidCalls(this.#ledger);
    this.#settings = options.settings;
    this.#catalog = options.catalog;
    this.#ownServer = options.ownServer ?? (() => "");
  }

  async overview(): Promise<SpendOverview> {
    const asOf = new Date().toISOString();
    // A time to come is that of a clock that was wrong.
    const calls = callsWithin(await this.#allCalls(), "", asOf);
    const since = (start: string) => this.#totals(callsWithin(calls, start, asOf));
    const inProjects = calls.filter((call): call is SpendCall & { run: object } => call.run !== null);
    return {
      asOf,
      timezone: "UTC",
      budgets: this.#budgets(),
      totals: this.#totals(calls),
      today: since(dayOf(asOf)),
      month: since(monthOf(asOf)),
      providers: this.#groups(calls, ({ provider }) => ({ id: provider, label: provider })),
      projects: this.#groups(inProjects, ({ run }) => ({ id: run.projectId, label: run.projectName })),
    };
  }

  /** Stores both budgets, and gives them as they are stored. */
  setBudgets(budgets: SpendBudgets): SpendBudgets {
    this.#settings.set(SPEND_BUDGET_KEY, spendBudgetsSchema.parse(budgets));
    return this.#budgets();
  }

  /**
   * Refuses new paid work while a budget is spent, or while it is not known whether it is. What has begun goes on, and
   * models on a subscription, on this machine or in its network always may.
   */
  assertCanStart(engineId: string): void {
    const reason = this.whyNotStart(engineId);
    if (reason !== null) throw new SpendBudgetExceeded(reason);
  }

  /** Whether the person pays for a model by the token. */
  isPaid(engineId: string): boolean {
    if (ownServerModelId(engineId) !== null) return isPublicServer(this.#ownServer());
    const provider = providerOfEngine(engineId);
    return provider === "api" || (provider !== null && this.worksOnApiKey(provider));
  }

  /** Why paid work may not start now, or null. */
  whyNotStart(engineId: string): string | null {
    const { dailyUsd, monthlyUsd } = this.#budgets();
    if (!this.isPaid(engineId) || (dailyUsd === null && monthlyUsd === null)) return null;
    const now = new Date().toISOString();
    const calls = this.#paidCalls.since(monthOf(now));
    for (const [period, limit, start] of [
      ["daily", dailyUsd, dayOf(now)],
      ["monthly", monthlyUsd, monthOf(now)],
    ] as const) {
      if (limit === null) continue;
      const ofPeriod = callsWithin(calls, start, now);
      const isUnknown = (call: SpendCall) =>
        this.#isUnpriced(call) || (call.payer === "unknown" && call.state === "complete");
      if (ofPeriod.some(isUnknown))
        return budgetRefusal(`recorded ${period} usage has unknown costs`, "or disable that budget to continue");
      if (this.#totals(ofPeriod).apiUsd >= limit)
        return budgetRefusal(`the ${period} API budget of $${limit.toFixed(2)} has been reached`, "to continue");
    }
    return null;
  }

  /**
   * What each run's calls cost at their makers' prices, also where a subscription covers them, and how many costs are
   * not known. Runs without a call are left out.
   */
  effectiveForRuns(runIds: readonly string[]): Map<string, { costUsd: number; unknownCosts: number }> {
    return new Map(
      [...this.#ledger.callsOfRuns(runIds)].map(([runId, calls]) => {
        const costUsd = calls.reduce((sum, call) => sum + (callCost(call, this.#findRates) ?? 0), 0);
        return [runId, { costUsd, unknownCosts: calls.filter((call) => this.#isUnpriced(call)).length }];
      }),
    );
  }

  /**
   * What a call cost that was cut off can only be estimated, and that must not hold up all later work. Nor must the few
   * tokens with which a key is tried, outside any run and at a stated cost of 0.
   */
  #isUnpriced(call: SpendCall): boolean {
    const isTrial = call.run === null && call.statedCost === 0;
    return call.state === "complete" && !isTrial && callCost(call, this.#findRates) === null;
  }

  /** Years of work may be on record, and runs go on while they are read. */
  async #allCalls(): Promise<SpendCall[]> {
    const slices = new TimeSlices();
    const calls = this.#ledger.deviceCalls();
    for (const runId of this.#ledger.runIds()) {
      calls.push(...(this.#ledger.callsOfRuns([runId]).get(runId) ?? []));
      await slices.pause();
    }
    return calls;
  }

  #budgets(): SpendBudgets {
    return spendBudgetsSchema.safeParse(this.#settings.get(SPEND_BUDGET_KEY)).data ?? NO_BUDGETS;
  }

  #groups<Call extends SpendCall>(
    calls: readonly Call[],
    groupOf: (call: Call) => { id: string; label: string },
  ): SpendGroup[] {
    return [...Map.groupBy(calls, (call) => groupOf(call).id).values()]
      .map((group) => ({ ...groupOf(group[0]!), ...this.#totals(group) }))
      .sort((a, b) => b.apiUsd - a.apiUsd || a.label.localeCompare(b.label));
  }

  #totals(calls: readonly SpendCall[]): SpendTotals {
    const totals: SpendTotals = {
      apiUsd: 0,
      unknownApiCosts: 0,
      subscriptionCalls: 0,
      localCalls: 0,
      unknownProvenance: 0,
      inputTokens: 0,
      outputTokens: 0,
    };
    for (const call of calls) {
      const { payer, tokens } = call;
      if (tokens) {
        totals.inputTokens += tokens.inputTokens + tokens.cacheRead + tokens.cacheCreate;
        totals.outputTokens += tokens.outputTokens;
      }
      if (payer === "subscription") totals.subscriptionCalls += 1;
      else if (payer === "local") totals.localCalls += 1;
      else if (payer === "unknown") totals.unknownProvenance += 1;
      else {
        const cost = callCost(call, this.#findRates);
        totals.apiUsd += cost ?? 0;
        if (cost === null || isAtLeast(call)) totals.unknownApiCosts += 1;
      }
    }
    return totals;
  }

  readonly #findRates: FindRates = (call) => this.#catalog.rates(call);
}

const callsWithin = (calls: readonly SpendCall[], from: string, to: string) =>
  calls.flatMap((call) => callWithin(call, from, to) ?? []);

const dayOf = (instant: string) => instant.slice(0, "2026-01-01".length);
const monthOf = (instant: string) => instant.slice(0, "2026-01".length);
