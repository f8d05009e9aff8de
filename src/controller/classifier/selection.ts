/*
 * Decides which model answers classification questions and reports that decision with the
 * alternatives. One pool in the settings holds the choice, marked as made by a person or by
 * default. `status` and `target` both read it and share the same fallback, and either of them may
 * store a first default when nothing is stored yet. `select` accepts only a model that is ready
 * now. The functions below the class keep no state and work on provider statuses that the class
 * has fetched.
 */
import { z } from "zod";
import type { ClassifierStatus } from "#ipc/classifier.ts";
import type { LocalModelOption, ModelAvailability, ProviderDetail } from "#ipc/provider.ts";
import { PROVIDER_IDS, type ProviderId, providerOfEngine } from "#shared/engines/engine-id.ts";
import { Refusal } from "#shared/refusal.ts";
import type { ProviderRegistry } from "../providers/registry.ts";
import type { Settings } from "../storage/settings.ts";
import { type ModelTarget, type ReasoningChoice, reasoningLevelFor } from "./model-target.ts";
import { classifierCanCall } from "./transports/api-models.ts";

const CLASSIFICATION_POOL_KEY = "model-pools.classification";

/**
 * Only the first entry counts: further ones may have any shape, while an empty list fails the
 * parse and reads as no choice. An unknown reasoning level becomes undefined and a missing or
 * unknown selectedBy becomes default, so neither discards the stored model.
 */
const poolSchema = z.object({
  entries: z.tuple(
    [z.object({ aiModelId: z.string(), reasoningLevel: z.enum(["low", "auto"]).optional().catch(undefined) })],
    z.unknown(),
  ),
  selectedBy: z.enum(["default", "person"]).catch("default"),
});

type Choice = {
  engineId: string;
  provider: ProviderId;
  reasoningLevel: ReasoningChoice;
  selectedBy: "default" | "person";
};

export type TargetAnswer =
  | { ok: true; target: ModelTarget }
  | { ok: false; failureReason: "missing_models" | "classifier_unavailable"; message: string };

/** Declines a model that cannot answer questions now. */
export class ClassifierChoiceRefused extends Refusal {}

type ClassifierSelectionOptions = {
  registry: Pick<ProviderRegistry, "gate" | "status">;
  settings: Pick<Settings, "get" | "set">;
};

/** Knows which model answers the application's own questions: the person's choice, or the first that costs nothing more. */
export class ClassifierSelection {
  readonly #registry: ClassifierSelectionOptions["registry"];
  readonly #settings: ClassifierSelectionOptions["settings"];

  constructor({ registry, settings }: ClassifierSelectionOptions) {
    this.#registry = registry;
    this.#settings = settings;
  }

  /** The choice, whether it can be used now, and what the person can choose instead. */
  async status({ check }: { check: boolean }): Promise<ClassifierStatus> {
    const statuses = await this.#statuses(check);
    const choice = this.#usable(statuses);
    const options = statuses.flatMap((status) => {
      const ready = readyModels(status);
      const recommended = recommendedModel(status.provider, ready);
      return ready.map((option) => ({
        engineId: option.value,
        provider: status.provider,
        modelId: option.modelId,
        label: option.label,
        groupLabel: option.groupLabel,
        recommended: option === recommended,
      }));
    });
    if (!choice) return { selection: null, availability: whyNoChoice(statuses, options.length > 0), options };
    const status = statuses.find(({ provider }) => provider === choice.provider)!;
    return { selection: selectionOf(choice, status), availability: availabilityOf(status, choice.engineId), options };
  }

