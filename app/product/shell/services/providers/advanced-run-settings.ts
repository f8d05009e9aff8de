/*
 * Tells a composer which advanced run settings it can offer: the models, the work styles that the
 * lead model rules out, and whether recordings can have a voice. The voice flag is shared by the
 * whole service and read once on creation, then again with each `load`. Models and work styles are
 * computed when asked for, so they follow the provider sources and the current lead.
 */
import { type ComputedRef, computed, ref } from "vue";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import { runEngineFamily } from "#shared/engines/engine-id.ts";
import type { Provider } from "#shared/engines/provider-catalog.ts";
import type { ThreadRunSettings } from "#shared/product/run-settings.ts";
import { callOperation } from "../../base/call-operation.ts";
import { createModelOptions, type ModelOption } from "./model-options.ts";
import type { ProviderSources } from "./provider-sources.ts";

export type WorkStyle = NonNullable<ThreadRunSettings["orchestration"]>["strategy"];

export type RunSettingsOption = Pick<
  ModelOption,
  "value" | "label" | "description" | "subscription" | "provider" | "modelId"
> & { searchable: string };

/** What a composer's advanced run settings offer on this device. */
export function createAdvancedRunSettingsService(sources: ProviderSources, bridge: WindowBridge) {
  // One set of model options serves every `open`.
  const models = createModelOptions(sources);
  const recordings = ref(false);

  async function readCredentials(): Promise<void> {
    try {
      const isForVoices = ({ provider }: { provider: Provider }) => provider === "elevenlabs";
      const isSaved = (await callOperation(bridge, "aiCredentials.list")).some(isForVoices);
      // The variables are asked for only when no saved key was found. That list may be null, hence
      // the optional call, and a variable that is listed but not set does not count.
      const variable = isSaved ? null : (await callOperation(bridge, "aiCredentials.variables"))?.find(isForVoices);
      recordings.value = isSaved || variable?.isSet === true;
    } catch {
      // Whether recordings get a voice stays as it was known.
    }
  }
  // Not awaited: `recordings` stays false until the answer is in, and failures are caught inside.
  void readCredentials();

  return {
    /** `recordings`: a key for spoken narration is there. */
    support: computed(() => ({ runtimes: false, personalVoice: false, recordings: recordings.value })),

    open({ leadModelId }: { leadModelId: () => string | null }) {
      const options: ComputedRef<RunSettingsOption[]> = computed(() => models.options().value.map(toRunSettingsOption));
      return {
        modelOptions: options,
        agentOptions: options,
        advancedWorkStyles: true,
        advancedWorkStylesStatus: "ready",
        guideOptions: [],
        reviewDefaults: [],
        unavailableWorkStyles: computed(() => unavailableWorkStyles(leadModelId())),
        // Both reads run side by side, and a failed key read does not reject this.
        load: async () => {
          await Promise.all([readCredentials(), sources.loadProviders()]);
        },
      };
    },
  };
}

/** Only the command-line agents lead a team of workers, and no run here is reviewed by a guide. */
function unavailableWorkStyles(leadModelId: string | null): WorkStyle[] {
  // Without a lead model nothing but "guide" is ruled out. "codex:one" gives the same, while
  // "api:vercel/one" loses all three styles.
  const leadsTeams = !leadModelId || ["codex", "claude-code"].includes(runEngineFamily(leadModelId));
  return leadsTeams ? ["guide"] : ["orchestrated", "delegated", "guide"];
}

function toRunSettingsOption(option: ModelOption): RunSettingsOption {
  // An empty description or subscription is left out as a key, not passed on as undefined.
  const { value, label, description, subscription, searchText, provider, modelId } = option;
  return {
    value,
    label,
    ...(description && { description }),
    ...(subscription && { subscription }),
    searchable: searchText,
    provider,
    modelId,
  };
}
