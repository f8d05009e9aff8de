/*
 * Renames an engine in stored credentials and in the model ids inside settings JSON. renameEngine
 * picks the settings that mention the old prefix, has migrateModelSettings rebuild each value, and
 * writes it back under the same key.
 */
import type { Connection } from "../connection.ts";

const modelFields = new Set(["engineId", "aiModelId", "modelId", "reviewerModelId", "guideModel", "delegateModel"]);
const modelMaps = new Set(["roleModels", "codeReviewModels"]);

/** The settings that name models by `<engine>:<model>`. */
const MODEL_SETTINGS = [
  "conversation-preferences",
  "review-model-choice",
  "model-pools.classification",
  "provider.models.api",
  "provider.models.ollama",
];

/** Answers the setting with the engine renamed in every model id, and every other text as it was. */
export function migrateModelSettings(value: unknown, from: string, to: string, providerCache: boolean): unknown {
  // In {"roleModels": {"x": "mastra:m"}} the key x is not a model field, but its parent is a model
  // map, so the text counts as a model id.
  const isModelId = (field: string, parent: string) =>
    providerCache ? field === "value" : modelFields.has(field) || modelMaps.has(parent);

  const walk = (value: unknown, field: string, parent: string): unknown => {
    // The slice keeps the colon: "mastra:m" leaves ":m", which gives "api:m".
    if (typeof value === "string")
      return isModelId(field, parent) && value.startsWith(`${from}:`) ? to + value.slice(from.length) : value;
    if (Array.isArray(value)) return value.map((item) => walk(item, "", field));
    if (value !== null && typeof value === "object")
      return Object.fromEntries(Object.entries(value).map(([key, inner]) => [key, walk(inner, key, field)]));
    return value;
  };
  return walk(value, "", "");
}

/** Renames an engine wherever the database keeps its id. */
export function renameEngine(sqlite: Connection, from: string, to: string): void {
  sqlite.prepare("UPDATE api_credentials SET engine = ? WHERE engine = ?").run(to, from);
  // This only narrows the rows; a match may sit in ordinary text, which the walk leaves alone.
  const read = sqlite.prepare("SELECT json FROM settings WHERE key = ? AND instr(json, ?) > 0");
  const write = sqlite.prepare("UPDATE settings SET json = ? WHERE key = ?");
  for (const key of MODEL_SETTINGS) {
    const row = read.get(key, `${from}:`);
    if (!row) continue;
    const value: unknown = JSON.parse(row["json"] as string);
    write.run(JSON.stringify(migrateModelSettings(value, from, to, key.startsWith("provider.models."))), key);
  }
}
