import { unsupportedPath } from "../workspace/exclusions.ts";
import { blobDigest } from "../workspace/git/blob-digest.ts";
import type { GitFile } from "../workspace/git/git-files.ts";
import { pathLines, records } from "../workspace/git/git-files.ts";
import { gitOk } from "../workspace/git/git-runner.ts";
import { SYMLINK_MODE } from "../workspace/records.ts";
import { statCopy } from "./copy-files.ts";
import type { GitWriter } from "./git-writer.ts";
import type { ScratchCheckout } from "./scratch-checkout.ts";

const READING = "Reading the merge";

export type MergedFiles = {
  files: ReadonlyMap<string, GitFile>;
  /** Those that Git left unmerged. */
  conflicted: string[];
};

/** Reads what a merge has made of the files in a checkout of ours: of those with conflicts, what lies there now. */
export async function readMergedFiles(git: GitWriter, checkout: ScratchCheckout): Promise<MergedFiles> {
  const files = new Map<string, GitFile>();
  const conflicted = new Set<string>();
  let id = "";
  const listing = gitOk(await git(checkout.call(["ls-files", "--stage", "-z"], { whole: true })), READING);
  for (const record of records(listing)) {
    // "100644 <object id> 0\t<path>"
    const [, octalMode, blob, stage, path] = /^(\d+) (\S+) (\d)\t(.*)$/s.exec(record)!;
    id = blob!;
    if (stage !== "0") conflicted.add(path!);
    else if (octalMode !== "160000" && !unsupportedPath(path!))
      files.set(path!, { mode: Number.parseInt(octalMode!, 8), blob: id });
  }

  const asFiles: { path: string; mode: number }[] = [];
  for (const path of conflicted) {
    if (unsupportedPath(path)) continue;
    const entry = statCopy(checkout.path, path);
    if (entry.kind === "link") {
      const digest = blobDigest(Buffer.byteLength(entry.target), id).update(entry.target);
      files.set(path, { mode: SYMLINK_MODE, blob: digest.digest("hex") });
    } else if (entry.kind === "file") asFiles.push({ path, mode: entry.stat.mode & 0o111 ? 0o100755 : 0o100644 });
  }
  if (asFiles.length > 0) {
    const input = pathLines(asFiles.map(({ path }) => path));
    const hashing = checkout.call(["hash-object", "-w", "--stdin-paths"], { input, whole: true });
    const blobs = gitOk(await git(hashing), READING).split("\n");
    for (const [index, { path, mode }] of asFiles.entries()) files.set(path, { mode, blob: blobs[index]! });
  }
  return { files, conflicted: [...conflicted] };
}
