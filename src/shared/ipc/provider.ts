import { z } from "zod";
import { PROVIDER_IDS } from "#shared/engines/engine-id.ts";
import { noReply, noRequest, operation } from "./envelope.ts";

export const providerIdSchema = z.enum(PROVIDER_IDS);

/** What the window offers to get a provider ready. */
export const providerRecoverySchema = z.enum([
  "check",
  "install",
  "sign-in",
  "start",
  "pull",
  "context",
  "allow-api-key",
]);
export type ProviderRecovery = z.infer<typeof providerRecoverySchema>;

const message = z.string().max(1_000);
const usd = z.number().min(0).optional();

/** In US dollars per million tokens; `cachedInput` is there when the provider prices a prompt-cache read apart. */
export const modelPriceSchema = z.strictObject({ input: usd, output: usd, cachedInput: usd });
export type ModelPrice = z.infer<typeof modelPriceSchema>;

export const modelAvailabilitySchema = z.discriminatedUnion("state", [
  z.strictObject({ state: z.literal("ready") }),
  z.strictObject({ state: z.literal("loading"), message: message.optional() }),
  z.strictObject({
    state: z.literal("unavailable"),
    reason: z.enum(["setup-required", "offline", "error"]),
    message,
    recovery: providerRecoverySchema.optional(),
  }),
]);
export type ModelAvailability = z.infer<typeof modelAvailabilitySchema>;

/** One entry of a model picker. */
export const localModelOptionSchema = z.strictObject({
  /** The engine id that a run with this model gets. */
  value: z.string().min(1).max(300),
  provider: z.string().min(1).max(64),
  modelId: z.string().min(1).max(200),
  label: z.string().max(200),
  description: z.string().max(500).optional(),
  subscription: z.string().max(100).optional(),
  searchText: z.string().max(1_000),
  groupLabel: z.enum(["Codex", "Claude", "Local models", "API"]),
  order: z.number(),
  reasoningCapability: z.unknown().optional(),
  availability: modelAvailabilitySchema,
  /** Not offered anew: the option comes from an older check, or the model is old. Threads that have it may go on. */
  stale: z.boolean().optional(),
  /** The concrete model that an alias runs, by which a run's recorded model finds its name. */
  runsModel: z.string().min(1).max(200).optional(),
  contextWindow: z.int().positive().nullable().optional(),
  /** The model takes images. */
  vision: z.boolean().optional(),
  price: modelPriceSchema.optional(),
});
export type LocalModelOption = z.infer<typeof localModelOptionSchema>;

/** An aggregator's key can list hundreds of models. */
export const MODEL_OPTIONS_MAX = 3_000;

export const providerDetailSchema = z.strictObject({
  provider: providerIdSchema,
  state: z.enum([
    "checking",
    "ready",
    "not-installed",
    "unsupported",
    "signed-out",
    "api-key-only",
    "not-running",
    "no-models",
    "error",
  ]),
  message,
  version: z.string().max(100).optional(),
  checkedAt: z.number().nullable(),
  recovery: z.array(providerRecoverySchema).max(6),
  /** For the person to run; the application never does. */
  command: z.string().max(200).optional(),
  billing: z.enum(["subscription", "api-key"]).optional(),
  models: z.array(localModelOptionSchema).max(MODEL_OPTIONS_MAX),
});
export type ProviderDetail = z.infer<typeof providerDetailSchema>;

export const providerStatusSchema = z.strictObject({
  state: z.enum(["ready", "signed-out", "not-installed", "error"]),
  message,
  /** The Codex version. */
  version: z.string().max(100).optional(),
  providers: z
    .strictObject({
      codex: providerDetailSchema,
      claude: providerDetailSchema,
      ollama: providerDetailSchema,
      marlow: providerDetailSchema.optional(),
      api: providerDetailSchema,
    })
    .optional(),
});
export type ProviderStatus = z.infer<typeof providerStatusSchema>;

/** The sandbox runtime: Docker and the sandbox image. */
export const runtimeStatusSchema = z.strictObject({
  state: z.enum(["ready", "docker-unavailable", "image-missing", "image-building", "error"]),
  message,
  progress: z
    .strictObject({ label: z.string().max(200), step: z.string().max(20).optional(), startedAt: z.number() })
    .optional(),
  /** After a failed image build, which no further check can clear, or where there is no Docker at all. */
  recovery: z.enum(["build-image", "install-docker"]).optional(),
});
export type RuntimeStatus = z.infer<typeof runtimeStatusSchema>;

// The usage records follow what the agents report, so they may carry more fields than are read here.

const usedPercent = z.number().min(0).max(100);
const checkedAt = z.iso.datetime();
const usageWindow = z.object({
  usedPercent,
  windowDurationMins: z.number().nullable(),
  resetsAt: z.number().nullable(),
});
const usageLimit = z.object({
  allowed: z.boolean().nullable(),
  limitReached: z.boolean().nullable(),
  primary: usageWindow.nullable(),
  secondary: usageWindow.nullable(),
});

/** What is used of a Claude subscription. */
export const subscriptionUsageSchema = z.object({
  planType: z.string().nullable().optional(),
  checkedAt,
  windows: z.array(z.object({ label: z.string(), usedPercent, resets: z.string().nullable() })),
});
export type SubscriptionUsage = z.infer<typeof subscriptionUsageSchema>;

/** What is used of a Codex subscription. */
export const codexUsageSchema = usageLimit.extend({
  checkedAt,
  planType: z.string().nullable(),
  additionalLimits: z.array(
    usageLimit.extend({ limitName: z.string(), meteredFeature: z.string(), model: z.string().nullable() }),
  ),
  resetCreditsAvailable: z.int().min(0).nullable(),
});
export type CodexUsage = z.infer<typeof codexUsageSchema>;

export const providerUsageSchema = z.union([
  z.object({ state: z.literal("unavailable"), message }),
  z.object({ state: z.literal("ready"), provider: z.literal("claude"), usage: subscriptionUsageSchema }),
  z.object({ state: z.literal("ready"), provider: z.literal("codex"), usage: codexUsageSchema }),
]);
export type ProviderUsage = z.infer<typeof providerUsageSchema>;

const agentProvider = z.enum(["codex", "claude"]);
/** With `check` the answer waits for a new look; without, it is what is known. */
const check = z.strictObject({ check: z.boolean() });

export const provider = {
  "provider.usage": operation(z.strictObject({ provider: agentProvider }), providerUsageSchema),
  "provider.status": operation(check, providerStatusSchema),
  "provider.allowApiKey": operation(z.strictObject({ provider: agentProvider, allowed: z.boolean() }), noReply),
  "provider.start": operation(z.strictObject({ provider: z.literal("ollama") }), noReply),
  "runtime.status": operation(check, runtimeStatusSchema),
  "runtime.prepareImage": operation(noRequest, noReply),
};
