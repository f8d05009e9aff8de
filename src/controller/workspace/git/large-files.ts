import { copyFile } from "node:fs/promises";
import { join } from "node:path";
import { lookAt, mapConcurrent } from "../../base/paths.ts";
import { blobDigest } from "./blob-digest.ts";
import { contentHash } from "./file-content.ts";
import type { GitData } from "./git-data.ts";
import type { ThrowawayRepository } from "./throwaway-repository.ts";
import { throwawayRepository } from "./throwaway-repository.ts";

/** Runs a git in the checkout's top folder. */
type ReadTop = (argv: string[], options?: { env?: Record<string, string>; input?: string }) => Promise<string>;

/**
 * Git keeps a pointer in the place of each large file, and only the filter that wrote it can tell git that a touched file
 * is still the same. An inspection starts no filter, so it gets an index that says so: at "index" in the answer's folder.
 * Null when there is nothing to say.
 */
export async function indexForLargeFiles(
  { root, gitDir, commonDir }: GitData,
  git: ReadTop,
): Promise<ThrowawayRepository | null> {
  if (!lookAt(join(commonDir, "lfs"))) return null;
  const touched = new Map<string, string>();
  const listed = await git(["diff-files", "-z", "--no-renames", "--diff-filter=M", "--ignore-submodules=all"]);
  // ":100644 100644 <object id> <zeros> M" and the path
  for (const [, blob, path] of listed.matchAll(/:100\d+ 100\d+ (\S+) \S+ M\0([^\0]+)\0/g)) touched.set(path!, blob!);
  if (touched.size === 0) return null;

  const attributes = await git(["check-attr", "-z", "--stdin", "filter"], { input: [...touched.keys()].join("\0") });
  const large = Array.from(attributes.matchAll(/([^\0]+)\0filter\0lfs\0/g), ([, path]) => path!);
  const same = await mapConcurrent(large, 4, async (path) =>
    (await isPointerTo(join(root, path), touched.get(path)!)) ? [path] : [],
  );
  if (same.flat().length === 0) return null;

  const scratch = await throwawayRepository();
  try {
    const env = { GIT_INDEX_FILE: join(scratch.path, "index") };
    await copyFile(join(gitDir, "index"), env.GIT_INDEX_FILE);
    await git(["update-index", "--assume-unchanged", "-z", "--stdin"], { env, input: same.flat().join("\0") });
    return scratch;
  } catch (error) {
    await scratch[Symbol.asyncDispose]();
    throw error;
  }
}

async function isPointerTo(path: string, blob: string): Promise<boolean> {
  const statAt = Date.now();
  const found = lookAt(path);
  if (!found?.isFile()) return false;
  const hash = await contentHash(path, found, statAt);
  const pointer = `version https://git-lfs.github.com/spec/v1\noid sha256:${hash}\nsize ${found.size}\n`;
  return blobDigest(pointer.length, blob).update(pointer).digest("hex") === blob;
}
