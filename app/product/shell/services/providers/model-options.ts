import { type ComputedRef, computed } from "vue";
import type { LocalModelOption, ModelPrice, ProviderDetail } from "#ipc/provider.ts";
import { type ReasoningCapability, reasoningCapabilitySchema } from "#shared/product/model-effort.ts";
import type { ManualModelSelection, ModelSelection } from "#shared/product/model-selection.ts";
import type { Availability } from "../../base/status/availability.ts";
import { engineLabel, parseEngineModel, plainModelName } from "./engine-model.ts";
import type { ProviderSources } from "./provider-sources.ts";

/** A model as the pickers draw it. */
export type ModelOption = {
  /** The engine id. */
  value: string;
  label: string;
  description?: string;
  /** The subscription that pays for it. */
  subscription?: string;
  /** In lower case. */
  searchText: string;
  provider: string;
  modelId: string;
  reasoningCapability?: ReasoningCapability;
  price?: ModelPrice;
  /** Whether it takes images, where that is known. */
  vision?: boolean;
  billing?: "subscription" | "api-key";
  order: number;
  groupLabel?: LocalModelOption["groupLabel"];
  availability: Availability;
};

const collator = new Intl.Collator();

/** In the order of the pickers. */
export function byModelOrder(one: Pick<ModelOption, "order" | "label">, other: Pick<ModelOption, "order" | "label">) {
  return one.order - other.order || collator.compare(one.label, other.label);
}

/** The models that the device can use, and names and availabilities for those that it can't. */
export function createModelOptions(sources: ProviderSources) {
  const details = computed(() => sources.providers.value.value ?? []);
  const options = computed(() =>
    details.value
      .flatMap((detail) => detail.models.filter(({ stale }) => !stale).map((model) => toOption(model, detail)))
      .sort(byModelOrder),
  );

  /** The labels of listed models, under every name that a run may have recorded. */
  const labels = computed(() => {
    const models = details.value.flatMap((detail) => detail.models);
    const names = [
      ...models.map(({ value, label }) => [value, label]),
      ...models.map(({ modelId, label }) => [modelId, label]),
      ...models
        .filter(({ provider }) => provider === "custom-openai")
        .map(({ modelId, label }) => [`custom-openai/${modelId}`, label]),
    ] as [string, string][];
    const running = models.flatMap(({ runsModel, label }): [string, string][] =>
      runsModel ? [[plainModelName(runsModel), label]] : [],
    );
    // A map keeps the last of equal keys, and the first has to win.
    return { named: new Map(names.reverse()), running: new Map(running.reverse()) };
  });

  const resolved = new Map<string, ComputedRef<ModelOption | null>>();

  function toOption(model: LocalModelOption, detail: ProviderDetail): ModelOption {
    const { value, label, subscription, searchText, provider, modelId, price, order, groupLabel, availability } = model;
    const description = availability.state === "unavailable" ? availability.message : model.description;
    const reasoning = reasoningCapabilitySchema.safeParse(model.reasoningCapability).data;
    const billing = detail.provider === "api" ? "api-key" : detail.billing;
    return {
      value,
      label,
      ...(description && { description }),
      ...(subscription && { subscription }),
      searchText: searchText.toLowerCase(),
      provider,
      modelId,
      ...(reasoning && { reasoningCapability: reasoning }),
      ...(price && { price }),
      ...(model.vision !== undefined && { vision: model.vision }),
      ...(billing && { billing }),
      order,
      groupLabel,
      availability: sources.availability(availability),
    };
  }

  function findOption(engineId: string): ModelOption | null {
    for (const detail of details.value) {
      const model = detail.models.find(({ value }) => value === engineId);
      if (model) return toOption(model, detail);
    }
    const parsed = parseEngineModel(engineId);
    if (!parsed) return null;
    const { label, modelId } = parsed;
    return {
      value: engineId,
      ...parsed,
      searchText: `${label} ${modelId}`.toLowerCase(),
      order: Number.MAX_SAFE_INTEGER,
      availability: unlistedAvailability(label),
    };
  }

  function unlistedAvailability(label: string): Availability {
    const { state, value } = sources.providers.value;
    if (state === "loading" && !value) {
      return { state: "loading", message: "Checking this model…" };
    }
    return {
      state: "unavailable",
      reason: "setup-required",
      message: `${label} is not available on this Mac right now.`,
      recovery: sources.recoveryFor("check"),
    };
  }

  /** The model with this engine id, listed or not; null for an id that names none. */
  function resolve(engineId: string): ComputedRef<ModelOption | null> {
    const known = resolved.get(engineId) ?? computed(() => findOption(engineId));
    resolved.set(engineId, known);
    return known;
  }

  function label(engineId: string): string | null {
    // Labels are asked for while a page renders, which must not change what it reads.
    queueMicrotask(() => void sources.loadProviders());
    const { named, running } = labels.value;
    return named.get(engineId) ?? running.get(plainModelName(engineId)) ?? engineLabel(engineId);
  }

  return {
    /** The models to choose from, the same in every scope of this device. */
    options(): ComputedRef<ModelOption[]> {
      void sources.loadProviders();
      return options;
    },
    status: computed(() => sources.providers.value.state),
    /** This device has no router that picks a model for each prompt. */
    automatic: null,

    load: () => Promise.all([sources.loadProviders(), sources.loadClassifier()]),
    refresh: sources.recheck,

    label,
    /** Names models for a page: an id without a label stands for itself, an empty one for nothing. */
    openLabels() {
      void sources.loadProviders();
      return { label: (engineId: string) => (engineId ? (label(engineId) ?? engineId) : null) };
    },
    resolve,
    /** The availability of the model that a selection names, if it names one. */
    modelAvailability(selection: ModelSelection): Availability | null {
      return selection.kind === "model" ? (resolve(selection.engineId).value?.availability ?? null) : null;
    },

    /** The first model that is ready, or null. */
    async defaultManualSelection({ signal }: { signal?: AbortSignal | undefined } = {}) {
      await sources.ensureProviders();
      if (signal?.aborted) return null;
      const first = options.value.find(({ availability }) => availability.state === "ready");
      return first ? ({ kind: "model", engineId: first.value } satisfies ManualModelSelection) : null;
    },
  };
}

/** A concrete model for a selection that names none: the first that is ready, with the effort and speed asked for. */
export async function resolveAutomaticSelection(
  sources: ProviderSources,
  selection: ModelSelection,
): Promise<ManualModelSelection | null> {
  if (selection.kind === "model") return selection;
  await sources.ensureProviders();
  const [first] = (sources.providers.value.value ?? [])
    .flatMap(({ models }) => models)
    .filter(({ stale, availability }) => !stale && availability.state === "ready")
    .sort(byModelOrder);
  if (!first) return null;
  const { reasoningLevel, speed } = selection;
  return {
    kind: "model",
    engineId: first.value,
    ...(reasoningLevel && { reasoningLevel }),
    ...(speed && { speed }),
  };
}
