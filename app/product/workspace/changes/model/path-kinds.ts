/*
 * Sorts changed files by their path alone, without looking at what they hold. One check tells
 * whether a program wrote the file, the other picks the kind of its icon. Both lower the case of
 * the path first, so the tables and patterns they compare with have to be in lower case too.
 */
import { workspaceFileExtension, workspaceFilePreviewKind } from "#shared/workspace/file-previews.ts";

/** What package managers write. */
const LOCK_FILES = new Set(
  (
    "package-lock.json npm-shrinkwrap.json yarn.lock pnpm-lock.yaml bun.lock bun.lockb deno.lock composer.lock " +
    "gemfile.lock cargo.lock poetry.lock pipfile.lock uv.lock go.sum flake.lock podfile.lock packages.lock.json " +
    "mix.lock pubspec.lock gradle.lockfile package.resolved"
  ).split(" "),
);

/** Whether a program wrote the file, so that nobody has to read it line by line. */
export function isGeneratedFile(filePath: string): boolean {
  // With backslashes turned into slashes, `src\generated\api.ts` has the same segments as
  // `src/generated/api.ts`. Segments are compared whole, so a folder `regenerated` doesn't count.
  const path = filePath.toLowerCase().replaceAll("\\", "/");
  const segments = path.split("/");
  const name = segments.at(-1)!;
  return (
    LOCK_FILES.has(name) ||
    segments.includes("generated") ||
    /\.(?:generated|gen)\.[^.]+$/.test(name) ||
    /\.min\.(?:js|css)$/.test(name) ||
    /(?:^|\/)__snapshots__\/[^/]+\.snap$/.test(path) ||
    /(?:^|\/)meta\/(?:_journal|\d+_snapshot)\.json$/.test(path) ||
    name.endsWith(".map")
  );
}

export type FileIconKind =
  "image" | "archive" | "document" | "data" | "style" | "shell" | "settings" | "source" | "plain";

/**
 * Each list is split at its spaces and an extension has to equal one entry. The first row that has
 * it wins.
 */
const ICONS_BY_EXTENSION: readonly (readonly [FileIconKind, string])[] = [
  ["archive", "zip gz tgz rar 7z tar bz2 xz"],
  ["document", "md mdx txt rst adoc pdf"],
  ["data", "json jsonc yaml yml toml xml csv sql"],
  ["style", "css scss sass less styl"],
  ["shell", "sh bash zsh fish ps1 bat cmd"],
];
const SOURCES = "c cc cpp cs go h hpp java js jsx kt php py rb rs swift ts tsx vue".split(" ");

export function fileIconForPath(filePath: string): FileIconKind {
  const path = filePath.toLowerCase();
  const name = path.split("/").at(-1)!;
  if (workspaceFilePreviewKind(workspaceFileExtension(path)) === "image") return "image";
  // Only what follows the last dot counts: `a.tar.gz` gives `gz`. A name without a dot gives an
  // empty text, which is in no list.
  const extension = name.includes(".") ? name.slice(name.lastIndexOf(".") + 1) : "";
  const known = ICONS_BY_EXTENSION.find(([, extensions]) => extensions.split(" ").includes(extension));
  if (known) return known[0];
  // This has to stand after the extensions: `.env` gives `env`, which no row above has, and ends
  // up here. `vite.config.ts` ends otherwise and goes on to the sources.
  if (name === "dockerfile" || /(?:^|\.)(?:env|ini|conf|config)$/.test(name)) return "settings";
  return SOURCES.includes(extension) ? "source" : "plain";
}
