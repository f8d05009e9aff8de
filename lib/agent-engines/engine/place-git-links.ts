import { readdir, readlink } from "node:fs/promises";
import { basename, join } from "node:path";
import type { GitAccess } from "./place-git-access.ts";

/** The links in Git data, by path, with where they lead. */
export type GitLinks = ReadonlyMap<string, string>;

/** What Git writes whenever something is committed, merged or fetched. Nobody shares these between repositories. */
const NEVER_LINKED = /\.git\/(?:.+\/)?(?:[A-Z]+_[A-Z_]+|logs\/(?:HEAD|refs\/.+))$/;

/** What took the place of a link goes as well. A link whose folder is gone is not missed. */
const PUT_BACK = `xargs -0 rm -rf --
while [ $# -gt 0 ]; do
  if [ -d "$(dirname "$1")" ]; then ln -s -- "$2" "$1"; fi
  shift 2
done`;

/** Finds the links that belong in Git data. */
export async function linksIn(git: GitAccess): Promise<GitLinks> {
  return new Map([...(await findLinks(git))].filter(([path]) => !NEVER_LINKED.test(path)));
}

/**
 * The command that puts the links in Git data back as they were; null when they are. Git writes many files by name,
 * wherever a link leads: the message of the person's next commit would land there.
 */
export async function puttingLinksBack(
  git: GitAccess,
  before: GitLinks,
): Promise<{ command: string[]; stdin: string } | null> {
  const now = await findLinks(git);
  const changed = new Set([...now.keys(), ...before.keys()].filter((path) => now.get(path) !== before.get(path)));
  if (changed.size === 0) return null;
  const missing = [...before].filter(([path]) => changed.has(path));
  return { command: ["/bin/sh", "-c", PUT_BACK, "sh", ...missing.flat()], stdin: [...changed].join("\0") };
}

async function findLinks({ written, readOnly }: GitAccess): Promise<Map<string, string>> {
  const links = new Map<string, string>();
  // The person may change those meanwhile, and no command does.
  const searched = new Set(readOnly);
  const search = async (folder: string): Promise<void> => {
    if (searched.has(folder)) return;
    searched.add(folder);
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
    await Promise.all(
      entries.map(async (entry) => {
        const path = join(folder, entry.name);
        if (entry.isSymbolicLink()) links.set(path, await readlink(path).catch(() => ""));
        // There are hundreds of folders with single objects, and Git overwrites none of those.
        else if (entry.isDirectory() && !(basename(folder) === "objects" && /^[0-9a-f]{2}$/.test(entry.name)))
          await search(path);
      }),
    );
  };
  for (const folder of written) await search(folder);
  return links;
}
