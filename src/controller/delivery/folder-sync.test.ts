/*
 * Runs fetching, reading and pulling against real Git repositories: an origin and a clone of it,
 * made anew in a temporary folder before each test. New commits are made in the origin and reach
 * the clone's remote-tracking branches through fetchRepo; readFolderSync and pullRepo work from
 * those branches and do not fetch by themselves, so a test has to fetch first. The paths are
 * shared through variables that the setup assigns again, while the commit counter runs on from
 * test to test.
 */
import { readFile, rm, stat, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { beforeEach, expect, test } from "vitest";
import { caselessDisk } from "#test/caseless-disk.ts";
import { describeWith } from "#test/machine.ts";
import { createRepository, runGit } from "#test/repository.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { resolveCopySource } from "../workspace/copies/copy-source.ts";
import type { RepoEntry } from "../workspace/records.ts";
import { fetchRepo, pullRepo, readFolderSync } from "./folder-sync.ts";
import { createGitWriter } from "./git-writer.ts";

const git = createGitWriter();
const repoAt = (path: string): RepoEntry => ({
  dir: "app",
  name: "App",
  kind: "git",
  writable: true,
  branch: null,
  remoteHost: null,
  path,
});
const none = new AbortController().signal;
/**
 * Never reset, so each commit writes a number that no earlier one wrote. A repeated text could
 * leave Git with nothing to commit.
 */
let commits = 0;

/** Makes a commit on a branch, which begins at the checked-out one if need be. */
async function commit(root: string, branch: string, path = "theirs") {
  // With -B alone an existing branch would be reset to the checked-out commit. Naming the branch
  // as its own start keeps it where it is; a new one gets no start and so begins at HEAD.
  runGit(root, "checkout", "--quiet", "-B", branch, ...(runGit(root, "branch", "--list", branch) ? [branch] : []));
  await writeFile(join(root, path), `${++commits}\n`);
  runGit(root, "add", path);
  runGit(root, "commit", "--quiet", `--message=${commits}`);
}

let origin: string;
let clone: string;
let scratchRoot: string;
beforeEach(async () => {
  const folder = await temporaryFolder();
  scratchRoot = folder;
  origin = await createRepository(join(folder, "origin"), { a: "1\n", theirs: "0\n" });
  // These exist before the clone is made, so the clone knows each as a remote-tracking branch, all
  // at the first commit.
  for (const branch of ["idle", "behind", "diverged", "remote", "deleted"]) runGit(origin, "branch", branch);
  runGit(folder, "clone", "--quiet", "origin", "clone");
  clone = join(folder, "clone");
});

const sync = async (baseBranch: string | null, includeUntracked = true) =>
  (await readFolderSync([repoAt(clone)], baseBranch, { includeUntracked }))[0];

test("what is told of a branch is what a copy takes and a pull does", async () => {
  // Made before the origin gets new commits, so these stay at the first commit. "remote" is left
  // out on purpose of the table below: it exists in the clone as origin/remote alone.
  for (const branch of ["idle", "behind", "diverged", "deleted"])
    runGit(clone, "branch", "--track", branch, `origin/${branch}`);
  runGit(clone, "branch", "--no-track", "private");
  await commit(clone, "diverged", "ours");
  // "ahead" begins at the commit just made on "diverged", and the push takes that one along. Just
  // the second commit on "ahead" is missing at the remote, hence 1 ahead and 0 behind.
  await commit(clone, "ahead", "ours");
  runGit(clone, "push", "--quiet", "--set-upstream", "origin", "ahead");
  await commit(clone, "ahead", "ours");
  // "main" comes last so that it stays checked out in the origin, whose files are compared with
  // the clone's further down. The origin's commits change "theirs" and the clone's change "ours".
  for (const branch of ["behind", "diverged", "main"]) await commit(origin, branch);
  runGit(origin, "branch", "-D", "deleted");
  runGit(clone, "checkout", "--quiet", "main");
  // This also prunes origin/deleted. The local branch then has no upstream any more and is told as
  // local-only.
  expect(await fetchRepo(git, repoAt(clone), null, none)).toBeNull();

  const told: Record<string, unknown> = {};
  for (const branch of ["main", "behind", "diverged", "ahead", "idle", "private", "remote", "deleted"]) {
    const { state, ahead, behind } = (await sync(branch))!;
    // Has to be asked before the pull, which moves the branch. If the copy takes a commit, the ref
    // it is taken from is noted, otherwise the kind of source.
    const source = await resolveCopySource(repoAt(clone), branch, { includeUntracked: true });
    const taken = source.kind === "commit" ? source.ref : source.kind;
    const { status } = await pullRepo({ git, scratchRoot }, repoAt(clone), branch);
    told[branch] = [state, ahead, behind, taken, status, (await sync(branch))!.state];
  }
  // Each row holds the state, commits ahead, commits behind, what a copy takes, how the pull
  // ended, and the state after it. A copy prefers the remote's branch where the local one is
  // merely behind; a diverged branch keeps the local one and is refused.
  expect(told).toEqual({
    main: ["behind", 0, 1, "refs/remotes/origin/main", "pulled", "up-to-date"],
    behind: ["behind", 0, 1, "refs/remotes/origin/behind", "pulled", "up-to-date"],
    diverged: ["diverged", 1, 1, "refs/heads/diverged", "refused", "diverged"],
    ahead: ["ahead", 1, 0, "refs/heads/ahead", "skipped", "ahead"],
    idle: ["up-to-date", 0, 0, "refs/heads/idle", "up-to-date", "up-to-date"],
    private: ["local-only", 0, 0, "refs/heads/private", "skipped", "local-only"],
    remote: ["up-to-date", 0, 0, "refs/remotes/origin/remote", "up-to-date", "up-to-date"],
    deleted: ["local-only", 0, 0, "refs/heads/deleted", "skipped", "local-only"],
  });
  // "main" is checked out, so its pull must update the files too and not just move the ref.
  expect(await readFile(join(clone, "theirs"), "utf8")).toBe(await readFile(join(origin, "theirs"), "utf8"));

  // What is checked out may have done its work.
  runGit(clone, "checkout", "--quiet", "deleted");
  // Both "deleted" and "private" still stand at the first commit, one behind origin/main.
  // "deleted" counts as finished because its upstream is gone, "private" because it has no commit
  // that the default branch lacks.
  const finished = { defaultBranch: "main", behind: 1 };
  expect(await sync(null)).toMatchObject({ state: "finished", finished: { ...finished, reason: "deleted" } });
  runGit(clone, "checkout", "--quiet", "private");
  expect(await sync(null)).toMatchObject({ state: "finished", finished: { ...finished, reason: "merged" } });
  expect(await pullRepo({ git, scratchRoot }, repoAt(clone), null)).toMatchObject({ status: "skipped" });
  runGit(clone, "checkout", "--quiet", "--detach");
  expect(await sync(null)).toMatchObject({ branch: null, checkedOut: false, state: "detached" });
});

test("the person's own changes are told where a copy takes them along, and a pull leaves them alone", async () => {
  await commit(origin, "main");
  await fetchRepo(git, repoAt(clone), null, none);
  expect(await sync(null)).toMatchObject({ state: "behind", uncommitted: null });
  // One untracked file is enough for a copy to take the folder as it is, so it is told. Without
  // untracked files the copy takes the commit, and nothing is told.
  await writeFile(join(clone, "new"), "");
  expect((await sync(null))!.uncommitted).toEqual({ count: 1, paths: ["new"] });
  expect((await sync(null, false))!.uncommitted).toBeNull();

  // The fetched commit changes this same file, so it stands in the way, while the untracked "new"
  // does not.
  await writeFile(join(clone, "theirs"), "mine");
  expect((await sync(null))!.uncommitted).toEqual({ count: 2, paths: ["new", "theirs"] });
  expect(await pullRepo({ git, scratchRoot }, repoAt(clone), null)).toEqual({
    status: "refused",
    dir: "app",
    name: "App",
    message:
      "Your folder has uncommitted, untracked or ignored work where the new commits go: theirs. Commit or move it aside, then pull. Nothing was changed.",
  });
  expect(await readFile(join(clone, "theirs"), "utf8")).toBe("mine");

  // With "theirs" restored, the one edit left is in "a", which the new commit does not touch.
  runGit(clone, "checkout", "--quiet", "theirs");
  // With this setting Git's own merge may stash the edits and write them back. The pull must not
  // do so even then.
  runGit(clone, "config", "merge.autoStash", "true");
  await writeFile(join(clone, "a"), "mine");
  // The change time moves with every rewrite of the file, even one with the same text, so an equal
  // value later shows that "a" was never put aside.
  const { ctimeMs } = await stat(join(clone, "a"));
  const sha = runGit(origin, "rev-parse", "main").trim();
  expect(await pullRepo({ git, scratchRoot }, repoAt(clone), null)).toEqual({
    status: "pulled",
    dir: "app",
    name: "App",
    branch: "main",
    upstream: "origin/main",
    count: 1,
    sha,
  });
  expect(runGit(clone, "rev-parse", "HEAD").trim()).toBe(sha);
  expect(runGit(clone, "status", "--short")).toBe(" M a\n?? new\n");
  expect((await stat(join(clone, "a"))).ctimeMs).toBe(ctimeMs);
});

test("a branch that is checked out elsewhere is not moved from here", async () => {
  runGit(clone, "branch", "--track", "behind", "origin/behind");
  // The clone itself has "main" checked out, so just the ref of "behind" would be moved from here,
  // and the files in the other worktree would no longer match their branch.
  runGit(clone, "worktree", "add", "--quiet", "../other", "behind");
  await commit(origin, "behind");
  await fetchRepo(git, repoAt(clone), null, none);
  expect(await pullRepo({ git, scratchRoot }, repoAt(clone), "behind")).toMatchObject({
    status: "refused",
    message: expect.stringMatching(/^behind is checked out in another worktree \(.*other\)\. Pull there/),
  });
});

test("fetching removes no branch and no tag that only the person has", async () => {
  runGit(clone, "tag", "mine");
  // With this refspec a pruning fetch would delete the tag "mine", which the origin lacks.
  // fetchRepo passes on the refspecs that write to refs/remotes/ and leaves this one out.
  runGit(clone, "config", "--add", "remote.origin.fetch", "+refs/tags/*:refs/tags/*");
  runGit(clone, "config", "fetch.pruneTags", "true");
  runGit(origin, "branch", "-D", "deleted");
  expect(await fetchRepo(git, repoAt(clone), null, none)).toBeNull();
  expect(runGit(clone, "tag")).toBe("mine\n");
  // Pruning still works for remote-tracking branches.
  expect(runGit(clone, "branch", "--remotes", "--list", "*/deleted")).toBe("");

  // Its branches are the remote's own, and a fetch would make them that again.
  runGit(clone, "clone", "--quiet", "--mirror", origin, "../mirror");
  // A mirror's refspec writes to all refs, so pruning would delete "mine". fetchRepo finds no
  // refspec for refs/remotes/ there and answers null without fetching.
  runGit(join(clone, "../mirror"), "worktree", "add", "--quiet", "-b", "mine", "../checkout");
  const checkout = join(clone, "../checkout");
  expect(await fetchRepo(git, repoAt(checkout), null, none)).toBeNull();
  expect(runGit(checkout, "branch", "--list", "mine")).toBe("* mine\n");
});

test("a remote that can't be fetched is told, and one that is missing is no failure", async () => {
  runGit(clone, "remote", "set-url", "origin", "http://127.0.0.1:9/app.git");
  const offline = await fetchRepo(git, repoAt(clone), null, none);
  // Either sentence will do, as it depends on how Git's output is classified.
  expect(offline).toMatch(/^Git couldn't (reach|check) origin/);
  await rm(origin, { recursive: true });
  runGit(clone, "remote", "set-url", "origin", origin);
  expect(await fetchRepo(git, repoAt(clone), null, none)).toMatch(
    /^Git couldn't check origin for new commits: fatal: '.*origin' does not appear to be a git repository/,
  );
  // An aborted fetch rejects with the signal's reason instead of answering a sentence, so the
  // caller can tell the two apart.
  await expect(fetchRepo(git, repoAt(clone), null, AbortSignal.abort(new Error("Closing.")))).rejects.toThrow(
    "Closing.",
  );
  runGit(clone, "remote", "remove", "origin");
  expect(await fetchRepo(git, repoAt(clone), null, none)).toBeNull();
});

test("no pull writes files as only the repository's own filters can read them", async () => {
  runGit(clone, "config", "filter.lock.smudge", "tr A-Z a-z");
  runGit(clone, "config", "filter.lock.clean", "tr a-z A-Z");
  // The order matters: the first round brings the attributes and passes, as no filter applies to
  // them. From then on "theirs" is filtered in the clone, so the second round is refused.
  for (const path of [".gitattributes", "theirs"]) {
    await writeFile(join(origin, path), "theirs filter=lock\n");
    runGit(origin, "add", path);
    runGit(origin, "commit", "--quiet", `--message=${path}`);
    await fetchRepo(git, repoAt(clone), null, none);
    const pulled = await pullRepo({ git, scratchRoot }, repoAt(clone), null);
    expect(pulled).toMatchObject(
      path === "theirs" ? { status: "refused", message: expect.stringContaining("for theirs.") } : { status: "pulled" },
    );
  }
  expect(await readFile(join(clone, "theirs"), "utf8")).toBe("0\n");
});

describeWith("a disk that ignores letter case", "on a Mac's disk", () => {
  test("no pull takes uncommitted work away that lies there by another spelling", async () => {
    const disk = await caselessDisk();
    const shared = await createRepository(join(disk, "origin"), { a: "1\n", "Build/rules": "1\n" });
    runGit(disk, "clone", "--quiet", "origin", "clone");
    const root = join(disk, "clone");
    // The rename is merely staged here and goes into the next commit, together with a file
    // "build". On this disk that name is the same as the person's folder "Build".
    runGit(shared, "mv", "Build", "moved");
    await commit(shared, "main", "build");
    await commit(shared, "main", "README.md");
    await writeFile(join(root, "Build/rules"), "edited\n");
    await writeFile(join(root, "Readme.md"), "new\n");
    // Staged but never committed, this collides with the incoming README.md. The message names
    // both paths as the person spelled them.
    runGit(root, "add", "Readme.md");
    await fetchRepo(git, repoAt(root), null, none);

    expect(await pullRepo({ git, scratchRoot }, repoAt(root), null)).toMatchObject({
      status: "refused",
      message: expect.stringContaining("where the new commits go: Build/rules, Readme.md."),
    });
    expect(await readFile(join(root, "Build/rules"), "utf8")).toBe("edited\n");

    // Committing everything and then dropping that commit leaves the folder clean at its old
    // commit, so the same pull now goes through.
    runGit(root, "commit", "--quiet", "--all", "--message=Ours");
    runGit(root, "reset", "--quiet", "--hard", "HEAD~1");
    expect(await pullRepo({ git, scratchRoot }, repoAt(root), null)).toMatchObject({ status: "pulled" });
    expect(runGit(root, "status", "--porcelain")).toBe("");
  });
});
