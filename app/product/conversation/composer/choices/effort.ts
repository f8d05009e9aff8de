import { localLeadReasoning } from "#lib/reasoning/local-lead-reasoning.ts";
import type { ModelSpeed, ReasoningCapability, ReasoningLevel } from "#shared/product/model-effort.ts";
import type { ManualModelSelection, ModelSelection } from "#shared/product/model-selection.ts";
import type { ModelOption } from "../../../shell/services/providers/model-options.ts";
import { fastModeAvailability } from "./fast-mode.ts";

export const REASONING_LABELS: Record<ReasoningLevel, string> = {
  auto: "Auto",
  off: "Off",
  minimal: "Minimal",
  low: "Low",
  medium: "Medium",
  high: "High",
  maximum: "Maximum",
  ultracode: "Ultracode",
};

const UNKNOWN: ReasoningCapability = { status: "unknown", reasoningCapable: true, levels: ["auto"], source: "unknown" };

/** How hard a run can ask a model to think. What no run would pass on is no choice: there the provider decides. */
export function reasoningOf(option: Pick<ModelOption, "value" | "reasoningCapability"> | null): ReasoningCapability {
  const capability = option?.reasoningCapability ?? UNKNOWN;
  if (!option || capability.status !== "supported") return capability;
  const isPassedOn = (reasoningLevel: ReasoningLevel) =>
    localLeadReasoning({ engineId: option.value, reasoningLevel }).resolution === "explicit";
  const levels = capability.levels.filter(isPassedOn);
  return levels.length > 0 ? { ...capability, levels: ["auto", ...levels] } : UNKNOWN;
}

/** A model with the effort and speed that were chosen before, as far as it knows them. */
export function selectModel(option: ModelOption, before: ModelSelection): ManualModelSelection {
  const { reasoningLevel = "auto", speed = "standard" } = before;
  const levels: readonly ReasoningLevel[] = reasoningOf(option).levels;
  return withEffort(
    { kind: "model", engineId: option.value },
    {
      reasoningLevel: levels.includes(reasoningLevel) ? reasoningLevel : "auto",
      speed: fastModeAvailability(option).supported ? speed : "standard",
    },
  );
}

/** What is left to the provider is not said. */
export function withEffort(
  { kind, engineId }: Pick<ManualModelSelection, "kind" | "engineId">,
  { reasoningLevel, speed }: { reasoningLevel: ReasoningLevel; speed: ModelSpeed },
): ManualModelSelection {
  return {
    kind,
    engineId,
    ...(reasoningLevel !== "auto" && { reasoningLevel }),
    ...(speed !== "standard" && { speed }),
  };
}

/** "Claude Opus 5 · High · Fast": the model with everything that was chosen for it. */
export function modelStatus(selection: ModelSelection, labelOf: (engineId: string) => string | null): string {
  if (selection.kind !== "model") return "Choose a model";
  const { engineId, reasoningLevel = "auto", speed } = selection;
  const name = modelName(engineId, labelOf(engineId));
  return [name, REASONING_LABELS[reasoningLevel], ...(speed === "fast" ? ["Fast"] : [])].join(" · ");
}

/** A model's label without its provider before it and without remarks behind it. */
export function modelName(engineId: string, label: string | null): string {
  if (!label) return engineId.split("/").at(-1)!;
  return label.replace(/^[^:·]+?(?::| ·) /, "").replace(/ \([^()]*\)$/, "");
}
