import { z } from "zod";
import { noRequest, operation } from "./envelope.ts";

const budget = z.number().min(0).max(1_000_000).nullable();

/** The API budgets in US dollars; null sets none, and 0 lets no new paid work start. */
export const spendBudgetsSchema = z.strictObject({ dailyUsd: budget, monthlyUsd: budget });
export type SpendBudgets = z.infer<typeof spendBudgetsSchema>;

const calls = z.int().min(0);

/** Counters over a group of recorded model calls. */
export const spendTotalsSchema = z.strictObject({
  /** Spent with API keys, as far as the cost is known or the catalog's prices give it. */
  apiUsd: z.number().min(0),
  /** Calls with API keys whose cost is not known. */
  unknownApiCosts: calls,
  subscriptionCalls: calls,
  localCalls: calls,
  /** Calls that could not be put under any of these kinds. */
  unknownProvenance: calls,
  /** With what was read from and written to prompt caches. */
  inputTokens: z.number().min(0),
  outputTokens: z.number().min(0),
});
export type SpendTotals = z.infer<typeof spendTotalsSchema>;

/** The totals of one provider or one project. */
export const spendGroupSchema = z.strictObject({ id: z.string(), label: z.string(), ...spendTotalsSchema.shape });
export type SpendGroup = z.infer<typeof spendGroupSchema>;

export const spendOverviewSchema = z.strictObject({
  /** Calls that were recorded later are left out; `today` and `month` are those of this instant. */
  asOf: z.string(),
  timezone: z.literal("UTC"),
  budgets: spendBudgetsSchema,
  totals: spendTotalsSchema,
  today: spendTotalsSchema,
  month: spendTotalsSchema,
  providers: z.array(spendGroupSchema),
  projects: z.array(spendGroupSchema),
});
export type SpendOverview = z.infer<typeof spendOverviewSchema>;

export const usage = {
  "usage.overview": operation(noRequest, spendOverviewSchema),
  "usage.budgets.set": operation(spendBudgetsSchema, spendBudgetsSchema),
};
