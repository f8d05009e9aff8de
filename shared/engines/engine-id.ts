import { CLAUDE_CODE_PREFIX, parseClaudeCodeEngineId } from "./claude-code-engine-id.ts";
import { CODEX_PREFIX } from "./codex-engine-id.ts";
import { marlowModelId } from "./marlow-model.ts";
import { MOCK_FIXTURE_IDS } from "./mock-fixtures.ts";
import { CATALOG_PROVIDERS, type CatalogProvider } from "./provider-catalog.ts";
import { API_ENGINE_PREFIX, LOCAL_MODEL_ENGINE_PREFIX } from "./public-engine-id.ts";

export const MOCK_PREFIX = "mock:";
export const MOCK_ENGINE_IDS: readonly string[] = MOCK_FIXTURE_IDS.map((fixture) => MOCK_PREFIX + fixture);

const API_ENGINE_ID = /^api:([a-z0-9-]+)\/(.+)$/;

export type EngineFamily = "codex" | "claude-code" | "mock" | "api";

/** The family of an engine id, by its prefix alone: whatever is no agent's and no mock's counts as an API model. */
export function runEngineFamily(engineId: string): EngineFamily {
  if (engineId.startsWith(CODEX_PREFIX)) return "codex";
  if (engineId.startsWith(CLAUDE_CODE_PREFIX)) return "claude-code";
  if (engineId.startsWith(MOCK_PREFIX)) return "mock";
  return "api";
}

/** What can run models on this machine, in the order in which it is listed everywhere. */
export const PROVIDER_IDS = ["codex", "claude", "ollama", "marlow", "api"] as const;
export type ProviderId = (typeof PROVIDER_IDS)[number];

/** The provider that serves an engine id, or null when none does. */
export function providerOfEngine(engineId: string): ProviderId | null {
  if (engineId.startsWith(CODEX_PREFIX)) return "codex";
  if (engineId.startsWith(CLAUDE_CODE_PREFIX)) return "claude";
  if (marlowModelId(engineId) !== null) return "marlow";
  if (engineId.startsWith(LOCAL_MODEL_ENGINE_PREFIX)) return "ollama";
  return API_ENGINE_ID.test(engineId) ? "api" : null;
}

/** The model of an API-key provider that an engine id names, or null when it names none: a local model is none. */
export function parseApiEngineId(engineId: string): { provider: CatalogProvider; modelId: string } | null {
  const [, name, modelId] = API_ENGINE_ID.exec(engineId) ?? [];
  const provider = CATALOG_PROVIDERS.find((known) => known === name);
  return provider && modelId ? { provider, modelId } : null;
}

/** Whether a lead run on this engine takes messages, pauses and cancels for one of its workers. */
export function supportsDirectWorkerControls(engineId: string): boolean {
  if (engineId.startsWith(API_ENGINE_PREFIX) || engineId.startsWith(CODEX_PREFIX)) return true;
  if (!engineId.startsWith(CLAUDE_CODE_PREFIX)) return false;
  try {
    return !parseClaudeCodeEngineId(engineId).hosted;
  } catch {
    return false; // an id that names no model has no workers either
  }
}
