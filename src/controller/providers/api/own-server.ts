import type { Environment } from "#lib/ai-models/endpoints.ts";
import { settledCredential } from "#lib/ai-models/endpoints.ts";
import { listServerModels, type ServerModel } from "#lib/ai-models/server-models.ts";
import type { Log } from "#lib/log.ts";
import { Refusal } from "#shared/refusal.ts";
import { timeLimit } from "#shared/time-limit.ts";
import type { ApiKeys } from "../../secrets/api-keys.ts";

const TIMEOUT_MS = 5_000;

/** What the person's own server has, or the sentence that says why nothing is known of it. */
export type OwnServer = { models: ServerModel[]; problem?: string };

type OwnServerOptions = { credentials: Pick<ApiKeys, "unlock">; env: Environment; log: Log };

/** Asks the compatible server whose address the person saved with a key for its models. Never fails. */
export async function readOwnServer({ credentials, env, log }: OwnServerOptions): Promise<OwnServer> {
  try {
    const key = await credentials.unlock("custom-openai");
    if (!key.ok) return { models: [], problem: key.reason };
    const { apiKey, baseUrl } = key;
    const credential = settledCredential("custom-openai", { apiKey, baseUrl: baseUrl ?? undefined }, env);
    const models = await listServerModels(credential, timeLimit(TIMEOUT_MS));
    return models.length > 0 ? { models } : { models, problem: "Your own server lists no models." };
  } catch (error) {
    if (error instanceof Refusal) return { models: [], problem: error.message };
    log("The person's own model server does not tell its models.", error);
    return { models: [], problem: "Your own server does not tell its models. Test its key in Settings." };
  }
}
