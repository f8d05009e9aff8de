import type { ReasoningCapability, ReasoningLevel } from "#shared/product/model-effort.ts";
import { reasoningCapabilitySchema } from "#shared/product/model-effort.ts";
import { readClaudeModelId } from "./claude-model-id.ts";
import { knownLevels } from "./reasoning-levels.ts";

export type ReasoningModel = {
  /** An API provider, "codex", "claude-code", or "custom-openai" for a local server. */
  provider: string;
  modelId: string;
  metadata?: {
    /** What the public catalog says. */
    capabilities?: { reasoning?: boolean; input?: object };
    /** The efforts that Claude Code reported for this model. */
    claudeCodeEfforts?: readonly string[];
    reasoningCapability?: unknown;
  };
};

/** The order of Claude Code's efforts, each with its level here. */
const CLAUDE_CODE_LEVELS: readonly (readonly [string, ReasoningLevel])[] = [
  ["low", "low"],
  ["medium", "medium"],
  ["high", "high"],
  ["max", "maximum"],
];

/** Which reasoning levels a model takes. One of which nothing is known is left to its provider. */
export function reasoningCapabilityForModel({ provider, modelId, metadata }: ReasoningModel): ReasoningCapability {
  if (provider === "claude-code") return supported("effort", claudeCodeLevels(modelId, metadata?.claudeCodeEfforts));
  const known = knownLevels({ provider, modelId });
  if (known) return supported(known.control, known.levels);
  const embedded = reasoningCapabilitySchema.safeParse(metadata?.reasoningCapability);
  if (embedded.success) return embedded.data;
  const reasons = metadata?.capabilities?.reasoning;
  if (reasons === false) return { status: "unsupported", levels: ["auto"], source: "public-catalog" };
  return {
    status: "unknown",
    reasoningCapable: true,
    levels: ["auto"],
    source: reasons === undefined ? "unknown" : "public-catalog",
  };
}

function supported(
  control: Extract<ReasoningCapability, { status: "supported" }>["control"],
  levels: readonly ReasoningLevel[],
): ReasoningCapability {
  if (levels.length === 0) return { status: "unsupported", levels: ["auto"], source: "curated" };
  return { status: "supported", control, levels: ["auto", ...levels], source: "curated" };
}

function claudeCodeLevels(model: string, efforts?: readonly string[]): ReasoningLevel[] {
  const levels = CLAUDE_CODE_LEVELS.filter(([effort]) => efforts?.includes(effort) ?? true).map(([, level]) => level);
  // With its own workflows Claude Code works at the extra-high effort.
  const family = readClaudeModelId(model)?.family;
  const hasWorkflows = family === "opus" || family === "sonnet" || family === "fable" || efforts?.includes("xhigh");
  return hasWorkflows ? [...levels, "ultracode"] : levels;
}
