import { extname } from "node:path/posix";

/** A program that knows the errors of a language, and the names that it has for the kinds of its files. */
export type LanguageServerKind = { command: string; languages: Record<string, string> };

const kinds = (...entries: [command: string, languages: Record<string, string>][]): LanguageServerKind[] =>
  entries.map(([command, languages]) => ({ command, languages }));

/** Those that the sandbox can install; people have the same ones on their machines. */
const KINDS = kinds(
  [
    "typescript-language-server --stdio",
    {
      ".ts": "typescript",
      ".mts": "typescript",
      ".cts": "typescript",
      ".tsx": "typescriptreact",
      ".js": "javascript",
      ".mjs": "javascript",
      ".cjs": "javascript",
      ".jsx": "javascriptreact",
    },
  ],
  ["vue-language-server --stdio", { ".vue": "vue" }],
  ["svelteserver --stdio", { ".svelte": "svelte" }],
  ["astro-ls --stdio", { ".astro": "astro" }],
  ["basedpyright-langserver --stdio", { ".py": "python", ".pyi": "python" }],
  ["gopls", { ".go": "go" }],
  ["rust-analyzer", { ".rs": "rust" }],
  ["clangd", { ".c": "c", ".h": "c", ".cc": "cpp", ".cpp": "cpp", ".cxx": "cpp", ".hh": "cpp", ".hpp": "cpp" }],
  ["jdtls", { ".java": "java" }],
  ["csharp-ls", { ".cs": "csharp" }],
  ["intelephense --stdio", { ".php": "php" }],
  ["ruby-lsp", { ".rb": "ruby" }],
  ["lua-language-server", { ".lua": "lua" }],
  ["elixir-ls", { ".ex": "elixir", ".exs": "elixir" }],
  ["kotlin-language-server", { ".kt": "kotlin", ".kts": "kotlin" }],
  ["sourcekit-lsp", { ".swift": "swift" }],
  ["dart language-server", { ".dart": "dart" }],
  ["terraform-ls serve", { ".tf": "terraform" }],
  ["bash-language-server start", { ".sh": "shellscript", ".bash": "shellscript" }],
  ["graphql-lsp server -m stream", { ".graphql": "graphql", ".gql": "graphql" }],
  ["yaml-language-server --stdio", { ".yaml": "yaml", ".yml": "yaml" }],
  ["vscode-json-language-server --stdio", { ".json": "json", ".jsonc": "jsonc" }],
  ["vscode-css-language-server --stdio", { ".css": "css", ".scss": "scss", ".less": "less" }],
  ["vscode-html-language-server --stdio", { ".html": "html" }],
);

/** Finds them: the project's own first, and last Ruby's, which the sandbox keeps apart from the project's gems. */
export const SERVER_PATH = `PATH="$PWD/node_modules/.bin:$PATH:\${XDG_DATA_HOME:-$HOME/.local/share}/tarn/lsp/ruby/bin"`;

export function languageServerFor(path: string): LanguageServerKind | undefined {
  return KINDS.find(({ languages }) => extname(path) in languages);
}
