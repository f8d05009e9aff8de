/*
 * Describes a thread's run settings as a zod schema and answers questions about them. Stored data
 * enters through the parser, which fills in the orchestration defaults or gives up on the entire
 * record. The other functions also take settings without those defaults, so they apply the same
 * constants again. The default check builds on the reviewer override and the narration check; a
 * field added to the schema needs a place there too, or a thread that set just this field would
 * look unchanged.
 */
import { z } from "zod";
import { type ModelSpeed, modelSpeedSchema, type ReasoningLevel, reasoningLevelSchema } from "./model-effort.ts";
import {
  DEFAULT_NARRATION_TONE,
  DEFAULT_NARRATION_VOICE,
  narrationToneSchema,
  narrationVoiceSettingSchema,
} from "./narration.ts";

/** How much the agent says. Every level still reports consequential findings and blockers. */
export const BREVITY_LEVELS = ["terse", "standard", "detailed"] as const;
export const brevitySchema = z.enum(BREVITY_LEVELS);
export type Brevity = z.infer<typeof brevitySchema>;
export const DEFAULT_BREVITY = "standard" satisfies Brevity;

/**
 * The slugs must match the keys in `forEachPool`, since overrides are looked up by slug.
 */
export const CODE_REVIEW_MODEL_POOL_SLUGS = ["reviewer", "explorer", "review_verifier"] as const;
export type CodeReviewModelPoolSlug = (typeof CODE_REVIEW_MODEL_POOL_SLUGS)[number];

export const AGENT_TEAM_ROLES = ["implementer", "explorer", "verifier"] as const;
export type AgentTeamRole = (typeof AGENT_TEAM_ROLES)[number];

const DEFAULT_STRATEGY = "direct";
const DEFAULT_PARALLEL_IMPLEMENTERS = 3;

const textSetting = z.string().nullish();
const reasoningSetting = reasoningLevelSchema.nullish();
const speedSetting = modelSpeedSchema.nullish();
const switchSetting = z.boolean().nullish();

/**
 * The group may be missing as a whole, and with a nullish setting each pool in it may be missing
 * too.
 */
function forEachPool<Setting extends z.ZodType>(setting: Setting) {
  return z.object({ reviewer: setting, explorer: setting, review_verifier: setting }).nullish();
}

function forEachRole<Setting extends z.ZodType>(setting: Setting) {
  return z.object({ implementer: setting, explorer: setting, verifier: setting }).nullish();
}

/**
 * The transforms run just when an orchestration object is present: `{}` gains "direct" and 3,
 * while an absent orchestration stays absent.
 */
const orchestrationSchema = z.object({
  strategy: z
    .enum(["direct", "orchestrated", "delegated", "guide"])
    .nullish()
    .transform((strategy) => strategy ?? DEFAULT_STRATEGY),
  maxParallelImplementers: z
    .int()
    .min(1)
    .max(5)
    .nullish()
    .transform((count) => count ?? DEFAULT_PARALLEL_IMPLEMENTERS),
  roleModels: forEachRole(textSetting),
  roleReasoning: forEachRole(reasoningSetting),
  roleSpeed: forEachRole(speedSetting),
  guideModel: textSetting,
  guideReasoning: reasoningSetting,
  guideSpeed: speedSetting,
  delegateModel: textSetting,
  delegateReasoning: reasoningSetting,
  delegateSpeed: speedSetting,
});

/**
 * `enabled` is the one required field, so an advisor object without it makes the whole record
 * unreadable.
 */
const advisorSchema = z.object({
  enabled: z.boolean(),
  inspectCode: switchSetting,
  modelId: textSetting,
  reasoningLevel: reasoningSetting,
  speed: speedSetting,
});

/** How a thread's runs are organised, reviewed, advised and narrated. A field that is absent or null is not set. */
export const threadRunSettingsSchema = z.object({
  orchestration: orchestrationSchema.nullish(),
  /** The single reviewer pin of older records; new ones pin `codeReviewModels.reviewer`. */
  reviewerModelId: textSetting,
  codeReviewModels: forEachPool(textSetting),
  codeReviewReasoning: forEachPool(reasoningSetting),
  codeReviewSpeed: forEachPool(speedSetting),
  advisor: advisorSchema.nullish(),
  brevity: brevitySchema.nullish(),
  narrateRecordings: switchSetting,
  narrationVoice: narrationVoiceSettingSchema,
  usePersonalVoice: switchSetting,
  narrationTone: narrationToneSchema.nullish(),
});
export type ThreadRunSettings = z.infer<typeof threadRunSettingsSchema>;
/** The record as a person's choices build it, before its defaults are filled in. */
export type ThreadRunSettingsInput = z.input<typeof threadRunSettingsSchema>;

