import { mkdir, mkdtempDisposable, rm, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { WikiHistoryItem } from "#ipc/wiki.ts";
import type { WikiChange } from "#lib/wiki/engine/types.ts";
import { ensureOwnedDirectory, lstatIfPresent } from "../base/paths.ts";
import { gitScratch } from "../workspace/git/git-scratch.ts";
import { WikiGitError, wikiGit, wikiGitBlob } from "./wiki-git.ts";

const LOCKS = ["config.lock", "HEAD.lock", "refs/heads/main.lock"];

/** Makes a repository, or gives one that has only its pages and their history the rest. */
export async function makeRepository(path: string): Promise<void> {
  await wikiGit(dirname(path), ["init", "--quiet", "--bare", "--template=", "--initial-branch=main", path]);
  // The database records a commit as soon as it has arrived, so a power cut must not take it away again.
  await wikiGit(path, ["config", "core.fsync", "all"]);
}

/** One bare repository for each space. Which commit a space stands at, the database says, not the branch. */
export class WikiRepositories {
  readonly #dataDir: string;

  constructor(dataDir: string) {
    this.#dataDir = dataDir;
  }

  #path(spaceId: string): string {
    return join(this.#dataDir, "wiki", `${spaceId}.git`);
  }

  /** Makes the space's repository ready for a change. One that was only half made is completed. */
  async ensure(spaceId: string, head: string | null): Promise<void> {
    const path = this.#path(spaceId);
    const found = await lstatIfPresent(path);
    if (found && !found.isDirectory()) throw new Error("Wiki storage must be an ordinary directory.");
    // A git that was killed leaves its locks behind. Nobody else writes here, and only one change at a time.
    for (const lock of LOCKS) await rm(join(path, lock), { force: true });
    if (found && head) return;
    await ensureOwnedDirectory(this.#dataDir, "wiki");
    await makeRepository(path);
  }

  /** Runs an action on a working folder that holds these files of the head, or all. */
  async withCheckout<Result>(
    spaceId: string,
    { head, files }: { head: string | null; files: "all" | readonly string[] },
    action: (folder: string) => Promise<Result>,
  ): Promise<Result> {
    await using folder = await mkdtempDisposable(join(gitScratch(), "wiki-"));
    const { path } = folder;
    if (head) {
      // A copy of the repository would share its files by hard links, which no backup takes.
      await wikiGit(path, ["clone", "--quiet", "--no-checkout", "--shared", this.#path(spaceId), "."]);
      if (files !== "all") await checkOutOnly(path, files);
      await wikiGit(path, ["checkout", "--quiet", "-B", "main", head]);
    } else await wikiGit(path, ["init", "--quiet", "--initial-branch=main"]);
    return await action(path);
  }

  /** Commits what changed in a working folder, and answers where the space stands then. */
  async record(
    spaceId: string,
    head: string | null,
    { folder, message, author }: Pick<WikiChange, "message" | "author"> & { folder: string },
  ): Promise<string> {
    await wikiGit(folder, ["add", "-A"]);
    if (head && !(await wikiGit(folder, ["status", "--porcelain"]))) return head;
    await wikiGit(folder, ["commit", "--quiet", "--allow-empty", "-m", message], author);
    const revision = (await wikiGit(folder, ["rev-parse", "HEAD"])).trim();
    await wikiGit(folder, ["push", "--quiet", "--force", this.#path(spaceId), "HEAD:refs/heads/main"]);
    return revision;
  }

  /** Whether the space was ever at a revision. */
  async has(spaceId: string, revision: string): Promise<boolean> {
    try {
      await wikiGit(this.#path(spaceId), ["cat-file", "-e", `${revision}^{commit}`]);
      return true;
    } catch (error) {
      if (error instanceof WikiGitError && error.code !== null) return false;
      throw error;
    }
  }

  readFile(spaceId: string, revision: string, file: string): Promise<Buffer | null> {
    return wikiGitBlob(this.#path(spaceId), revision, file);
  }

  /** Whether these files are the same at both revisions. */
  async isSame(spaceId: string, revisions: readonly [string, string], files: readonly string[]): Promise<boolean> {
    try {
      await wikiGit(this.#path(spaceId), ["diff", "--quiet", ...revisions, "--", ...files]);
      return true;
    } catch (error) {
      // They differ, or one of the revisions is none of this space.
      if (error instanceof WikiGitError && error.code !== null) return false;
      throw error;
    }
  }

  /** The commits that touched a file, the newest first. */
  async history(
    spaceId: string,
    { upTo, file, limit }: { upTo: string; file: string; limit: number },
  ): Promise<WikiHistoryItem[]> {
    const format = "--format=%H%x09%an%x09%ae%x09%aI%x09%s";
    const log = await wikiGit(this.#path(spaceId), ["log", `--max-count=${limit}`, format, upTo, "--", file]);
    return log
      .split("\n")
      .filter(Boolean)
      .map((line) => {
        const [sha = "", authorName = "", authorEmail = "", committedAt = "", ...message] = line.split("\t");
        return {
          sha,
          authorName,
          authorEmail,
          committedAt,
          message: message.join("\t"),
        };
      });
  }
}

/** Leaves all other files out of a working folder: writing and removing thousands takes most of a change's time. */
async function checkOutOnly(folder: string, files: readonly string[]): Promise<void> {
  await wikiGit(folder, ["config", "core.sparseCheckout", "true"]);
  const info = join(folder, ".git", "info");
  await mkdir(info, { recursive: true });
  await writeFile(join(info, "sparse-checkout"), files.map((file) => `/${file}\n`).join(""));
}
