import type { NamedModel } from "./catalog-rules.ts";
import { claudeCatalogModelId, nameWords } from "./catalog-rules.ts";

/** The catalog's model that an alias of Claude Code stands for, such as "haiku": the latest of that name. */
export function claudeAliasModel<Model extends NamedModel>(alias: string, catalog: readonly Model[]): Model | null {
  const name = claudeCatalogModelId(alias).toLowerCase();
  const namesakes = catalog.filter(
    ({ provider, modelId }) => provider === "anthropic" && modelId.split("-").includes(name),
  );
  const [latest] = namesakes.sort(
    // A model is often listed twice, the second time with its date.
    (a, b) => (b.releaseDate ?? "").localeCompare(a.releaseDate ?? "") || a.modelId.length - b.modelId.length,
  );
  return latest ?? null;
}

/** The name that a Claude model is shown by. One that the catalog does not know is named after its id. */
export function claudeModelLabel(model: string, catalog: readonly NamedModel[]): string {
  const modelId = claudeCatalogModelId(model);
  const known = catalog.find((row) => row.provider === "anthropic" && row.modelId === modelId);
  if (known) return known.label;
  const words = modelId
    .replace(/^claude-/, "")
    .replace(/-\d{8}$/, "")
    .split("-");
  const name = words.map((word) => word.charAt(0).toUpperCase() + word.slice(1)).join(" ");
  // Ids write a version's point as a hyphen.
  return `Claude ${name.replace(/(\d) (?=\d)/g, "$1.")}`;
}

/** The name of the open-weight model behind an Ollama tag such as "qwen3:8b", or null when none is known. */
export function ollamaModelName(tag: string, openWeights: Readonly<Record<string, string>>): string | null {
  const [, family = tag, variant = "latest"] = /^(.*?):(.*)$/.exec(tag) ?? [];
  const [size = ""] = variant.toLowerCase().split("-");
  if (!/^\d+(\.\d+)?[bmt]$/.test(size)) return null;
  const wanted = [...nameWords(family), size].join(" ");
  const [closest] = Object.keys(openWeights)
    .filter((key) => key === wanted || key.startsWith(`${wanted} `))
    .sort((a, b) => a.split(" ").length - b.split(" ").length);
  return closest === undefined ? null : openWeights[closest]!;
}
