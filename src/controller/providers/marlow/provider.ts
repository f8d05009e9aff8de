/*
 * Asks a local HTTP server for its list of models and turns the answer into a provider status,
 * plus the runtime data of the models that can be used. A check runs straight through:
 * servedModels fetches and filters, marlowModelOption builds a row for each model, and resultOf
 * picks one of three states. Null and an empty list differ on the way: null becomes "not-running",
 * an empty list "no-models". Nothing is kept between checks.
 */
import { z } from "zod";
import { reasoningCapabilityForModel } from "#lib/reasoning/capability.ts";
import { MARLOW_BASE_URL, MARLOW_ENGINE_PREFIX } from "#shared/engines/marlow-model.ts";
import { timeLimit, unlessLate } from "#shared/time-limit.ts";
import { localModels, MIN_LOCAL_CONTEXT } from "../local-models.ts";
import type { ProviderCheck, ProviderModel, ProviderModule } from "../provider-module.ts";

const TIMEOUT_MS = 1_500;
const FIRST_ORDER = 400;

const listSchema = z.object({ data: z.array(z.unknown()) });
/** Another server may listen on the same port; its models are not Marlow's. */
const modelSchema = z.object({
  owned_by: z.literal("marlow"),
  id: z.string().min(1),
  context_length: z.int().positive(),
  input_modalities: z.array(z.unknown()).catch([]),
});
type MarlowModel = z.infer<typeof modelSchema>;

/** The models that Marlow serves on this machine. */
export function createMarlowProvider({ baseUrl = MARLOW_BASE_URL }: { baseUrl?: string } = {}): ProviderModule {
  return { id: "marlow", check: async () => resultOf(await servedModels(baseUrl)) };
}

/** Null when Marlow does not answer. */
async function servedModels(baseUrl: string): Promise<MarlowModel[] | null> {
  try {
    // With redirect set to "error", a redirect rejects the fetch instead of leading to a list from
    // another address.
    const response = await fetch(`${baseUrl}/models`, { redirect: "error", signal: timeLimit(TIMEOUT_MS) });
    if (!response.ok) return null;
    const served = new Map<string, MarlowModel>();
    // A body without a data array throws here and ends in the catch below, while one bad entry is
    // only skipped.
    for (const entry of listSchema.parse(await response.json()).data) {
      const model = modelSchema.safeParse(entry).data;
      // The first entry with an id wins, so no two rows get the same value.
      if (model && !served.has(model.id)) served.set(model.id, model);
    }
    return [...served.values()];
  } catch (error) {
    return unlessLate(null)(error);
  }
}

function resultOf(served: MarlowModel[] | null): ProviderCheck {
  if (!served)
    return {
      status: {
        provider: "marlow",
        state: "not-running",
        message: "Start the Marlow server on port 8000 with a model, then check again.",
        recovery: ["check"],
        models: [],
      },
      runtime: {},
    };
  const models = served.map(marlowModelOption);
  // Rows with too little context stay in the status with their advice, but only ready ones reach
  // the runtime.
  const usable = models.filter(({ availability }) => availability.state === "ready");
  if (usable.length === 0)
    return {
      status: {
        provider: "marlow",
        state: "no-models",
        message: "Serve a Marlow model with at least 32K of context, then check again.",
        recovery: ["check"],
        models,
      },
      runtime: {},
    };
  return {
    status: { provider: "marlow", state: "ready", message: "Marlow is running.", recovery: [], models },
    runtime: { localModels: localModels(usable) },
  };
}

/**
 * The index keeps the server's order: the third model gets 400 + 2 = 402. A missing or malformed
 * input_modalities was already read as an empty list, so vision is then false.
 */
function marlowModelOption({ id, context_length, input_modalities }: MarlowModel, index: number): ProviderModel {
  return {
    value: MARLOW_ENGINE_PREFIX + id,
    provider: "custom-openai",
    modelId: id,
    label: id,
    description: "Marlow on this Mac",
    searchText: `${id} local models marlow`.toLowerCase(),
    groupLabel: "Local models",
    order: FIRST_ORDER + index,
    contextWindow: context_length,
    vision: input_modalities.includes("image"),
    reasoningCapability: reasoningCapabilityForModel({ provider: "custom-openai", modelId: id }),
    availability:
      context_length >= MIN_LOCAL_CONTEXT
        ? { state: "ready" }
        : {
            state: "unavailable",
            reason: "setup-required",
            message:
              "This Marlow model needs at least 32K of context. Raise the context limit in Marlow, then check again.",
            recovery: "check",
          },
  };
}
