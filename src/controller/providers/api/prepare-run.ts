import type { LocalModelOption } from "#ipc/provider.ts";
import type { CatalogModel } from "#lib/ai-models/catalog-rules.ts";
import type { ModelCredential } from "#lib/ai-models/endpoints.ts";
import { settledCredential } from "#lib/ai-models/endpoints.ts";
import type { ModelRow } from "#lib/ai-models/model-row.ts";
import { buildModelRow } from "#lib/ai-models/model-row.ts";
import { resolveVisionCapability } from "#lib/ai-models/vision.ts";
import { parseApiEngineId } from "#shared/engines/engine-id.ts";
import { ownServerModelId } from "#shared/engines/own-server-model.ts";
import type { ChatProvider } from "#shared/engines/provider-catalog.ts";
import type { ApiKeys } from "../../secrets/api-keys.ts";
import { notInCatalog } from "./provider.ts";

/** What the engine of a run on an API key is given. The key is in it. */
export type ApiRun = { row: ModelRow; credential: { kind: "api-key" } & ModelCredential };

type PrepareApiRunOptions = {
  credentials: Pick<ApiKeys, "unlock">;
  /** The catalog's model, or null when it does not list it any more. */
  model(provider: string, modelId: string): CatalogModel | null;
  /** What the person's own server last told of a model, by its engine id. */
  ownModel?(engineId: string): Pick<LocalModelOption, "contextWindow" | "vision"> | null;
  env: Readonly<Record<string, string | undefined>>;
};

/** Finds the model of a run on an API key and unlocks the key. Fails with the sentence that the person reads. */
export async function prepareApiRun(
  engineId: string,
  { credentials, model, ownModel, env }: PrepareApiRunOptions,
): Promise<ApiRun> {
  const unlocked = async (provider: ChatProvider): Promise<ApiRun["credential"]> => {
    const key = await credentials.unlock(provider);
    if (!key.ok) throw new Error(key.reason);
    const { apiKey, baseUrl } = key;
    return { kind: "api-key", ...settledCredential(provider, { apiKey, baseUrl: baseUrl ?? undefined }, env) };
  };

  const own = ownServerModelId(engineId);
  if (own) {
    const { contextWindow, vision = resolveVisionCapability(null, own) } = ownModel?.(engineId) ?? {};
    const metadata = { capabilities: { input: { image: vision } } };
    const row = buildModelRow({
      provider: "custom-openai",
      modelId: own,
      contextWindow: contextWindow ?? undefined,
      metadata,
    });
    return { row: { ...row, id: engineId }, credential: await unlocked("custom-openai") };
  }

  const named = parseApiEngineId(engineId);
  if (!named) throw new Error("This model is not an API model Tarn Local runs.");
  const { provider, modelId } = named;
  const listed = model(provider, modelId);
  if (!listed) throw new Error(notInCatalog(provider));
  return { row: buildModelRow(listed), credential: await unlocked(provider) };
}
