import { CLAUDE_CODE_PREFIX } from "#shared/engines/claude-code-engine-id.ts";
import { CODEX_PREFIX } from "#shared/engines/codex-engine-id.ts";
import { parseApiEngineId } from "#shared/engines/engine-id.ts";
import { marlowModelId } from "#shared/engines/marlow-model.ts";
import { ownServerModelId } from "#shared/engines/own-server-model.ts";
import { LOCAL_MODEL_ENGINE_PREFIX } from "#shared/engines/public-engine-id.ts";

export type EngineModel = { provider: string; modelId: string; label: string; subscription?: string };

const LONG_CONTEXT = /\[1m\]$/i;
const RELEASE_DATE = /-20\d{6}$/;

/** What an engine id tells of a model that no provider lists. */
export function parseEngineModel(engineId: string): EngineModel | null {
  const named = (prefix: string) => (engineId.startsWith(prefix) ? engineId.slice(prefix.length) : "");

  const codex = named(CODEX_PREFIX);
  if (codex) {
    return { provider: "codex", modelId: codex, label: `Codex · ${codex}`, subscription: "Your Codex subscription" };
  }
  const claude = named(CLAUDE_CODE_PREFIX);
  if (claude) {
    const label = claudeModelLabel(claude);
    return { provider: "claude-code", modelId: claude, label, subscription: "Your Claude subscription" };
  }
  const local = marlowModelId(engineId) ?? named(LOCAL_MODEL_ENGINE_PREFIX);
  return local ? { provider: "custom-openai", modelId: local, label: local } : null;
}

/** A name for any engine id that reads like one, whether its model can be used or not. */
export function engineLabel(engineId: string): string | null {
  const apiModelId = parseApiEngineId(engineId)?.modelId ?? ownServerModelId(engineId);
  return parseEngineModel(engineId)?.label ?? apiModelId?.split("/").at(-1) ?? null;
}

/** The model's own name in an engine id or in what a run recorded, by which the two can be compared. */
export function plainModelName(name: string): string {
  const model = name.split(/[:/]/).at(-1)!;
  return model.toLowerCase().replace(LONG_CONTEXT, "").replace(RELEASE_DATE, "");
}

/** `claude-opus-4-8` reads "Claude Opus 4.8". */
function claudeModelLabel(model: string): string {
  const words = plainModelName(model)
    .replace(/^claude-/, "")
    .replace(/(\d)-(?=\d)/g, "$1.")
    .split("-")
    .map((word) => word.charAt(0).toUpperCase() + word.slice(1));
  return `Claude ${words.join(" ")}${LONG_CONTEXT.test(model) ? " (1M context)" : ""}`;
}
