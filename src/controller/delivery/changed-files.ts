import type { CommitFile } from "#ipc/delivery.ts";
import { git } from "../workspace/git/git.ts";
import { records } from "../workspace/git/git-files.ts";

const STATUS: Record<string, CommitFile["status"]> = { A: "added", D: "deleted", R: "renamed" };

/** What changed between two commits. `renames` finds the files that only moved; else each is a deleted and an added one. */
export async function changedFiles(
  repoRoot: string,
  [parent, sha]: readonly [string, string],
  { renames = false } = {},
): Promise<CommitFile[]> {
  const options = ["-r", "-z", renames ? "--find-renames" : "--no-renames", "--raw", "--numstat"];
  const listing = records(await git(repoRoot, ["diff-tree", ...options, parent, sha]));
  const next = () => listing.next().value!;
  const files = new Map<string, CommitFile>();
  for (const record of listing) {
    // First ":100644 100644 <object id> <object id> R90", the old path and the new one, or one path of any other letter.
    if (record.startsWith(":")) {
      const letter = record[record.lastIndexOf(" ") + 1]!;
      const oldPath = letter === "R" ? next() : null;
      const path = next();
      const status = STATUS[letter] ?? "modified";
      files.set(path, { path, oldPath, status, additions: 0, deletions: 0, binary: false });
      continue;
    }
    // Then "12\t3\t<path>", where a renamed file's two paths follow instead, and "-" where no lines can be counted.
    const [, additions, deletions, path] = /^(\S+)\t(\S+)\t(.*)$/s.exec(record)!;
    if (path === "") next();
    const file = files.get(path || next())!;
    file.additions = Number(additions) || 0;
    file.deletions = Number(deletions) || 0;
    file.binary = additions === "-";
  }
  return [...files.values()];
}

/** The paths at which two commits, or two trees, differ. */
export async function pathsBetween(repoRoot: string, from: string, to: string): Promise<string[]> {
  const options = ["-r", "--name-only", "-z", "--no-renames"];
  return [...records(await git(repoRoot, ["diff-tree", ...options, from, to]))].sort();
}
