import type { ThreadRunSettings } from "#shared/product/run-settings.ts";
import { DEFAULT_BREVITY } from "#shared/product/run-settings.ts";
import { text } from "./texts.ts";

type Settings = ThreadRunSettings | null | undefined;

/** How the engine of a run is told to organise it. "enforced": its runtime sees to it that a team is used. */
export type OrchestrationRuntime = "enforced" | "advisory";

/** The parallel implementers of a run without a team, when one is started all the same. */
const DIRECT_PARALLEL_IMPLEMENTERS = 2;

export const runBrevity = (settings: Settings) => settings?.brevity ?? DEFAULT_BREVITY;
export const isOrchestratedRun = (settings: Settings) => strategy(settings) === "orchestrated";
export const isDelegatedRun = (settings: Settings) => strategy(settings) === "delegated";

/** The strategy in the engine's words; none for a direct run. */
export function engineOrchestrationStrategy(settings: Settings): "balanced" | "delegated" | "guide" | undefined {
  const chosen = strategy(settings);
  if (chosen === "direct") return undefined;
  return chosen === "orchestrated" ? "balanced" : chosen;
}

export function engineMaxParallelImplementers(settings: Settings): number {
  const { orchestration } = settings ?? {};
  return orchestration && orchestration.strategy !== "direct"
    ? orchestration.maxParallelImplementers
    : DIRECT_PARALLEL_IMPLEMENTERS;
}

export function orchestratedRunNote(runtime: OrchestrationRuntime): string {
  return text("orchestrated-run-note", {
    opening: text(`orchestrated-${runtime}-opening`),
    closing: text(`orchestrated-${runtime}-closing`),
  });
}

export const DELEGATED_RUN_NOTE = text("delegated-run-note");

function strategy(settings: Settings) {
  return settings?.orchestration?.strategy ?? "direct";
}
