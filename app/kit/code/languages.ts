/*
 * Decides which language a text is in and how its grammar is fetched. The keys of LANGUAGES are
 * the only names used for languages elsewhere, and each value is a function, so a grammar is
 * imported when it is called for and not with this module. languageOf brings other names down to
 * these keys, and languageOfPath picks the part of a file name to ask it about. What neither table
 * knows gives undefined.
 */
import type { LanguageInput } from "shiki/core";

/** Each language comes with the first text in it. */
export const LANGUAGES = {
  astro: () => import("shiki/langs/astro.mjs"),
  bash: () => import("shiki/langs/bash.mjs"),
  c: () => import("shiki/langs/c.mjs"),
  clojure: () => import("shiki/langs/clojure.mjs"),
  cpp: () => import("shiki/langs/cpp.mjs"),
  csharp: () => import("shiki/langs/csharp.mjs"),
  css: () => import("shiki/langs/css.mjs"),
  dart: () => import("shiki/langs/dart.mjs"),
  diff: () => import("shiki/langs/diff.mjs"),
  dockerfile: () => import("shiki/langs/dockerfile.mjs"),
  elixir: () => import("shiki/langs/elixir.mjs"),
  erb: () => import("shiki/langs/erb.mjs"),
  go: () => import("shiki/langs/go.mjs"),
  graphql: () => import("shiki/langs/graphql.mjs"),
  haskell: () => import("shiki/langs/haskell.mjs"),
  hcl: () => import("shiki/langs/hcl.mjs"),
  html: () => import("shiki/langs/html.mjs"),
  ini: () => import("shiki/langs/ini.mjs"),
  java: () => import("shiki/langs/java.mjs"),
  javascript: () => import("shiki/langs/javascript.mjs"),
  json: () => import("shiki/langs/json.mjs"),
  jsonc: () => import("shiki/langs/jsonc.mjs"),
  jsx: () => import("shiki/langs/jsx.mjs"),
  julia: () => import("shiki/langs/julia.mjs"),
  kotlin: () => import("shiki/langs/kotlin.mjs"),
  less: () => import("shiki/langs/less.mjs"),
  lua: () => import("shiki/langs/lua.mjs"),
  makefile: () => import("shiki/langs/makefile.mjs"),
  markdown: () => import("shiki/langs/markdown.mjs"),
  nginx: () => import("shiki/langs/nginx.mjs"),
  nix: () => import("shiki/langs/nix.mjs"),
  ocaml: () => import("shiki/langs/ocaml.mjs"),
  perl: () => import("shiki/langs/perl.mjs"),
  php: () => import("shiki/langs/php.mjs"),
  powershell: () => import("shiki/langs/powershell.mjs"),
  prisma: () => import("shiki/langs/prisma.mjs"),
  proto: () => import("shiki/langs/proto.mjs"),
  python: () => import("shiki/langs/python.mjs"),
  r: () => import("shiki/langs/r.mjs"),
  ruby: () => import("shiki/langs/ruby.mjs"),
  rust: () => import("shiki/langs/rust.mjs"),
  scala: () => import("shiki/langs/scala.mjs"),
  scss: () => import("shiki/langs/scss.mjs"),
  sql: () => import("shiki/langs/sql.mjs"),
  svelte: () => import("shiki/langs/svelte.mjs"),
  swift: () => import("shiki/langs/swift.mjs"),
  toml: () => import("shiki/langs/toml.mjs"),
  tsx: () => import("shiki/langs/tsx.mjs"),
  typescript: () => import("shiki/langs/typescript.mjs"),
  vue: () => import("shiki/langs/vue.mjs"),
  xml: () => import("shiki/langs/xml.mjs"),
  yaml: () => import("shiki/langs/yaml.mjs"),
  zig: () => import("shiki/langs/zig.mjs"),
} satisfies Record<string, LanguageInput>;

/**
 * Taken from the table's keys, so a new entry there extends the type as well; satisfies checks the
 * values without widening the keys to string.
 */
export type Language = keyof typeof LANGUAGES;

/**
 * Keys have to be in lower case, because languageOf lowers a name before it looks here. A value
 * has to be a key of LANGUAGES, as it is not looked up a second time.
 */
const OTHER_NAMES: Record<string, Language> = {
  "c++": "cpp",
  "c#": "csharp",
  clj: "clojure",
  cjs: "javascript",
  console: "bash",
  containerfile: "dockerfile",
  cs: "csharp",
  cts: "typescript",
  docker: "dockerfile",
  ex: "elixir",
  exs: "elixir",
  fish: "bash",
  gql: "graphql",
  h: "c",
  hpp: "cpp",
  hs: "haskell",
  htm: "html",
  jl: "julia",
  js: "javascript",
  json5: "jsonc",
  jsonl: "json",
  kt: "kotlin",
  kts: "kotlin",
  make: "makefile",
  md: "markdown",
  mdx: "markdown",
  mjs: "javascript",
  ml: "ocaml",
  mts: "typescript",
  patch: "diff",
  pl: "perl",
  ps1: "powershell",
  py: "python",
  rb: "ruby",
  rs: "rust",
  sass: "scss",
  sh: "bash",
  shell: "bash",
  shellscript: "bash",
  svg: "xml",
  terraform: "hcl",
  tf: "hcl",
  ts: "typescript",
  yml: "yaml",
  zsh: "bash",
};

/** The language that a name, an extension or a fence's first word stands for. */
export function languageOf(name: string): Language | undefined {
  const key = name.toLowerCase();
  // Asks for own keys, since a name can be any word: "constructor" would otherwise find what
  // objects inherit. LANGUAGES goes first, so an alias equal to one of its keys would have no
  // effect.
  return Object.hasOwn(LANGUAGES, key)
    ? (key as Language)
    : Object.hasOwn(OTHER_NAMES, key)
      ? OTHER_NAMES[key]
      : undefined;
}

/** The language of a file, by its name. */
export function languageOfPath(path: string): Language | undefined {
  const name = path.split("/").at(-1)!.toLowerCase();
  // Some files carry their language in front: "Dockerfile.dev" is read as dockerfile, not by
  // "dev". The pattern keeps this to three names, or "go.md" would count as go. All others go by
  // what follows the last dot, so "main.test.ts" gives typescript, and a name without a dot is
  // looked up whole.
  return languageOf(name.split(".")[0]!) && /^(?:dockerfile|containerfile|makefile)\b/.test(name)
    ? languageOf(name.split(".")[0]!)
    : languageOf(name.split(".").at(-1)!);
}
