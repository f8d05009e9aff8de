import { z } from "zod";
import type { CatalogProvider } from "#shared/engines/provider-catalog.ts";
import { CATALOG_PROVIDERS } from "#shared/engines/provider-catalog.ts";

/** How long after its release a model is offered for new chats: 18 months of 30 days. */
export const RELEASE_CUTOFF_MS = 46_656_000_000;

/** Still listed, but no longer served. */
const RETIRED_MODELS = ["groq/moonshotai/kimi-k2-instruct", "groq/moonshotai/kimi-k2-instruct-0905"];

/** Who names open-weight models, the best known name first. */
const OPEN_WEIGHT_NAME_PROVIDERS = [
  "huggingface",
  "google",
  "meta",
  "alibaba",
  "mistral",
  "deepseek",
  "moonshotai",
  "zai",
  "nvidia",
  "llama",
  "lmstudio",
];

/** In US dollars per million tokens. A rate that is not there is not known. */
const rate = z.number().min(0).optional().catch(undefined);
const ratesSchema = z.object({ input: rate, output: rate, cacheRead: rate, cacheWrite: rate });
export const modelRatesSchema = ratesSchema.extend({
  /** What a request costs whose prompt is longer than `LONG_PROMPT_TOKENS`. */
  longPrompt: ratesSchema.optional(),
});
export type ModelRates = z.infer<typeof modelRatesSchema>;

/** From here on some models cost more. */
export const LONG_PROMPT_TOKENS = 200_000;

const modalitiesSchema = z.object({ text: z.boolean(), image: z.boolean(), audio: z.boolean(), pdf: z.boolean() });
const tokenLimit = z.int().positive().optional().catch(undefined);

/** A model of the public catalog, as it is kept on this device. */
export const catalogModelSchema = z.object({
  provider: z.enum(CATALOG_PROVIDERS),
  modelId: z.string().min(1),
  label: z.string().min(1),
  /** A day, or only its month. */
  releaseDate: z.string().optional(),
  contextWindow: tokenLimit,
  metadata: z.object({
    cost: modelRatesSchema,
    capabilities: z.object({
      toolcall: z.boolean(),
      reasoning: z.boolean(),
      input: modalitiesSchema,
      output: modalitiesSchema,
    }),
    limit: z.object({ context: tokenLimit, output: tokenLimit }),
  }),
});
export type CatalogModel = z.infer<typeof catalogModelSchema>;
/** What names are made of. */
export type NamedModel = Pick<CatalogModel, "provider" | "modelId" | "label" | "releaseDate">;

const listedRatesSchema = z.object({ input: rate, output: rate, cache_read: rate, cache_write: rate });

/** What one reads of the public document. A field of another form counts as absent, a model without an id is dropped. */
const listedModelSchema = z.object({
  id: z.string().min(1),
  name: z.string().min(1).optional().catch(undefined),
  release_date: z.string().optional().catch(undefined),
  tool_call: z.unknown().optional(),
  reasoning: z.unknown().optional(),
  open_weights: z.unknown().optional(),
  modalities: z
    .object({ input: z.array(z.unknown()).catch([]), output: z.array(z.unknown()).catch([]) })
    .catch({ input: [], output: [] }),
  cost: listedRatesSchema.extend({ context_over_200k: listedRatesSchema.optional().catch(undefined) }).catch({}),
  limit: z.object({ context: tokenLimit, output: tokenLimit }).catch({}),
});
type ListedModel = z.infer<typeof listedModelSchema>;

const catalogDocumentSchema = z.record(
  z.string(),
  z.object({ models: z.record(z.string(), z.unknown()) }).catch({ models: {} }),
);

export type CatalogDocument = {
  models: CatalogModel[];
  /** The names of open-weight models by their words in lower case, such as "qwen 3 8b". */
  openWeights: Record<string, string>;
};

/** Reads the public model catalog's document. Throws when it is no such document. */
export function parseCatalogDocument(document: unknown): CatalogDocument {
  const providers = catalogDocumentSchema.parse(document);
  const listed = (provider: string) =>
    Object.values(providers[provider]?.models ?? {}).flatMap((model) => listedModelSchema.safeParse(model).data ?? []);

  const openWeights: Record<string, string> = {};
  for (const provider of OPEN_WEIGHT_NAME_PROVIDERS)
    for (const { open_weights, name } of listed(provider))
      if (open_weights === true && name) openWeights[nameWords(name).join(" ")] ??= name;
  return {
    models: CATALOG_PROVIDERS.flatMap((provider) => listed(provider).map((model) => toCatalogModel(provider, model))),
    openWeights,
  };
}

function toCatalogModel(provider: CatalogProvider, model: ListedModel): CatalogModel {
  const { cost, limit, modalities } = model;
  const { context_over_200k: longPrompt } = cost;
  return {
    provider,
    modelId: model.id,
    label: model.name ?? model.id,
    releaseDate: model.release_date,
    contextWindow: limit.context,
    metadata: {
      cost: { ...toRates(cost), ...(longPrompt && { longPrompt: toRates(longPrompt) }) },
      capabilities: {
        toolcall: model.tool_call === true,
        reasoning: model.reasoning === true,
        input: modalityFlags(modalities.input),
        output: modalityFlags(modalities.output),
      },
      limit,
    },
  };
}

const toRates = ({ input, output, cache_read, cache_write }: z.infer<typeof listedRatesSchema>) => {
  return { input, output, cacheRead: cache_read, cacheWrite: cache_write };
};

const modalityFlags = (listed: readonly unknown[]): z.infer<typeof modalitiesSchema> => ({
  text: listed.includes("text"),
  image: listed.includes("image"),
  audio: listed.includes("audio"),
  pdf: listed.includes("pdf"),
});

/** A name's words in lower case, its numbers apart: "Qwen2.5-Coder 7B" and "qwen2.5-coder 7b" have the same. */
export function nameWords(name: string): string[] {
  return name.toLowerCase().match(/\d+(\.\d+)?([bmt](?![a-z]))?|[a-z]+/g) ?? [];
}

/** Tells a model of the catalog from all others. */
export function catalogKey({ provider, modelId }: { provider: string; modelId: string }): string {
  return `${provider}/${modelId}`;
}

/** Whether chats can work with a model: one that writes text, takes tools, and is not retired. */
export function isServedForChat(model: CatalogModel): boolean {
  const { capabilities } = model.metadata;
  return capabilities.toolcall && capabilities.output.text && !RETIRED_MODELS.includes(catalogKey(model));
}

/** Whether a model is also offered for new chats, since it is not old. */
export function isOfferedForChat(model: CatalogModel, now: number): boolean {
  if (!isServedForChat(model)) return false;
  const releasedAt = Date.parse(model.releaseDate ?? "");
  return model.modelId.endsWith("-latest") || !(now - releasedAt > RELEASE_CUTOFF_MS);
}

/** The catalog's id of a Claude model: the long context window is the same model. */
export function claudeCatalogModelId(model: string): string {
  return model.replace(/\[1m\]$/i, "");
}
