import type { SourceEnvironment } from "#lib/agent-engines/account-environment.ts";
import type { ModelEndpoint, ModelRequest } from "#lib/agent-runs/classifier-http/endpoint.ts";
import { classificationTokens } from "#lib/agent-runs/classifier-http/token-counts.ts";
import type { ModelCredential } from "#lib/ai-models/endpoints.ts";
import { cutText } from "#shared/cut-text.ts";
import type { ProviderId } from "#shared/engines/engine-id.ts";
import type { CatalogProvider } from "#shared/engines/provider-catalog.ts";
import type { TokenUsage } from "#shared/events/run-result.ts";
import { estimateTokens } from "#shared/product/token-estimate.ts";
import { sentenceOf } from "../base/sentence-of.ts";
import { SpendBudgetExceeded } from "../pricing/spend.ts";
import { type ModelTarget, makerOfTarget, reasoningFor } from "./model-target.ts";
import { agentCompletion, stopMessage } from "./transports/agent-answer.ts";
import type { Completion } from "./transports/answer-over-http.ts";
import { apiCompletion } from "./transports/api-models.ts";
import { type AnswerFormat, marlowCompletion, ollamaCompletion } from "./transports/local-servers.ts";

const LOCAL_CLASSIFIER_TIMEOUT_MS: Record<ProviderId, number> = {
  codex: 30_000,
  claude: 30_000,
  ollama: 45_000,
  marlow: 45_000,
  api: 30_000,
};
const MAX_ERROR = 500;

/** How this machine's models are reached beside the runs. */
export type ModelTransport = {
  env: SourceEnvironment;
  ollamaBaseUrl?: string | undefined;
  /** Takes the place of each provider's own limit. */
  timeoutMs?: number;
  /** Unlocks a key for one call. Fails while the person's budget holds back paid work. */
  apiKey(provider: CatalogProvider): Promise<ModelCredential>;
};

/** What became of one call, for the ledger. */
export type ModelCallReport = {
  /** Null when nobody counted them. */
  tokens: TokenUsage | null;
  /** Stands in for them, by the size of what was sent and heard. A question that was refused has none. */
  estimate?: Pick<TokenUsage, "inputTokens" | "outputTokens">;
  elapsedMs: number;
  ok: boolean;
  error?: string;
};

type EndpointOptions = {
  onCall(report: ModelCallReport): void;
  format?: AnswerFormat;
  label?: string;
};

/** How long a model may take for one question. */
export function classifierTimeoutMs({ timeoutMs }: Pick<ModelTransport, "timeoutMs">, provider: ProviderId): number {
  return timeoutMs ?? LOCAL_CLASSIFIER_TIMEOUT_MS[provider];
}

/** A model of this machine, of a signed-in agent or behind a key, as something that answers questions. */
export function localModelEndpoint(
  target: ModelTarget,
  transport: ModelTransport,
  { onCall, format = "json", label = "classifier" }: EndpointOptions,
): ModelEndpoint {
  const timeoutMs = classifierTimeoutMs(transport, target.provider);
  return {
    provider: makerOfTarget(target),
    modelId: target.option.modelId,
    async complete(request) {
      const startedAt = performance.now();
      const report = (call: Omit<ModelCallReport, "elapsedMs">) =>
        onCall({ ...call, elapsedMs: Math.round(performance.now() - startedAt) });
      try {
        const { text, usage, tokens, isCutOff } = await answer(target, transport, {
          ...request,
          format,
          label,
          timeoutMs,
        });
        // Whoever reads JSON sees that its end is missing. A text looks whole.
        if (isCutOff && format === "text")
          throw Object.assign(new Error(`The ${label}'s answer became too long and was cut off.`), { usage });
        report({ tokens: usage, ...(!usage && estimateOf(request, text)), ok: true });
        return { text, tokens: tokens ?? (usage ? classificationTokens(usage) : undefined) };
      } catch (error) {
        // No model was asked.
        if (error instanceof SpendBudgetExceeded) throw error;
        const { usage = null } = error as { usage?: TokenUsage };
        const failure = request.signal.aborted ? new Error(stopMessage({ ...request, timeoutMs, label })) : error;
        const reason = cutText(sentenceOf(failure, "The call failed."), MAX_ERROR);
        // Who gives up waiting for an answer pays for the question.
        const estimate = !usage && request.signal.aborted && estimateOf(request, "");
        report({ tokens: usage, ...estimate, ok: false, error: reason });
        throw failure;
      }
    },
  };
}

function estimateOf({ messages }: ModelRequest, heard: string): Pick<ModelCallReport, "estimate"> {
  const sent = messages.map(({ content }) => content).join("");
  return { estimate: { inputTokens: estimateTokens(sent), outputTokens: estimateTokens(heard) } };
}

type Question = ModelRequest & { format: AnswerFormat; label: string; timeoutMs: number };

function answer(target: ModelTarget, transport: ModelTransport, question: Question): Promise<Completion> {
  const { engineId, option, provider } = target;
  switch (provider) {
    case "ollama":
      return ollamaCompletion({ ...question, modelId: option.modelId }, transport.ollamaBaseUrl);
    case "marlow":
      return marlowCompletion({ ...question, modelId: option.modelId });
    case "api": {
      const apiKey: ModelTransport["apiKey"] = (name) => transport.apiKey(name);
      return apiCompletion({ ...question, engineId, reasoning: reasoningFor(target), apiKey });
    }
    default:
      return agentCompletion(target, { ...question, env: transport.env });
  }
}
