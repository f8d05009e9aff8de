import { z } from "zod";
import { uuidSchema } from "#shared/ids.ts";
import { operation } from "./envelope.ts";
import { tarnScopeSchema } from "./tarn.ts";

const count = z.int().min(0);
const spent = z.number().min(0);
const spendCap = z.number().min(0).max(10_000);

/** How much Tarn may do without the person. Both caps hold for any 24 hours. */
export const tarnAutonomySettingsSchema = z.strictObject({
  state: z.enum(["disabled", "active", "paused"]),
  /** "guided" acts only on the person's direction; "autonomous" also chooses work that serves it. */
  autonomy: z.enum(["guided", "autonomous"]),
  direction: z.string().trim().max(4_000),
  /** When Tarn reviews the work by itself; null for never. */
  cadenceCron: z.string().trim().min(1).max(120).nullable(),
  cadenceTimezone: z.string().min(1).max(120),
  /** For Tarn's own runs. */
  dailySpendCapUsd: spendCap,
  /** For its workers' runs too. */
  totalDailySpendCapUsd: spendCap,
  /** How many workers may have unsettled work at once. */
  maxInFlight: z.int().min(1).max(16),
});
export type TarnAutonomySettings = z.infer<typeof tarnAutonomySettingsSchema>;

export const DEFAULT_TARN_AUTONOMY: Readonly<TarnAutonomySettings> = {
  state: "disabled",
  autonomy: "guided",
  direction: "",
  cadenceCron: null,
  cadenceTimezone: "UTC",
  dailySpendCapUsd: 5,
  totalDailySpendCapUsd: 50,
  maxInFlight: 2,
};

/** One time that Tarn looked over the work. */
export const tarnCycleSchema = z.strictObject({
  id: uuidSchema,
  origin: z.enum(["scheduled", "manual", "human", "worker"]),
  status: z.enum(["pending", "running", "completed", "skipped", "failed"]),
  reason: z.string(),
  startedAt: z.string().nullable(),
  finishedAt: z.string().nullable(),
  error: z.string().nullable(),
  summary: z.string().nullable(),
  spendUsd: spent.nullable(),
});
export type TarnCycle = z.infer<typeof tarnCycleSchema>;

export const tarnAutonomyViewSchema = z.strictObject({
  settings: tarnAutonomySettingsSchema,
  status: z.strictObject({
    nextWakeAt: z.string().nullable(),
    lastCycleAt: z.string().nullable(),
    pendingEvents: count,
    blockedReason: z.string().nullable(),
    cycles24h: z.strictObject({
      automatic: count,
      human: count,
      automaticLimit: z.literal(20),
      humanLimit: z.literal(50),
    }),
    spend24h: z.strictObject({
      ownUsd: spent,
      totalUsd: spent,
      /** What live workers may still spend of their allowances. */
      reservedUsd: spent,
      remainingUsd: spent,
      unknownCosts: count,
    }),
    inFlight: count,
    recentCycles: z.array(tarnCycleSchema).max(20),
    lastRunOutcome: z.enum(["queued", "started", "skipped", "blocked"]).nullable(),
    lastRunReason: z.string().nullable(),
  }),
});
export type TarnAutonomyView = z.infer<typeof tarnAutonomyViewSchema>;

export const tarnAutonomyCommandSchema = tarnScopeSchema.extend({
  action: z.enum(["pause", "resume", "disable", "run_now"]),
  /** Made once for each command and kept across retries. */
  requestId: uuidSchema,
  /** Review even when nothing has changed since the last time. */
  force: z.boolean().optional(),
});
export type TarnAutonomyCommand = z.infer<typeof tarnAutonomyCommandSchema>;

export const tarnAutonomy = {
  "tarn.autonomy.get": operation(tarnScopeSchema, tarnAutonomyViewSchema),
  "tarn.autonomy.set": operation(
    tarnScopeSchema.extend({ settings: tarnAutonomySettingsSchema }),
    tarnAutonomyViewSchema,
  ),
  "tarn.autonomy.command": operation(tarnAutonomyCommandSchema, tarnAutonomyViewSchema),
};
