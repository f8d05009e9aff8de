import type { ProviderModel, ProviderRuntime } from "./provider-module.ts";

/** With less context than this an agent's instructions alone fill a model. In tokens. */
export const MIN_LOCAL_CONTEXT = 32_768;

/** What a run on a local server's models needs to know of them. */
export function localModels(usable: readonly ProviderModel[]): NonNullable<ProviderRuntime["localModels"]> {
  return Object.fromEntries(
    usable.map(({ modelId, contextWindow, vision }) => [
      modelId,
      { contextWindow: contextWindow!, vision: vision === true },
    ]),
  );
}
