/*
 * Collects Markdown prompts from fixed folders of each repository and turns them into named
 * commands. Paths come one at a time from a recursive walk, so reading stops once the list is
 * full. Each text is read through a bounded, link-refusing open and serves only to derive the
 * description.
 */
import type { CommandFile } from "#ipc/projects.ts";
import { MAX_COMMAND_FILES } from "#ipc/projects.ts";
import { parseSkillFrontmatter, stripFrontmatter } from "#lib/skills-library/skill-frontmatter.ts";
import { cutText } from "#shared/cut-text.ts";
import { readBounded } from "../../base/paths.ts";
import { listFolder } from "../folders/folder-listing.ts";
import { asText, openInside } from "../git/file-content.ts";

/**
 * The order decides which file holds a name within one repository.
 */
const FOLDERS = [".tarn/commands", ".agents/commands", ".claude/commands"];
const MAX_BYTES = 32_000;
const MAX_DESCRIPTION = 300;

export type CommandRepository = {
  /** "." for the root itself. */
  dir: string;
  name: string;
};

/** The prompts that repositories keep as files. Of several with one name the first holds. */
export async function readCommandFiles(
  root: string,
  repositories: readonly CommandRepository[],
): Promise<CommandFile[]> {
  const found = new Map<string, CommandFile>();
  for (const { dir, name: repository } of repositories)
    for (const folder of FOLDERS) {
      const base = dir === "." ? "" : `${dir}/`;
      for await (const path of markdownFiles(root, `${base}${folder}`)) {
        if (found.size === MAX_COMMAND_FILES) return [...found.values()];
        // For "web/.claude/commands/git/tidy.md" the first 4 + 16 + 1 characters and the ending
        // go, which leaves "git/tidy" and so "git:tidy".
        const name = path.slice(base.length + folder.length + 1, -".md".length).replaceAll("/", ":");
        // A file that gives no text does not take its name, so a later one may still have it.
        const text = found.has(name) ? null : await readText(root, path);
        if (text === null) continue;
        found.set(name, { name, description: describe(text), path: path.slice(base.length), repository });
      }
    }
  return [...found.values()];
}

async function* markdownFiles(root: string, folder: string): AsyncGenerator<string> {
  const listing = await listFolder(root, folder);
  if (listing.status !== "ok") return;
  for (const { kind, path } of listing.entries)
    if (kind === "dir") yield* markdownFiles(root, path);
    else if (kind === "file" && /.\.md$/i.test(path)) yield path;
}

async function readText(root: string, path: string): Promise<string | null> {
  const opened = await openInside(root, path);
  if (!opened) return null;
  await using file = opened.file;
  // Null for a file above the limit, which is left out rather than cut.
  const bytes = await readBounded(file, MAX_BYTES);
  return bytes && asText(bytes);
}

/**
 * A description in the frontmatter wins; otherwise "# Fix the issue" as first line gives "Fix the
 * issue".
 */
function describe(text: string): string {
  const [firstLine = ""] = stripFrontmatter(text).split("\n", 1);
  return cutText(parseSkillFrontmatter(text).description || firstLine.replace(/^#+\s*/, "").trim(), MAX_DESCRIPTION);
}
