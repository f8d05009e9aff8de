/*
 * Tells from the provider and model id alone whether a faster run can be had. selectModel goes by
 * `supported` and puts the speed back to standard where it is false.
 */
import { isAtLeastVersion, readClaudeModelId } from "#lib/reasoning/claude-model-id.ts";

/** Whether a provider works faster on a model for more money, and what it calls that. */
export type SpeedCapability =
  { supported: true; providerLabel: string; reason?: string } | { supported: false; reason?: string };

export function fastModeAvailability({ provider, modelId }: { provider: string; modelId: string }): SpeedCapability {
  switch (provider.toLowerCase()) {
    case "anthropic": {
      const claude = readClaudeModelId(modelId);
      // Opus 4.8 and 5 pass; Opus 4.7 and every other family do not.
      return claude?.family === "opus" && isAtLeastVersion(claude, 4, 8)
        ? { supported: true, providerLabel: "Anthropic Fast mode" }
        : { supported: false, reason: "Fast mode is not available for this Claude model." };
    }
    // The model id is not looked at here, and `reason` states a condition although the answer is
    // yes.
    case "openai":
      return {
        supported: true,
        providerLabel: "OpenAI priority processing",
        reason: "Priority processing requires an eligible OpenAI API account.",
      };
    default:
      return { supported: false, reason: "Fast processing is not available for this provider." };
  }
}
