/*
 * Turns the error that a run ended with into a title, a message and the actions that may help. The
 * code is normalised and the text cleaned first. Then the text is tried for a run that never
 * started and for a budget refusal, the code is looked up in a table, and signs of overload come
 * last. The first match wins, so the order decides where several fit. With a match the error's own
 * text is kept as the detail if it differs; without one it becomes the message.
 */
import { parseApiEngineId, runEngineFamily } from "#shared/engines/engine-id.ts";
import type { Provider } from "#shared/engines/provider-catalog.ts";
import { LOCAL_MODEL_ENGINE_PREFIX } from "#shared/engines/public-engine-id.ts";
import type { RunError } from "#shared/events/run-result.ts";
import { budgetReason } from "#shared/product/api-budget.ts";
import { LOCATE_FOLDER } from "#shared/product/locate-folder.ts";
import { failureText } from "./failure-text.ts";

/** What the person can do about a failed run. */
export type RunErrorAction = "retry" | "change-model" | "environment" | "budgets" | "locate-folder";

/** Why a run failed, in the person's terms. */
export type RunFailure = {
  title: string;
  message: string;
  footer: string;
  /**
   * Trimmed, with MASTRA_ERROR turned into MODEL_STREAM_ERROR, and null where the error had no
   * code or a blank one.
   */
  code: string | null;
  /** The error's own words, where they add something. */
  detail: string | null;
  actions: readonly RunErrorAction[];
};

/**
 * The part that follows from the reason alone. The footer, code and detail are added once a reason
 * is found.
 */
type Explanation = Pick<RunFailure, "title" | "message" | "actions">;

/**
 * Looked up by the normalised code and ahead of the overload check, so a code listed here keeps
 * its explanation even if the message speaks of overload.
 */
const known: Readonly<Record<string, Explanation>> = {
  SANDBOX_PROVISION_FAILED: {
    title: "The workspace couldn’t be set up",
    message:
      "Tarn couldn’t prepare this thread’s environment, so the run never started. Open the environment to see what failed and rerun setup, then retry.",
    actions: ["environment", "retry"],
  },
  LOCAL_INTERRUPTED: {
    title: "The run was interrupted",
    message: "Tarnwick quit before this run finished. Your prompt is kept. Retry to run it again.",
    actions: ["retry"],
  },
  ENGINE_INACTIVITY_TIMEOUT: {
    title: "The model stopped responding",
    message:
      "Nothing happened for several minutes, so Tarn stopped the run. A stalled model call or a stuck tool usually causes this. Retry, or switch to a different model.",
    actions: ["retry", "change-model"],
  },
  ENGINE_TERMINATED_EARLY: {
    title: "The run ended before it finished",
    message: "The agent stopped without reporting a result. Retry to run the prompt again.",
    actions: ["retry"],
  },
  EMPTY_MODEL_RESPONSE: {
    title: "The model returned an empty response",
    message: "The model provider ended the call without generating anything. Retry, or switch to a different model.",
    actions: ["retry", "change-model"],
  },
  PROVIDER_HEADERS_TIMEOUT: {
    title: "The model provider didn’t respond",
    message: "The provider didn’t start answering in time. Retry in a moment, or switch to a different model.",
    actions: ["retry", "change-model"],
  },
  NEW_PROJECT_CLASSIFIER_FALLBACK: {
    title: "Couldn’t choose a starter template",
    message: "Tarn couldn’t pick a template for this project automatically, so it used the default starting point.",
    actions: [],
  },
};

/** How the providers are called where one of them is to blame. */
const names: Readonly<Record<Provider, string>> = {
  anthropic: "Anthropic",
  openai: "OpenAI",
  google: "Google",
  openrouter: "OpenRouter",
  "amazon-bedrock": "AWS Bedrock",
  "fireworks-ai": "Fireworks",
  cerebras: "Cerebras",
  groq: "Groq",
  opencode: "OpenCode",
  "zai-coding-plan": "Z.AI",
  baseten: "Baseten",
  togetherai: "Together AI",
  meta: "Meta",
  vercel: "Vercel AI Gateway",
  elevenlabs: "ElevenLabs",
  "custom-openai": "Local AI",
};

