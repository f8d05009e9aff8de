import type { TokenUsage, UsageAccounting } from "#shared/events/run-result.ts";
import type { ConversationRun } from "#shared/product/conversation.ts";
import { conversationRunSchema } from "#shared/product/conversation.ts";
import type { CostBasis, CostPart } from "#shared/product/run-costs.ts";
import type { FindRates } from "./call-cost.ts";
import { billable, callCost, isAtLeast, total } from "./call-cost.ts";
import type { UsedModel } from "./catalog.ts";
import type { RecordedCall, RunModel } from "./recorded-call.ts";
import { eachOnce, NO_TOKENS, recordedCall } from "./recorded-call.ts";
import type { RunRecords } from "./usage-ledger.ts";

/** What a run cost, as far as its conversation shows it. */
export type RunCosts = Pick<
  ConversationRun,
  | "cost"
  | "costBreakdown"
  | "usageAccounting"
  | "contextTokens"
  | "contextWindow"
  | "billableCost"
  | "providerCost"
  | "costBasis"
  | "credentialKind"
>;

/** What a part of a run costs at its maker's prices, and what the person pays of it; null where that is not known. */
type Part = { cost: number | null; billable: number | null };

/** What a run used and cost. */
export type RunPrice = Pick<RunCosts, "credentialKind" | "contextWindow" | "contextTokens"> & {
  usage: TokenUsage;
  accounting: UsageAccounting | null;
  basis: CostBasis;
  parts: { [Name in CostPart]?: Part };
  /** The models whose price was not known. */
  unpriced: UsedModel[];
};

/** What the engine itself counted, in its latest event about it. */
export type NativeUsage = {
  usage: TokenUsage | null;
  cost: number | null;
  model: string | null;
  contextWindow: number | null;
  contextTokens: number | null;
};

export function priceRun(
  run: RunModel & { isLive: boolean },
  { calls, credential, helpers }: RunRecords,
  native: NativeUsage | null,
  ratesOf: FindRates,
): RunPrice {
  const unpriced = new Map<string, UsedModel>();
  const findRates: FindRates = ({ engineId, model, recordedAt }) => {
    const rates = ratesOf({ engineId, model, recordedAt });
    if (!rates) unpriced.set(`${engineId} ${model}`, { engineId, model });
    return rates;
  };

  const own = calls.filter(({ part }) => part === "run");
  const recordedAt = own.at(-1)?.recordedAt ?? new Date().toISOString();
  const whole = recordedCall("run", { ...credential, recordedAt }, { ...run, model: native?.model ?? run.model });
  const recorded = own.reduce((sum, { tokens }) => (tokens ? addTokens(sum, tokens) : sum), NO_TOKENS);
  const counted = native?.usage ?? NO_TOKENS;
  const isRecorded = total(recorded) >= total(counted);

  // The engine's own figure covers what it counted; a run that went on after a question had another engine before.
  const isStated = native?.cost && total(counted) >= total(recorded);
  const priceOf = (call: RecordedCall, cost = callCost(call, findRates)) => ({ cost, billable: billable(call, cost) });
  const parts: RunPrice["parts"] = {
    run: isStated
      ? priceOf(whole, native.cost)
      : isRecorded
        ? own.map((call) => priceOf(call)).reduce(addParts, { cost: 0, billable: 0 })
        : priceOf({ ...whole, tokens: counted, statedCost: null }),
  };
  const all = eachOnce(calls, helpers);
  for (const call of all) {
    if (call.part === "run") continue;
    const before = parts[call.part];
    parts[call.part] = before ? addParts(before, priceOf(call)) : priceOf(call);
  }
  return {
    usage: isRecorded ? recorded : counted,
    accounting: accountingOf(own, { isLive: run.isLive, mayBeMore: all.some(isAtLeast) }),
    basis: whole.payer,
    credentialKind: conversationRunSchema.shape.credentialKind.safeParse(credential?.["credentialKind"]).data ?? null,
    contextWindow: native?.contextWindow || null,
    contextTokens: native?.contextTokens || null,
    parts,
    unpriced: [...unpriced.values()],
  };
}

/** The sums and the parts, as conversations show them. */
export function runCosts({
  accounting,
  basis,
  contextTokens,
  contextWindow,
  credentialKind,
  parts,
}: RunPrice): RunCosts {
  let sum: Part = { cost: 0, billable: 0 };
  const costBreakdown: Record<string, number> = {};
  for (const name in parts) {
    const part = parts[name as CostPart]!;
    sum = addParts(sum, part);
    if (part.cost !== null) costBreakdown[name] = part.cost;
  }
  return {
    cost: sum.cost,
    billableCost: sum.billable,
    // Nobody stands between the person and the provider here.
    providerCost: sum.billable,
    costBasis: basis,
    costBreakdown,
    credentialKind,
    usageAccounting: accounting,
    contextWindow,
    contextTokens,
  };
}

/** Whether every amount is known. */
export function isPriced({ parts }: RunPrice): boolean {
  return Object.values(parts).every(({ cost, billable }) => cost !== null && billable !== null);
}

/** What is known of the run's own calls. Of a whole whose helpers may have cost more, only a part is known. */
function accountingOf(
  own: readonly RecordedCall[],
  { isLive, mayBeMore }: { isLive: boolean; mayBeMore: boolean },
): UsageAccounting | null {
  // A request that was refused used nothing.
  const calls = own.filter(({ state }) => state !== "failed");
  if (calls.length === 0) return null;
  const completedCalls = calls.filter(({ state, tokens }) => state === "complete" && tokens).length;
  const isWhole = completedCalls === calls.length && !mayBeMore;
  const status = isWhole ? "complete" : isLive ? "pending" : "partial";
  return { status, startedCalls: calls.length, completedCalls };
}

function addTokens(a: TokenUsage, b: TokenUsage): TokenUsage {
  return {
    inputTokens: a.inputTokens + b.inputTokens,
    outputTokens: a.outputTokens + b.outputTokens,
    cacheRead: a.cacheRead + b.cacheRead,
    cacheCreate: a.cacheCreate + b.cacheCreate,
  };
}

/** A sum is not known when one of its amounts is not. */
const addAmounts = (a: number | null, b: number | null) => (a === null || b === null ? null : a + b);

const addParts = (a: Part, b: Part): Part => ({
  cost: addAmounts(a.cost, b.cost),
  billable: addAmounts(a.billable, b.billable),
});
