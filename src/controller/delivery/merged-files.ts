import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { unsupportedPath } from "../workspace/exclusions.ts";
import { blobDigest } from "../workspace/git/blob-digest.ts";
import type { GitFile } from "../workspace/git/git-files.ts";
import { pathLines, records } from "../workspace/git/git-files.ts";
import { gitOk } from "../workspace/git/git-runner.ts";
import type { Checkpoint } from "../workspace/records.ts";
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

type Start = {
  git: GitWriter;
  checkpoint: Pick<Checkpoint, "files">;
  /** Where the starting contents of the copy lie. */
  objectsRoot: string;
};

/**
 * Ends the conflicts in files of which the base has just what the thread's copy started with: the person committed them since,
 * and what the thread built upon that holds all of it. Answers whether no other conflict is left.
 */
export async function keepBuiltUpon(
  { checkpoint, git, objectsRoot }: Start,
  checkout: ScratchCheckout,
): Promise<boolean> {
  const listing = gitOk(await git(checkout.call(["ls-files", "--unmerged", "-z"], { whole: true })), READING);
  const sides = new Map<string, { own?: string; theirs?: string }>();
  for (const record of records(listing)) {
    const [, file, stage, path] = /^(\d+ \S+) (\d)\t(.*)$/s.exec(record)!;
    const known = sides.get(path!) ?? {};
    sides.set(path!, stage === "2" ? { ...known, own: file! } : stage === "3" ? { ...known, theirs: file! } : known);
  }
  const kept: string[] = [];
  for (const [path, { own, theirs }] of sides) {
    const start = checkpoint.files[path];
    const blob = theirs?.split(" ")[1];
    if (!own || !blob || !start || start.mode === SYMLINK_MODE) continue;
    const content = await readFile(join(objectsRoot, start.hash));
    if (blobDigest(content.length, blob).update(content).digest("hex") === blob) kept.push(`${own}\t${path}\0`);
  }
  if (kept.length === 0) return false;
  gitOk(await git(checkout.call(["update-index", "-z", "--index-info"], { input: kept.join("") })), READING);
  const paths = kept.map((entry) => entry.slice(entry.indexOf("\t") + 1)).join("");
  gitOk(await git(checkout.call(["checkout-index", "--force", "-z", "--stdin"], { input: paths })), READING);
  return kept.length === sides.size;
}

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
