import { readFileSync } from "node:fs";
import { z } from "zod";
import { buildModel, type ModelClient } from "#lib/ai-models/build-model.ts";
import { resolveVisionCapability } from "#lib/ai-models/vision.ts";
import type { Log } from "#lib/log.ts";
import { MARLOW_BASE_URL, marlowModelId } from "#shared/engines/marlow-model.ts";
import { type ChatProvider, PROVIDER_LABELS } from "#shared/engines/provider-catalog.ts";
import type { Environment } from "../../account-environment.ts";
import type { RunPayload } from "../../run-payload.ts";
import { inputBudget } from "../input-budget.ts";

/** The model that leads a run on an API key or on this machine. */
export type RunModel = {
  client: ModelClient;
  provider: ChatProvider;
  /** What the person calls its provider. */
  label: string;
  seesImages: boolean;
  contextWindow: number | null;
  /** The tokens that the conversation may fill. */
  inputBudget: number | null;
  /** Null leaves it to the provider. */
  maxOutputTokens: number | null;
};

const localServerSchema = z.object({ baseUrl: z.string() });

export async function runModel(payload: RunPayload, environment: Environment, log: Log): Promise<RunModel> {
  const { modelRow, credential, input } = payload;
  if (!modelRow || !credential) throw new Error("This model is not ready.");
  const { provider, modelId, contextWindow = null, metadata } = modelRow;
  const hasKey = credential.kind === "api-key";
  const budget = contextWindow && inputBudget(contextWindow);
  const longestAnswer = metadata.limit?.output;
  return {
    client: await buildModel({
      provider,
      modelId: input.model,
      credential: hasKey ? credential : { baseUrl: localServer(payload.engineId, environment) },
      runId: input.queryId,
      log,
    }),
    provider,
    label: hasKey ? PROVIDER_LABELS[provider] : credential.label,
    seesImages: resolveVisionCapability(metadata, modelId),
    contextWindow,
    inputBudget: budget,
    // Its client asks for short answers from models that it does not know yet.
    maxOutputTokens:
      provider === "anthropic" && longestAnswer && contextWindow
        ? Math.min(longestAnswer, contextWindow - budget!)
        : null,
  };
}

/** Where the server answers that runs models on this machine. */
function localServer(engineId: string, environment: Environment): string {
  if (marlowModelId(engineId) !== null) return MARLOW_BASE_URL;
  const file = environment["TARN_DESKTOP_LOCAL_AI_FILE"];
  if (!file) throw new Error("Local AI is not set up on this Mac.");
  return localServerSchema.parse(JSON.parse(readFileSync(file, "utf8"))).baseUrl;
}