type Settings = ThreadRunSettingsInput | null | undefined;

/** Reads stored settings. What no longer fits the record counts as default settings. */
export function parseThreadRunSettings(raw: unknown): ThreadRunSettings | null {
  // A failed parse has no data and so becomes null, which the functions below take as nothing set.
  return threadRunSettingsSchema.safeParse(raw).data ?? null;
}

export function getCodeReviewModelOverride(settings: Settings, pool: CodeReviewModelPoolSlug): string | null {
  const olderPin = pool === "reviewer" ? settings?.reviewerModelId : null;
  // `||` rather than `??` lets an empty string count as no pin: with `reviewerModelId` "x" and an
  // empty reviewer entry, the result is "x".
  return settings?.codeReviewModels?.[pool] || olderPin || null;
}

/** Whether the person chose anything about narration, even if the choice equals what happens anyway. */
export function isNarrationCustomized(settings: Settings): boolean {
  if (!settings) return false;
  // For the two switches a stored false counts as a choice, hence the type test. Voice and tone
  // count when they differ from their defaults, so "natural" reads the same as unset.
  return (
    typeof settings.usePersonalVoice === "boolean" ||
    typeof settings.narrateRecordings === "boolean" ||
    (settings.narrationVoice ?? DEFAULT_NARRATION_VOICE) !== DEFAULT_NARRATION_VOICE ||
    (settings.narrationTone ?? DEFAULT_NARRATION_TONE) !== DEFAULT_NARRATION_TONE
  );
}

/** Whether the settings change nothing, so that a thread need not hold them. */
export function isDefaultRunSettings(settings: Settings): boolean {
  if (!settings) return true;
  const { orchestration, advisor } = settings;
  // Gathers the places where a model, reasoning level or speed can be set, so that one rule judges
  // them all. The review pools go through the override function, which makes an older reviewer pin
  // count as well.
  const modelChoices: ModelChoice[] = [
    ...CODE_REVIEW_MODEL_POOL_SLUGS.map(
      (pool): ModelChoice => [
        getCodeReviewModelOverride(settings, pool),
        settings.codeReviewReasoning?.[pool],
        settings.codeReviewSpeed?.[pool],
      ],
    ),
    ...AGENT_TEAM_ROLES.map(
      (role): ModelChoice => [
        orchestration?.roleModels?.[role],
        orchestration?.roleReasoning?.[role],
        orchestration?.roleSpeed?.[role],
      ],
    ),
    [orchestration?.guideModel, orchestration?.guideReasoning, orchestration?.guideSpeed],
    [orchestration?.delegateModel, orchestration?.delegateReasoning, orchestration?.delegateSpeed],
    [advisor?.modelId, advisor?.reasoningLevel, advisor?.speed],
  ];
  // A single departure is enough to make the settings worth keeping. `inspectCode` is tested apart
  // from `enabled`, so a disabled advisor keeps that choice. Unparsed settings may lack strategy
  // and count, hence the defaults here.
  return !(
    modelChoices.some(choosesModel) ||
    advisor?.enabled ||
    advisor?.inspectCode ||
    (orchestration?.strategy ?? DEFAULT_STRATEGY) !== DEFAULT_STRATEGY ||
    (orchestration?.maxParallelImplementers ?? DEFAULT_PARALLEL_IMPLEMENTERS) !== DEFAULT_PARALLEL_IMPLEMENTERS ||
    (settings.brevity ?? DEFAULT_BREVITY) !== DEFAULT_BREVITY ||
    isNarrationCustomized(settings)
  );
}

type ModelChoice = [
  model: string | null | undefined,
  reasoning: ReasoningLevel | null | undefined,
  speed: ModelSpeed | null | undefined,
];

/**
 * "auto" and "standard" mean the same as unset, and an empty model name is no choice. Reasoning
 * "off" does count, as it differs from "auto".
 */
function choosesModel([model, reasoning, speed]: ModelChoice): boolean {
  return Boolean(model) || (reasoning ?? "auto") !== "auto" || (speed ?? "standard") !== "standard";
}