  /** Stores the person's choice. */
  async select(engineId: string): Promise<ClassifierStatus> {
    const provider = providerOfEngine(engineId);
    if (!provider) throw new ClassifierChoiceRefused("This model is not available in Tarnwick.");
    const ready = readyModels(await this.#registry.status(provider));
    // Checked before anything is stored, so a refused model leaves the earlier choice in place.
    if (!ready.some(({ value }) => value === engineId))
      throw new ClassifierChoiceRefused("That model is not ready on this Mac. Check again, or pick another model.");
    this.#store(engineId, provider, "person");
    return this.status({ check: false });
  }

  /**
   * The model to ask about a run on that engine, or why there is none. What a local model works on stays on this machine,
   * unless the person chose who helps.
   */
  async target(runEngineId: string | undefined): Promise<TargetAnswer> {
    const stored = this.#stored();
    const provider = runEngineId === undefined ? null : providerOfEngine(runEngineId);
    const isChosen = stored?.selectedBy === "person";
    // Without a person's choice, a run on Ollama or Marlow is judged by its own model, and a
    // failed gate is returned as it is instead of trying another provider.
    if (!isChosen && (provider === "ollama" || provider === "marlow"))
      return this.#gated({ engineId: runEngineId!, reasoningLevel: reasoningLevelFor(provider) });
    const answer = stored && (await this.#gated(stored));
    if (answer && (answer.ok || isChosen)) return answer;
    const choice = this.#usable(await this.#statuses(false));
    if (!choice) return { ok: false, failureReason: "missing_models", message: "No classifier model is selected." };
    // When the search ends at the stored model again, the gate has already refused it, so that
    // answer is given back without asking twice.
    return choice.engineId === stored?.engineId && answer ? answer : this.#gated(choice);
  }

  async #gated({ engineId, reasoningLevel }: Pick<Choice, "engineId" | "reasoningLevel">): Promise<TargetAnswer> {
    const gate = await this.#registry.gate(engineId);
    if (!gate.ok) return { ok: false, failureReason: "classifier_unavailable", message: gate.message };
    const { provider, option, runtime } = gate;
    return { ok: true, target: { provider, option, runtime, engineId, reasoningLevel } };
  }

  /**
   * A provider that is still checking is asked once more with a check, to get a result rather than
   * a passing state. The providers are asked at the same time, but the results keep the order of
   * PROVIDER_IDS, which decides whose model firstGoodModel finds first.
   */
  #statuses(check: boolean): Promise<ProviderDetail[]> {
    return Promise.all(
      PROVIDER_IDS.map(async (id) => {
        const status = await this.#registry.status(id, { check });
        return status.state === "checking" ? this.#registry.status(id, { check: true }) : status;
      }),
    );
  }

  /** The choice. While one that nobody made can't be used, another model stands in for it. */
  #usable(statuses: readonly ProviderDetail[]): Choice | null {
    const stored = this.#stored();
    if (stored?.selectedBy === "person") return stored;
    const status = statuses.find(({ provider }) => provider === stored?.provider);
    // Loading counts as usable, so a default is not swapped for another model while its provider
    // is still checking.
    if (stored && status && availabilityOf(status, stored.engineId).state !== "unavailable") return stored;
    const found = firstGoodModel(statuses);
    if (!found) return stored;
    const { engineId, provider } = found;
    if (!stored) return this.#store(engineId, provider, "default");
    return { engineId, provider, reasoningLevel: reasoningLevelFor(provider), selectedBy: "default" };
  }

  #stored(): Choice | null {
    const pool = poolSchema.safeParse(this.#settings.get(CLASSIFICATION_POOL_KEY)).data;
    if (!pool) return null;
    const { aiModelId: engineId, reasoningLevel } = pool.entries[0];
    const provider = providerOfEngine(engineId);
    if (!provider) return null;
    const { selectedBy } = pool;
    return { engineId, provider, reasoningLevel: reasoningLevel ?? reasoningLevelFor(provider), selectedBy };
  }

  #store(engineId: string, provider: ProviderId, selectedBy: Choice["selectedBy"]): Choice {
    const reasoningLevel = reasoningLevelFor(provider);
    this.#settings.set(CLASSIFICATION_POOL_KEY, {
      slug: "classification",
      enabled: true,
      entries: [{ aiModelId: engineId, enabled: true, reasoningLevel }],
      selectedBy,
      selectedAt: new Date().toISOString(),
    });
    return { engineId, provider, reasoningLevel, selectedBy };
  }
}

/** The first model that is good for this, but none that the person would pay for without having said so. */
function firstGoodModel(statuses: readonly ProviderDetail[]): Pick<Choice, "engineId" | "provider"> | null {
  for (const status of statuses) {
    const { provider } = status;
    const recommended = recommendedModel(provider, readyModels(status));
    if (recommended) return { engineId: recommended.value, provider };
  }
  return null;
}

function readyModels({ provider, state, models }: ProviderDetail): LocalModelOption[] {
  if (state !== "ready") return [];
  // Models of the `api` provider must also be ones the classifier can call. Stale models are
  // dropped even when marked ready.
  return models.filter(
    (model) =>
      model.availability.state === "ready" && !model.stale && (provider !== "api" || classifierCanCall(model.provider)),
  );
}

