import { AppsYamlError } from "./apps-yaml-error.ts";
import type { YamlValue } from "./yaml-document.ts";

/** The languages for which the sandbox can install a language server. */
const LANGUAGE_IDS = new Set<YamlValue>([
  "typescript",
  "vue",
  "svelte",
  "astro",
  "python",
  "go",
  "rust",
  "clangd",
  "java",
  "csharp",
  "php",
  "ruby",
  "lua",
  "elixir",
  "kotlin",
  "swift",
  "dart",
  "terraform",
  "bash",
  "graphql",
  "yaml",
  "json",
  "css",
  "html",
]);

export function isInstallableWorkspaceLanguageServerId(value: YamlValue): value is string {
  return LANGUAGE_IDS.has(value);
}

/** Reads `language_servers`. */
export function parseLanguageServers(value: YamlValue): string[] {
  if (value === null) return [];
  if (!Array.isArray(value)) throw new AppsYamlError("language_servers must be a list of language IDs.");
  const ids = value.map((id, index) => {
    if (!isInstallableWorkspaceLanguageServerId(id))
      throw new AppsYamlError(`language_servers[${index}] is not a supported language server.`);
    return id;
  });
  return [...new Set(ids)];
}
