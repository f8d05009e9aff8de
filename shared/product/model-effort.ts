import { z } from "zod";

/** "auto" leaves the effort to the provider; "ultracode" is Claude Code's highest effort with its own workflows. */
export const REASONING_LEVELS = ["auto", "off", "minimal", "low", "medium", "high", "maximum", "ultracode"] as const;
export const reasoningLevelSchema = z.enum(REASONING_LEVELS);
export type ReasoningLevel = z.infer<typeof reasoningLevelSchema>;

export const MODEL_SPEEDS = ["standard", "fast"] as const;
export const modelSpeedSchema = z.enum(MODEL_SPEEDS);
export type ModelSpeed = z.infer<typeof modelSpeedSchema>;

const ONLY_AUTO = "Auto must be the only level";
const onlyAutoSchema = z.tuple([z.literal("auto", ONLY_AUTO)], ONLY_AUTO);

/** What is known of a model's reasoning, and who says so. */
export const reasoningCapabilitySchema = z.discriminatedUnion("status", [
  z.object({
    status: z.literal("unsupported"),
    levels: onlyAutoSchema,
    source: z.enum(["public-catalog", "curated", "unknown"]),
  }),
  z.object({
    status: z.literal("unknown"),
    reasoningCapable: z.literal(true),
    levels: onlyAutoSchema,
    source: z.enum(["public-catalog", "endpoint", "unknown"]),
  }),
  z.object({
    status: z.literal("supported"),
    control: z.enum(["effort", "adaptive-effort", "token-budget", "thinking-level", "boolean"]),
    levels: z.array(reasoningLevelSchema).min(2),
    source: z.enum(["curated", "provider-catalog", "organization-override"]),
  }),
]);
export type ReasoningCapability = z.infer<typeof reasoningCapabilitySchema>;
