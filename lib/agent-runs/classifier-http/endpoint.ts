import type { ChatMessage } from "../prompt-classifier/prompt-question.ts";
import type { TokenCounts } from "./token-counts.ts";

export type ModelRequest = { messages: ChatMessage[]; maxOutputTokens: number; signal: AbortSignal };
export type ModelAnswer = { text: string; tokens?: TokenCounts | undefined };

/** A model that answers a question beside the runs. Whatever fails is thrown. */
export type ModelEndpoint = {
  provider: string;
  modelId: string;
  complete(request: ModelRequest): Promise<ModelAnswer>;
};

/** How a record names the model that answered. */
export const nameOfEndpoint = ({ provider, modelId }: Pick<ModelEndpoint, "provider" | "modelId">) =>
  `${provider}/${modelId}`;
