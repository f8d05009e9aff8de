import { decoded } from "../../shell/base/navigation/destinations.ts";

/** `:12`, `:12:3`, `:12-18`, `#L12`, `#L12-L18` */
const POSITION = /(?::\d+(?::\d+)?(?:-\d+(?::\d+)?)?|#L\d+(?:-L?\d+)?)$/;
const PACKAGE_VERSION = /^(?:@[\w.-]+\/)?[\w.-]+@\d+\.\d+(?:\.\d+)*(?:[-+][\w.-]+)?$/;

const EXTENSIONS = new Set(
  (
    "astro bash bat c cc cfg clj cmake conf cpp cs css csv cts cxx dart diff dockerfile ejs elm env erb erl ex exs fish " +
    "fs gif go gradle graphql groovy gql h haml hbs hcl hpp hrl hs htm html ico ini ipynb java jl jpeg jpg js json json5 " +
    "jsonc jsonl jsx kt kts less liquid lock log lua m map md mdx mjs ml mm mts nix patch pdf php pl plist png po prisma " +
    "proto ps1 pug py pyi r rb rs rst sass scala scss sh sol sql styl svelte svg swift tcl tex tf toml ts tsv tsx txt vb " +
    "vue wasm webp xml yaml yml zig zsh cjs"
  ).split(" "),
);
const WHOLE_NAMES = new Set(
  (
    "Brewfile Caddyfile CODEOWNERS Containerfile Dockerfile Gemfile Jenkinsfile Justfile justfile LICENSE Makefile " +
    "makefile NOTICE Podfile Procfile Rakefile README Vagrantfile .dockerignore .editorconfig .env .gitattributes " +
    ".gitignore .gitmodules .npmrc .nvmrc .prettierrc"
  ).split(" "),
);

/** What reads like a file's name and is none: calls, variables, and products that are called after their language. */
const NO_FILES = new Set(
  (
    "console.log Math.log process.env import.meta.env Next.js Node.js Vue.js Nuxt.js React.js Express.js Three.js " +
    "Chart.js D3.js Alpine.js Angular.js Discord.js Electron.js Ember.js Moment.js Solid.js"
  ).split(" "),
);

/** The workspace file that a piece of inline code names, without the line that may follow it, or null. */
export function detectWorkspaceFilePath(value: string): string | null {
  if (/\s/.test(value)) return null;
  const path = value.replace(POSITION, "");
  if (!path || path.startsWith("/") || path.includes(":") || PACKAGE_VERSION.test(path)) return null;
  if (NO_FILES.has(path)) return null;
  const segments = path.split("/");
  if (segments.includes("..")) return null;
  const name = segments.at(-1)!;
  const extension = name.includes(".") ? name.slice(name.lastIndexOf(".") + 1).toLowerCase() : "";
  // A lone extension, as `.ts`, speaks of a kind of files.
  const isKnown = EXTENSIONS.has(extension) && name.length > extension.length + 1;
  return isKnown || WHOLE_NAMES.has(name) ? path : null;
}

/** Where a thread's copy lies for the agents in its container. */
const AGENTS_ROOT = /^(?:\/workspace\/|\.\/)/;

/**
 * The workspace file that a text names, with the line that may follow it, or null. `folder` is the person's own folder,
 * where the thread works there.
 */
export function namedWorkspaceFile(text: string, folder: string | null = null): string | null {
  const path = folder && text.startsWith(`${folder}/`) ? text.slice(folder.length + 1) : text.replace(AGENTS_ROOT, "");
  return detectWorkspaceFilePath(path) && path;
}

/** The same for the address of a link. */
export const linkedWorkspaceFile = (address: string, folder: string | null = null): string | null =>
  namedWorkspaceFile(decoded(address) ?? address, folder);
