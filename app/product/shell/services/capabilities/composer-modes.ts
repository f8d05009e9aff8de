import { computed } from "vue";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import type { ThreadModeSetting } from "#shared/product/thread-vocabulary.ts";
import { type Availability, READY } from "../../base/status/availability.ts";
import { createModelOptions } from "../providers/model-options.ts";
import { createProviderSources, type ProviderSources } from "../providers/provider-sources.ts";
import { createClassifierCheck } from "./classifier-check.ts";
import { type CommandScope, listSlashCommands } from "./slash-commands.ts";

export type ModeOption = { value: ThreadModeSetting; label: string; availability: Availability };

/** What one composer offers to choose from. */
export function createComposerModes({
  bridge,
  sources = createProviderSources(bridge),
}: {
  bridge: WindowBridge;
  sources?: ProviderSources | undefined;
}) {
  void sources.loadClassifier();
  const auto = createClassifierCheck(sources);
  return {
    models: createModelOptions(sources),
    options: {
      modes: computed((): ModeOption[] => [
        { value: "auto", label: "Auto", availability: auto.value },
        { value: "asking", label: "Ask", availability: READY },
        { value: "planning", label: "Plan", availability: READY },
        { value: "implementing", label: "Implement", availability: READY },
      ]),
      /** The commands that the person and the project at hand add to the built-in ones. */
      slashCommands: (scope?: CommandScope, options?: { signal?: AbortSignal | undefined }) =>
        listSlashCommands(bridge, scope, options),
      /** Every file: source files often have no type that a browser knows. The controller says which it can't take. */
      attachments: { accept: "" },
    },
    /** Holds nothing that has to end: the sources outlive every composer. */
    dispose(): void {},
  };
}
