import { devNull } from "node:os";
import { join } from "node:path";
import { git, repositoryLayout } from "./git.ts";
import type { GitFile } from "./git-files.ts";
import { readIndex, records } from "./git-files.ts";
import { gitScratch } from "./git-scratch.ts";
import { NO_FOLDER_PROGRAMS } from "./guarded-repository.ts";
import { readWithGit } from "./run-git.ts";

const FILTERS = ["--name-only", "--get-regexp", String.raw`^filter\..+\.(clean|smudge|process)$`];

/**
 * Finds the files that go through a filter which only the repository's settings name. It is never started here, since an agent
 * may have named it, and without it their contents in Git are not what the person works with.
 */
export async function ownFiltered(root: string, paths: Iterable<string>): Promise<string[]> {
  const { commonDir } = await repositoryLayout(root);
  const own = await git(root, ["config", "--no-includes", "--file", join(commonDir, "config"), ...FILTERS], {
    codes: [1],
  });
  if (!own) return [];
  const env = { ...NO_FOLDER_PROGRAMS, GIT_DIR: devNull };
  const persons = namesIn(await readWithGit({ argv: ["config", ...FILTERS], cwd: gitScratch(), env, codes: [1] }));
  const names = namesIn(own).difference(persons);

  const input = [...paths].join("\0");
  const listing = await git(root, ["check-attr", "-z", "--stdin", "filter"], { input });
  return [...listing.matchAll(/([^\0]*)\0[^\0]*\0([^\0]*)\0/g)].flatMap(([, path, name]) =>
    names.has(name!) ? [path!] : [],
  );
}

/** The same, parted into those that lie in the folder just as Git has them, and all others. */
export async function filteredFiles(
  root: string,
  files: ReadonlyMap<string, GitFile>,
): Promise<{ here: Set<string>; elsewhere: Set<string> }> {
  const here = new Set<string>();
  const elsewhere = new Set<string>();
  const filtered = await ownFiltered(root, files.keys());
  if (filtered.length === 0) return { here, elsewhere };
  const index = await readIndex(root);
  const changed = new Set(records(await git(root, ["diff", "--name-only", "-z"])));
  for (const path of filtered) {
    const isHere = index.files.get(path)?.blob === files.get(path)!.blob && !changed.has(path);
    (isHere ? here : elsewhere).add(path);
  }
  return { here, elsewhere };
}

function namesIn(settings: string): Set<string> {
  return new Set(settings.split("\n").map((line) => line.slice("filter.".length, line.lastIndexOf("."))));
}
