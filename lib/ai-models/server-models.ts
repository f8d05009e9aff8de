/*
 * Asks a compatible server for its model list and turns each usable entry into an id, a context
 * window and whether it takes images. The outer list and each entry are checked separately, so one
 * malformed entry costs only itself. Order is kept, which the key test relies on when it takes the
 * first model.
 */
import { z } from "zod";
import { baseUrlOf, type ModelCredential, NoServerAddress } from "./endpoints.ts";
import { resolveVisionCapability } from "./vision.ts";

const listSchema = z.object({ data: z.array(z.unknown()) });
/**
 * A size that is missing, zero or of the wrong type becomes undefined instead of failing the whole
 * entry.
 */
const tokens = z.int().positive().optional().catch(undefined);
/** Servers differ in what they tell besides the id. */
const modelSchema = z.object({
  id: z.string().min(1),
  context_length: tokens,
  max_model_len: tokens,
  input_modalities: z.array(z.unknown()).nonempty().optional().catch(undefined),
});

export type ServerModel = { modelId: string; contextWindow: number | undefined; vision: boolean };

/** The models that a compatible server lists. */
export async function listServerModels(credential: ModelCredential, signal: AbortSignal): Promise<ServerModel[]> {
  const base = baseUrlOf("custom-openai", credential);
  if (!base) throw new NoServerAddress();
  const response = await fetch(`${base}/models`, {
    headers: { authorization: `Bearer ${credential.apiKey}` },
    signal,
  });
  if (!response.ok) throw new Error(`The server answered with status ${response.status}.`);
  const models = new Map<string, ServerModel>();
  for (const entry of listSchema.safeParse(await response.json()).data?.data ?? []) {
    const model = modelSchema.safeParse(entry).data;
    // The first entry of an id wins; later ones are ignored.
    if (!model || models.has(model.id)) continue;
    const { id: modelId, context_length, max_model_len, input_modalities } = model;
    const contextWindow = context_length ?? max_model_len;
    // Without modalities this is undefined and the model's name decides; a list lacking "image" is
    // a firm no, whatever the name.
    const told = { capabilities: { input: { image: input_modalities?.includes("image") } } };
    models.set(modelId, { modelId, contextWindow, vision: resolveVisionCapability(told, modelId) });
  }
  return [...models.values()];
}
