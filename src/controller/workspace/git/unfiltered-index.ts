import { copyFile, stat, utimes } from "node:fs/promises";
import { join } from "node:path";
import { lookAt, mapConcurrent } from "../../base/paths.ts";
import { blobDigest } from "./blob-digest.ts";
import { contentHash } from "./file-content.ts";
import type { GitData } from "./git-data.ts";
import type { ThrowawayRepository } from "./throwaway-repository.ts";
import { throwawayRepository } from "./throwaway-repository.ts";

/** Runs a git in the checkout's top folder. */
type ReadTop = (argv: string[], options?: { env?: Record<string, string>; input?: string }) => Promise<string>;

/** Later than any file was changed. */
const LATER = 4_000_000_000;

/**
 * Only the filter that wrote a file can tell git that it is still the same, where its time doesn't: a large one that was
 * touched, or one that was written in the same second as the index. An inspection starts no filter, so it gets an index that
 * says so. Null when there is nothing to say.
 */
export async function unfilteredIndex(
  { root, gitDir, commonDir }: GitData,
  { hasFilters }: { hasFilters: boolean },
  git: ReadTop,
): Promise<ThrowawayRepository | null> {
  if (!hasFilters && !lookAt(join(commonDir, "lfs"))) return null;
  const touched = await touchedFiles(git);
  if (touched.size === 0) return null;
  const attributes = await git(["check-attr", "-z", "--stdin", "filter"], { input: [...touched.keys()].join("\0") });
  const filtered = Array.from(attributes.matchAll(/([^\0]+)\0filter\0([^\0]+)\0/g), ([, path, name]) => ({
    path: path!,
    name: name!,
  })).filter(({ name }) => name !== "unspecified" && name !== "unset");
  if (filtered.length === 0) return null;

  const scratch = await throwawayRepository();
  try {
    const path = join(scratch.path, "index");
    const env = { GIT_INDEX_FILE: path };
    const { mtime } = await stat(join(gitDir, "index"));
    await copyFile(join(gitDir, "index"), path);
    // Git goes by the time of a file alone when the index is younger.
    await utimes(path, LATER, LATER);
    const touchedSince = await touchedFiles(git, env);
    await utimes(path, mtime, mtime);
    const same = await mapConcurrent(filtered, 4, async ({ path, name }) => {
      const isSame =
        !touchedSince.has(path) || (name === "lfs" && (await isPointerTo(join(root, path), touched.get(path)!)));
      return isSame ? [path] : [];
    });
    await git(["update-index", "--assume-unchanged", "-z", "--stdin"], { env, input: same.flat().join("\0") });
    return scratch;
  } catch (error) {
    await scratch[Symbol.asyncDispose]();
    throw error;
  }
}

/** The files that git takes for changed, with the objects that it has of them. */
async function touchedFiles(git: ReadTop, env: Record<string, string> = {}): Promise<Map<string, string>> {
  const argv = ["diff-files", "-z", "--no-renames", "--diff-filter=M", "--ignore-submodules=all"];
  // ":100644 100644 <object id> <zeros> M" and the path
  const listed = (await git(argv, { env })).matchAll(/:100\d+ 100\d+ (\S+) \S+ M\0([^\0]+)\0/g);
  return new Map(Array.from(listed, ([, blob, path]) => [path!, blob!]));
}

async function isPointerTo(path: string, blob: string): Promise<boolean> {
  const statAt = Date.now();
  const found = lookAt(path);
  if (!found?.isFile()) return false;
  const hash = await contentHash(path, found, statAt);
  const pointer = `version https://git-lfs.github.com/spec/v1\noid sha256:${hash}\nsize ${found.size}\n`;
  return blobDigest(pointer.length, blob).update(pointer).digest("hex") === blob;
}
