/*
 * Sets up a repository, a thread's copy of it with a checkpoint, and a scratch checkout, all under
 * one base folder, and hands back the means to commit from the copy. A test changes files under
 * `copyRoot`, and `commit` finds them by comparing with the checkpoint. `git` and `look` read the
 * person's repository, so that its state before and after a commit can be compared.
 */
import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import type { CommitRequest } from "../../src/controller/delivery/commit.ts";
import { commitThreadChanges } from "../../src/controller/delivery/commit.ts";
import { createGitWriter } from "../../src/controller/delivery/git-writer.ts";
import { openScratch } from "../../src/controller/delivery/scratch-checkout.ts";
import { createCheckpoint } from "../../src/controller/workspace/copies/checkpoint.ts";
import { copyChanges } from "../../src/controller/workspace/files/changes.ts";
import { createRepository, runGit } from "./repository.ts";
import { temporaryFolder } from "./temporary-folder.ts";
import type { CopiedFile } from "./thread-copy.ts";
import { putFile } from "./thread-copy.ts";

/** A repository of the person's with these files in its first commit, and a thread's copy of it. */
export async function copiedRepository(files: Record<string, CopiedFile>, folder?: string) {
  const base = folder ?? (await temporaryFolder());
  const root = join(base, "person");
  const copyRoot = join(base, "thread/files");
  // The files go to disk first, since `createRepository` is given none of its own.
  for (const [path, file] of Object.entries(files)) await putFile(root, path, file);
  await createRepository(root, {});
  await mkdir(copyRoot, { recursive: true });
  // Taken before the caller can touch the copy, so that whatever differs later counts as the
  // thread's change.
  const checkpoint = await createCheckpoint(root, copyRoot, undefined, { includeUntracked: true });
  const scratchRoot = await openScratch(base);
  // Trimming also takes the leading blank of the first line: a status of " M a.txt" comes back as
  // "M a.txt".
  const git = (...argv: string[]) => runGit(root, ...argv).trim();
  return {
    root,
    copyRoot,
    checkpoint,
    scratchRoot,
    git,
    /** What of the person's no commit may change, besides the thread's branch. */
    look: () => [
      git("status", "--porcelain", "--ignored"),
      git("ls-files", "--stage"),
      git("for-each-ref")
        .split("\n")
        .filter((ref) => !ref.endsWith("/thread")),
      git("worktree", "list"),
    ],
    /** Commits what the copy changed onto the branch "thread". */
    async commit(more: Partial<CommitRequest> = {}) {
      // Compared with the first checkpoint at every call, so a second commit lists the changes of
      // the first again unless `more` says otherwise.
      const { files } = await copyChanges(copyRoot, checkpoint);
      return commitThreadChanges({
        git: createGitWriter(),
        repoRoot: root,
        copyRoot,
        checkpoint,
        changed: files.map(({ path }) => path),
        committed: {},
        branch: { name: "thread", tip: null },
        identity: { name: "Ada", email: "ada@example.com" },
        scratchRoot,
        message: async () => null,
        fallbackSubject: "Sell hats",
        ...more,
      });
    },
  };
}
