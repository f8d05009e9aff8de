import type { ReasoningCapability, ReasoningLevel } from "#shared/product/model-effort.ts";
import { isAtLeastVersion, readClaudeModelId } from "./claude-model-id.ts";

/** How a model is told to reason. */
export type ReasoningControl = Extract<ReasoningCapability, { status: "supported" }>["control"];
/** The levels that a model takes, besides leaving it to the provider. An empty list: it takes none. */
export type ModelLevels = { control: ReasoningControl; levels: readonly ReasoningLevel[] };

const NONE: ModelLevels = { control: "effort", levels: [] };

const LOW_TO_HIGH: readonly ReasoningLevel[] = ["low", "medium", "high"];
const LOW_TO_MAXIMUM: readonly ReasoningLevel[] = [...LOW_TO_HIGH, "maximum"];

/** The efforts of OpenAI's models by their generation. The first row that fits counts. */
const OPENAI_EFFORTS: readonly [RegExp, readonly ReasoningLevel[]][] = [
  [/^gpt-oss|^o\d/, LOW_TO_HIGH],
  [/^gpt-[34]|^gpt-[\d.]+-chat/, []],
  [/^gpt-5-pro/, ["high"]],
  [/^gpt-5\.\d+-pro/, ["medium", "high", "maximum"]],
  [/^gpt-5-codex/, LOW_TO_HIGH],
  [/^gpt-5(?![.\d])/, ["minimal", ...LOW_TO_HIGH]],
  [/^gpt-5\.1(?!-codex-max)/, ["off", ...LOW_TO_HIGH]],
  [/^gpt-5\.2-codex/, LOW_TO_MAXIMUM],
  [/^gpt-5|^gpt-6-(luna|sol)|^gpt-6\.1-terra/, ["off", ...LOW_TO_MAXIMUM]],
  [/^gpt-6/, LOW_TO_MAXIMUM],
];

/** What is known of a model's levels, or null when nothing is. */
export function knownLevels({ provider, modelId }: { provider: string; modelId: string }): ModelLevels | null {
  const { maker, model } = makerOf(provider, modelId);
  switch (maker) {
    case "openai":
    case "codex":
      return openAiLevels(model);
    case "anthropic":
      return anthropicLevels(model);
    case "google":
      return googleLevels(model);
    case "meta":
      return /^muse-spark/.test(model) ? { control: "effort", levels: LOW_TO_HIGH } : null;
    case "zai-coding-plan":
      return /^glm-(4\.[5-9]|[5-9])/.test(model) ? { control: "boolean", levels: ["off"] } : null;
    default:
      // Whoever serves OpenAI's open models takes their efforts.
      return /(^|\/)gpt-oss/.test(model) ? { control: "effort", levels: LOW_TO_HIGH } : null;
  }
}

/** Who made a model, and its name there: those who pass requests on put the maker into the id. */
export function makerOf(provider: string, modelId: string): { maker: string; model: string } {
  const id = modelId.toLowerCase();
  if (provider === "openrouter" || provider === "vercel") {
    const slash = id.indexOf("/");
    return { maker: id.slice(0, Math.max(0, slash)), model: id.slice(slash + 1) };
  }
  if (provider === "amazon-bedrock") {
    const [, maker = "", model = id] = /(?:^|\.)(anthropic|openai)\.(.*)$/.exec(id) ?? [];
    return { maker, model };
  }
  return { maker: provider, model: id };
}

function openAiLevels(model: string): ModelLevels | null {
  const levels = OPENAI_EFFORTS.find(([models]) => models.test(model))?.[1];
  return levels ? { control: "effort", levels } : null;
}

function anthropicLevels(modelId: string): ModelLevels | null {
  const model = readClaudeModelId(modelId);
  if (!model || model.major === 0) return null;
  if (!isAtLeastVersion(model, 3, 7)) return NONE;
  const { family } = model;
  const isNamedApart = family === "fable" || family === "mythos";
  if (!isNamedApart && !isAtLeastVersion(model, 4, 6))
    return { control: "token-budget", levels: ["off", ...LOW_TO_MAXIMUM] };
  const alwaysReasons = isNamedApart || (family !== "haiku" && isAtLeastVersion(model, 5, 5));
  return { control: "adaptive-effort", levels: alwaysReasons ? LOW_TO_MAXIMUM : ["off", ...LOW_TO_MAXIMUM] };
}

function googleLevels(model: string): ModelLevels | null {
  if (/^gemini-(1|2\.0)|^gemma-[123]/.test(model)) return NONE;
  return /^gemini-/.test(model) ? { control: "thinking-level", levels: ["minimal", ...LOW_TO_MAXIMUM] } : null;
}