/** So the controller says it, under the code of the runs that it cut off at work. */
const NEVER_STARTED = /^Tarnwick (?:quit|closed) before this run started\b/;
/**
 * Such errors can carry LOCAL_INTERRUPTED too, so the text has to tell them apart. By code alone
 * they would be explained as work that was cut off.
 */
const neverStarted: Explanation = {
  title: "The run never started",
  message: "Tarnwick restarted before the agent began, so nothing was changed. Your prompt is kept. Retry to run it.",
  actions: ["retry"],
};

/**
 * The reason becomes the first sentence: "the daily API budget of $20.00 has been reached" is
 * shown as "The daily API budget of $20.00 has been reached." with the advice after it.
 */
function heldByBudget(text: string): Explanation | null {
  const reason = budgetReason(text);
  // An empty reason ends here as well, so there is a first letter to capitalise below.
  if (!reason) return null;
  return {
    title: "Work on API keys is paused",
    message: `${reason[0]!.toUpperCase()}${reason.slice(1)}. Your prompt is kept. Change the budget and retry, or switch to a model that is not paid by the token.`,
    actions: ["budgets", "retry", "change-model"],
  };
}

/**
 * An underscore counts as part of a word here, so a code matches only after its underscores became
 * spaces.
 */
const OVERLOADED = /\boverloaded\b|\bat capacity\b/i;

/** Says why a run failed and what helps, from the error that it ended with and the engine that it ran on. */
export function explainRunFailure(
  error: { code?: string | null | undefined; message: string } | Pick<RunError, "code" | "message">,
  engineId?: string | null,
): RunFailure {
  const given = error.code?.trim() || null;
  const code = given === "MASTRA_ERROR" ? "MODEL_STREAM_ERROR" : given;
  const text = failureText(error.message);
  // Tests the raw message, not the cleaned text, because cleaning can drop words that stood around
  // a provider's answer.
  const isOverloaded = OVERLOADED.test(`${code?.replaceAll("_", " ") ?? ""} ${error.message}`);
  // The lookup asks for an own property, so a code such as "toString" finds nothing inherited. A
  // code that isn't listed yields false and leaves the overload check its turn.
  const explanation =
    (NEVER_STARTED.test(text) && neverStarted) ||
    heldByBudget(text) ||
    (code !== null && Object.hasOwn(known, code) && known[code]) ||
    (isOverloaded && overloaded(providerName(engineId)));
  if (!explanation) {
    // Blank text would leave the person with an empty message. The way to locate a folder is
    // recognised by its words in the message, and then takes the place of changing the model.
    const message = text || "The run stopped with an error.";
    return {
      title: "Run failed",
      message,
      footer: "Run failed",
      code,
      detail: null,
      actions: message.includes(LOCATE_FOLDER) ? ["locate-folder", "retry"] : ["retry", "change-model"],
    };
  }
  // Compared with the finished message, so the same sentence isn't shown twice.
  const detail = text && text !== explanation.message ? text : null;
  return { ...explanation, footer: explanation.title, code, detail };
}

function overloaded(name: string | null): Explanation {
  // Without a name each phrase needs wording of its own, since "a different model" can't be made
  // by putting a general name into the other form.
  const [subject, other, alternative] = name
    ? [`${name}’s model service`, name, `a different ${name} model`]
    : ["The external model provider", "the model provider", "a different model"];
  return {
    title: `${name ?? "The model provider"} is temporarily overloaded`,
    message: `${subject} is temporarily overloaded—not Tarn’s servers. Tarn retried automatically, but ${other} still could not accept the request. Retry this run in a moment, or switch to ${alternative}.`,
    actions: ["retry", "change-model"],
  };
}

/**
 * Gives null for a missing or empty engine id and for one that names no model, and the overload
 * text then speaks of the provider in general. Engine families and local models are settled first;
 * what is left is read as the id of an API model.
 */
function providerName(engineId?: string | null): string | null {
  if (!engineId) return null;
  const family = runEngineFamily(engineId);
  if (family === "codex") return names.openai;
  if (family === "claude-code") return names.anthropic;
  if (engineId.startsWith(LOCAL_MODEL_ENGINE_PREFIX)) return names["custom-openai"];
  const model = parseApiEngineId(engineId);
  return model && names[model.provider];
}
