import { AppsYamlError } from "./apps-yaml-error.ts";
import type { YamlValue } from "./yaml-document.ts";

/** How the sandbox installs the language server of a language. */
export type LanguageServerRecipe = {
  /** The language's id in an apps file. */
  id: string;
  label: string;
  version: string;
  /** The Nix attributes that the tools image needs for it. */
  l1Tools: string[];
  /** Run behind the repository's own setup, in the same shell. It does nothing where the server is there. */
  command: string;
};

export const RUBY_LSP_VERSION = "0.26.10";

/** By language id: the label, the Nix attribute and the program. */
const NIX_SERVERS: Record<string, [label: string, attribute: string, executable: string]> = {
  typescript: ["TypeScript language server", "nodePackages.typescript-language-server", "typescript-language-server"],
  vue: ["Vue language server", "vue-language-server", "vue-language-server"],
  svelte: ["Svelte language server", "svelte-language-server", "svelteserver"],
  astro: ["Astro language server", "astro-language-server", "astro-ls"],
  python: ["Python language server", "basedpyright", "basedpyright-langserver"],
  go: ["Go language server", "gopls", "gopls"],
  rust: ["Rust language server", "rust-analyzer", "rust-analyzer"],
  clangd: ["C/C++ language server", "clang-tools", "clangd"],
  java: ["Java language server", "jdt-language-server", "jdtls"],
  csharp: ["C# language server", "csharp-ls", "csharp-ls"],
  php: ["PHP language server", "intelephense", "intelephense"],
  lua: ["Lua language server", "lua-language-server", "lua-language-server"],
  elixir: ["Elixir language server", "elixir-ls", "elixir-ls"],
  kotlin: ["Kotlin language server", "kotlin-language-server", "kotlin-language-server"],
  swift: ["Swift language server", "sourcekit-lsp", "sourcekit-lsp"],
  dart: ["Dart language server", "dart", "dart"],
  terraform: ["Terraform language server", "terraform-ls", "terraform-ls"],
  bash: ["Shell language server", "nodePackages.bash-language-server", "bash-language-server"],
  graphql: ["GraphQL language server", "nodePackages.graphql-language-service-cli", "graphql-lsp"],
  yaml: ["YAML language server", "nodePackages.yaml-language-server", "yaml-language-server"],
  json: ["JSON language server", "nodePackages.vscode-langservers-extracted", "vscode-json-language-server"],
  css: ["CSS language server", "nodePackages.vscode-langservers-extracted", "vscode-css-language-server"],
  html: ["HTML language server", "nodePackages.vscode-langservers-extracted", "vscode-html-language-server"],
};

const RECIPES = new Map<YamlValue, LanguageServerRecipe>([
  ...Object.entries(NIX_SERVERS).map(([id, server]) => [id, nixRecipe(id, ...server)] as const),
  [
    "ruby",
    {
      id: "ruby",
      label: "Ruby LSP",
      version: RUBY_LSP_VERSION,
      l1Tools: ["ruby_3_3"],
      command: rubyCommand(),
    },
  ],
]);

/** Installs from the package set that the tools image is pinned to, so that a container of before gets the same. */
function nixRecipe(id: string, label: string, attribute: string, executable: string): LanguageServerRecipe {
  return {
    id,
    label,
    version: `nixpkgs:${attribute}`,
    l1Tools: [attribute],
    command: `command -v ${executable} >/dev/null 2>&1 || nix-env -iA nixpkgs.${attribute}`,
  };
}

/** The package set has no such gem. It gets a home of its own, so that the project's gems stay as they are. */
function rubyCommand(): string {
  const root = `root="\${XDG_DATA_HOME:-$HOME/.local/share}/tarn/lsp/ruby"`;
  const gems = `export GEM_HOME="$root/gems" GEM_PATH="$root/gems\${GEM_PATH:+:$GEM_PATH}"`;
  return `(
set -eu
${root}
if [ ! -x "$root/bin/ruby-lsp" ] || [ "$(cat "$root/version" 2>/dev/null)" != ${RUBY_LSP_VERSION} ]; then
  mkdir -p "$root/bin" "$root/gem-bin" "$root/gems"
  (
    ${gems}
    gem install ruby-lsp --version ${RUBY_LSP_VERSION} --no-document --install-dir "$root/gems" --bindir "$root/gem-bin"
  )
  cat >"$root/bin/ruby-lsp" <<'WRAPPER'
#!/usr/bin/env bash
set -e
${root}
${gems}
exec "$root/gem-bin/ruby-lsp" "$@"
WRAPPER
  chmod 0755 "$root/bin/ruby-lsp"
  echo ${RUBY_LSP_VERSION} >"$root/version"
fi
)`;
}

export function isInstallableWorkspaceLanguageServerId(value: YamlValue): value is string {
  return RECIPES.has(value);
}

/** The recipe of a language that an apps file names. */
export function workspaceLanguageServerInstallRecipe(id: string): LanguageServerRecipe {
  return RECIPES.get(id)!;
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
