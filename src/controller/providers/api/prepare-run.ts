import type { CatalogModel } from "#lib/ai-models/catalog-rules.ts";
import type { ModelCredential } from "#lib/ai-models/endpoints.ts";
import { settledCredential } from "#lib/ai-models/endpoints.ts";
import type { ModelRow } from "#lib/ai-models/model-row.ts";
import { buildModelRow } from "#lib/ai-models/model-row.ts";
import { parseApiEngineId } from "#shared/engines/engine-id.ts";
import type { ApiKeys } from "../api-keys.ts";
import { apiProviderName } from "./provider.ts";

/** What the engine of a run on an API key is given. The key is in it. */
export type ApiRun = { row: ModelRow; credential: { kind: "api-key" } & ModelCredential };

type PrepareApiRunOptions = {
  credentials: Pick<ApiKeys, "unlock">;
  /** The catalog's model, or null when it does not list it any more. */
  model(provider: string, modelId: string): CatalogModel | null;
  env: Readonly<Record<string, string | undefined>>;
};

/** Finds the model of a run on an API key and unlocks the key. Fails with the sentence that the person reads. */
export async function prepareApiRun(
  engineId: string,
  { credentials, model, env }: PrepareApiRunOptions,
): Promise<ApiRun> {
  const named = parseApiEngineId(engineId);
  if (!named) throw new Error("This model is not an API model Tarn Local runs.");
  const { provider, modelId } = named;
  const listed = model(provider, modelId);
  if (!listed)
    throw new Error(
      `${apiProviderName(provider)} no longer lists this model in the catalog on this Mac. Pick another model.`,
    );
  const key = await credentials.unlock(provider);
  if (!key.ok) throw new Error(key.reason);
  const { apiKey, baseUrl } = key;
  const credential = settledCredential(provider, { apiKey, baseUrl: baseUrl ?? undefined }, env);
  return { row: buildModelRow(listed), credential: { kind: "api-key", ...credential } };
}
