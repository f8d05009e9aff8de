import type { LocalModelOption, ProviderDetail, ProviderUsage } from "#ipc/provider.ts";
import type { ProviderId } from "#shared/engines/engine-id.ts";

/** A model as a provider's check reports it. */
export type ProviderModel = LocalModelOption & {
  /** The model that an agent's program said it runs for this alias. It serves naming and is not shown. */
  cliModel?: string;
};

/** What a provider tells of this machine for the runs on its models. Each provider fills in its own members. */
export type ProviderRuntime = {
  /** The program of an agent. */
  binary?: string;
  /** The API key that the agent may run on, by its variables. */
  apiKeyEnv?: Record<string, string>;
  /** Set when the agent runs on an API key, which has no plan. */
  billing?: "api-key";
  /** The plan that the agent is signed in with. */
  subscriptionType?: string;
  /** Describes where the local Ollama server answers. */
  localAiFile?: string;
  /** What a local server says of its usable models, by their names. */
  localModels?: Record<string, { contextWindow: number; vision: boolean }>;
};

export type ProviderCheck = {
  status: Omit<ProviderDetail, "checkedAt" | "models"> & { models: ProviderModel[] };
  runtime: ProviderRuntime;
  /** Why a model that was there before is not among them, for a provider that is ready. */
  whyGone?(model: ProviderModel): string;
};

/** One of the places where models run. */
export type ProviderModule = {
  readonly id: ProviderId;
  /** Looks whether the provider can run models now, and which. */
  check(): Promise<ProviderCheck>;
  /** Reads how much of the subscription is used. The answer is checked, and the read is given up when it takes too long. */
  usage?(runtime: ProviderRuntime, signal: AbortSignal): Promise<ProviderUsage>;
};