/**
 * Captures the major and the optional minor version: `gpt-5.2-luna-mini` gives 5 and 2,
 * `gpt-5-luna` gives 5 and nothing. The name must end after `luna` or go on with a hyphen.
 */
const LUNA = /^gpt-(\d+)(?:\.(\d+))?-luna(?:$|-)/;
const MINI = /-mini(?:$|-)/;

/** The provider's small and quick model. */
function recommendedModel(provider: ProviderId, ready: readonly LocalModelOption[]): LocalModelOption | undefined {
  // Having no recommendation here is what keeps firstGoodModel from picking a model that is
  // charged to the person's key.
  if (provider === "api") return undefined;
  if (provider === "claude") return ready.find(({ modelId }) => modelId === "haiku");
  if (provider !== "codex") return firstBy(ready, ({ order }) => order);
  const version = ({ modelId }: LocalModelOption) => {
    // A name without a minor counts as .0, so 5.2 ranks as 5002 and 5 as 5000. A name that fails
    // the pattern would give NaN, so only names that passed the filter may be ranked.
    const [, major, minor = 0] = LUNA.exec(modelId) ?? [];
    return Number(major) * 1_000 + Number(minor);
  };
  const lunas = ready.filter(({ modelId }) => LUNA.test(modelId));
  // Negated so that the highest version sorts first. Without a Luna the first mini is taken, then
  // whatever is listed first.
  return firstBy(lunas, (model) => -version(model)) ?? ready.find(({ modelId }) => MINI.test(modelId)) ?? ready[0];
}

/**
 * The lowest rank wins, equal ranks keep their listed order, and an empty list gives undefined.
 * The input is not reordered.
 */
const firstBy = (models: readonly LocalModelOption[], rank: (model: LocalModelOption) => number) =>
  models.toSorted((a, b) => rank(a) - rank(b))[0];

function selectionOf(
  { engineId, ...choice }: Choice,
  { models }: ProviderDetail,
): NonNullable<ClassifierStatus["selection"]> {
  const option = models.find(({ value }) => value === engineId);
  // A model that is no longer listed still needs a name: `api:custom-openai/a` is cut to `a`, and
  // `codex:gpt-5-mini` to `gpt-5-mini`.
  const modelId = option?.modelId ?? engineId.replace(/^[^:]*:/, "").replace(/^custom-openai\//, "");
  return { engineId, modelId, label: option?.label ?? engineId, ...choice };
}

function whyNoChoice(statuses: readonly ProviderDetail[], hasOptions: boolean): ClassifierStatus["availability"] {
  // Comes first, as a provider that is still checking may yet turn out to have a model.
  if (statuses.some(({ state }) => state === "checking"))
    return { state: "loading", message: "Checking the AI on this Mac…" };
  const unavailable = { state: "unavailable", reason: "setup-required" } as const;
  if (hasOptions)
    return {
      ...unavailable,
      message:
        "Pick a classifier model. Tarn pre-selects only Codex, Claude Code or a local model; an API model charges your key for each classification.",
    };
  return {
    ...unavailable,
    message:
      "No AI is ready on this Mac yet. Sign in to Codex or Claude Code, or start Ollama or Marlow with a model, then check again.",
    recovery: "check",
  };
}

function availabilityOf(status: ProviderDetail, engineId: string): ClassifierStatus["availability"] {
  const { state, message, recovery, models } = status;
  const loading = { state: "loading", message: "Checking the classifier model…" } as const;
  if (state === "checking") return loading;
  if (state !== "ready") {
    const reason = state === "not-running" ? "offline" : state === "error" ? "error" : "setup-required";
    return { state: "unavailable", reason, message, recovery: recovery[0] ?? "check" };
  }
  // A stale entry counts as not listed, so it ends in the message below and not in its own
  // availability.
  const listed: ModelAvailability | undefined = models.find(
    ({ value, stale }) => value === engineId && !stale,
  )?.availability;
  if (!listed)
    return {
      state: "unavailable",
      reason: "setup-required",
      message: "This classifier model is no longer offered on this Mac. Pick another classifier model.",
      recovery: "check",
    };
  return listed.state === "loading" ? loading : listed;
}
