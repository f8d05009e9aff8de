/*
 * Runs mergeThreadBranch against real Git repositories in temporary folders and checks both its
 * answer and what it leaves behind. withThread builds a repository whose thread branch is one
 * commit ahead of main, along with the request to merge it. Its look() takes a snapshot of refs,
 * index, status, stash and diff, and a refused merge must give the same snapshot before and after.
 * atMerge wraps the shared writer so that a test can act between the last check and the command
 * that moves a branch. The later tests use this, a filter that kills Git, or a full disk to
 * interrupt a merge halfway.
 */
import { execFile } from "node:child_process";
import { hash } from "node:crypto";
import { existsSync, writeFileSync } from "node:fs";
import { mkdir, readdir, readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import { promisify } from "node:util";
import { expect, test, vi } from "vitest";
import { describeWith } from "#test/machine.ts";
import { createRepository, runGit } from "#test/repository.ts";
import { smallDisk } from "#test/small-disk.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { putFile } from "#test/thread-copy.ts";
import type { GitRunner } from "../workspace/git/git-runner.ts";
import type { GitWriter } from "./git-writer.ts";
import { createGitWriter } from "./git-writer.ts";
import type { MergeRequest } from "./merge.ts";
import { mergeThreadBranch } from "./merge.ts";

const git = createGitWriter();

/** A repository on main, and a thread's branch with one more commit. */
async function withThread(folder: string, content = "2\n") {
  const root = await createRepository(join(folder, "hats"), {
    a: "1\n",
    "old/b": "1\n",
    c: "1\n",
    ".gitignore": "*.log\n",
  });
  const run = (...argv: string[]) => runGit(root, ...argv).trim();
  run("checkout", "--quiet", "-b", "thread");
  run("rm", "--quiet", "old/b");
  // These paths feed the table of refusals: a changes, new/d comes in a new folder, old turns from
  // a folder into a file, and build.log is a path that .gitignore covers.
  for (const path of ["a", "new/d", "old", "build.log"]) await putFile(root, path, content);
  // Without --force, Git would leave out build.log, which matches *.log.
  run("add", "--all", "--force");
  run("commit", "--quiet", "--message=Second");
  const tip = run("rev-parse", "HEAD");
  // Going back to main takes the thread's files out of the folder again, so new/d and build.log
  // are free until a test puts something there.
  run("checkout", "--quiet", "main");
  // Beside the repository, not in it, so that it never shows up in the status that look()
  // compares.
  const scratchRoot = join(folder, "scratch");
  await mkdir(scratchRoot);
  const request: MergeRequest = { git, repoRoot: root, branch: { name: "thread", tip }, scratchRoot };
  return {
    root,
    run,
    tip,
    request,
    /** All that a merge could change. */
    look: () => [
      run("status", "--porcelain", "--ignored", "--branch"),
      run("for-each-ref"),
      run("rev-parse", "HEAD"),
      run("ls-files", "--stage"),
      run("stash", "list"),
      hash("sha256", run("diff")),
    ],
  };
}

type Thread = Awaited<ReturnType<typeof withThread>>;
/**
 * The answer is matched in part, so a row names only the fields that matter to it. What stands in
 * the last place overrides fields of the request.
 */
type Case = [state: string, prepare: (thread: Thread) => unknown, answer: object, more?: Partial<MergeRequest>];

/**
 * Takes the path first and the thread later, so that a row of the table can use the result as its
 * prepare step. It reads nothing but root, which is why some tests pass an object with only that.
 */
const write =
  (path: string, text = "mine") =>
  ({ root }: Thread) =>
    putFile(root, path, text);

const REFUSALS: Case[] = [
  [
    "the thread's branch moved",
    ({ run }) => run("branch", "--force", "thread", "main"),
    { reason: "branch-moved", target: null },
  ],
  [
    "no branch is checked out",
    ({ run }) => run("checkout", "--quiet", "--detach"),
    { reason: "detached", target: null },
  ],
  [
    "another branch is checked out than confirmed",
    () => {},
    { reason: "switched", target: "main" },
    { expectTarget: "other" },
  ],
  [
    "the person looks at the thread's own branch",
    ({ run }) => run("checkout", "--quiet", "thread"),
    { reason: "switched", message: expect.stringContaining("Check out the branch that the work goes into") },
  ],
  [
    "the target is checked out elsewhere",
    ({ run }) => {
      run("checkout", "--quiet", "-b", "other");
      // Git checks out a branch in one worktree at a time, so the folder has to leave main before
      // this can take it.
      run("worktree", "add", "--quiet", "../elsewhere", "main");
    },
    { reason: "checked-out", target: "main" },
    { baseBranch: "main" },
  ],
  ["the target is gone", () => {}, { reason: "branch-moved", target: "gone" }, { baseBranch: "gone" }],
  [
    "the target holds the work",
    ({ run }) => run("merge", "--quiet", "thread"),
    { status: "already-merged", target: "main" },
  ],
  [
    "the target holds the work, and the thread's branch was deleted",
    ({ run }) => {
      run("merge", "--quiet", "thread");
      // A plain --delete is enough, as main already holds the commit. The commit can still be
      // found by its hash, so checkMerge gets as far as comparing histories and answers
      // "already-merged" instead of "branch-moved".
      run("branch", "--quiet", "--delete", "thread");
    },
    { status: "already-merged", target: "main" },
  ],
  [
    "the thread's branch was deleted before it was merged",
    ({ run }) => run("branch", "--quiet", "-D", "thread"),
    { reason: "branch-moved", target: null, message: expect.stringContaining("run “git branch thread ") },
  ],
  [
    "the target has another commit",
    ({ run }) => run("commit", "--allow-empty", "-m", "Theirs"),
    { reason: "behind", target: "main" },
  ],
  [
    "the target has another history",
    ({ run }) => {
      // An orphan branch starts without a parent, so its first commit shares none with the thread
      // and merge-base finds nothing.
      run("checkout", "--quiet", "--orphan", "other");
      run("commit", "--quiet", "--message=Other");
    },
    { reason: "unrelated", target: "other" },
  ],
  [
    "a rebase has stopped",
    ({ root }) => mkdir(join(root, ".git/rebase-merge")),
    { reason: "in-progress", target: "main" },
  ],
  ["a file that changes was edited", write("a"), { reason: "dirty", paths: ["a"] }],
  ["a new file's path is taken", write("new/d"), { reason: "dirty", paths: ["new/d"] }],
  ["an ignored file's path is taken", write("build.log"), { reason: "dirty", paths: ["build.log"] }],
  ["a file lies where a folder comes", write("new"), { reason: "dirty", paths: ["new"] }],
  ["a folder holds more where a file comes", write("old/mine"), { reason: "dirty", paths: ["old/mine"] }],
];

test.for(REFUSALS)("nothing changes when %s", async ([, prepare, answer, more]) => {
  const thread = await withThread(await temporaryFolder());
  await prepare(thread);
  // Taken after the preparation, so that only what the merge itself does can make a difference.
  const before = thread.look();
  expect(await mergeThreadBranch({ ...thread.request, ...more })).toMatchObject(answer);
  expect(thread.look()).toEqual(before);
});

test("a merge changes the files of the folder, and leaves the person's own work alone", async () => {
  const { look, request, root, run, tip } = await withThread(await temporaryFolder());
  await write("c")({ root } as Thread);
  await write("other")({ root } as Thread);
  // A tag of the same name makes a bare "main" ambiguous. That is also why the branch is read
  // below by its full ref.
  run("tag", "main");
  // With this setting a plain git merge would squash and leave main where it was, so the merge
  // must not go by it.
  run("config", "branch.main.mergeOptions", "--squash");
  expect(await mergeThreadBranch(request)).toEqual({ status: "merged", target: "main", sha: tip });
  // Git prints " M c"; the leading space is lost because run trims its output.
  expect(run("status", "--porcelain")).toBe("M c\n?? other");
  expect(run("rev-parse", "refs/heads/main")).toBe(tip);
  // The fifth entry of look() is the stash list: the person's edits were not left in a stash.
  expect(look()[4]).toBe("");
});

test("a branch that is not checked out moves without any file", async () => {
  const { request, run, tip } = await withThread(await temporaryFolder());
  // There is no local branch next, only the one of origin. The second round therefore has to
  // create the branch, where the first moves an existing one.
  run("update-ref", "refs/remotes/origin/next", "main");
  for (const baseBranch of ["main", "next"]) {
    run("checkout", "--quiet", "--detach", "main");
    expect(await mergeThreadBranch({ ...request, baseBranch })).toEqual({
      status: "merged",
      target: baseBranch,
      sha: tip,
    });
    expect(run("rev-parse", baseBranch)).toBe(tip);
    expect(run("log", "--walk-reflogs", "-1", "--format=%gs", baseBranch)).toBe("tarnwick: fast-forward");
    expect(run("status", "--porcelain")).toBe("");
    // Only the ref was moved, so the detached HEAD is still at the old commit. This puts main back
    // there for the next round.
    run("update-ref", "refs/heads/main", "HEAD");
  }
});

test("a Git that is killed among the files leaves the folder as it was, and no lock", async () => {
  const thread = await withThread(await temporaryFolder());
  const { request, root, run, tip } = thread;
  await putFile(root, ".git/info/attributes", "new/* filter=fatal\n");
  // The filter runs while Git writes new/d. The first time it leaves a marker and kills the Git
  // that started it; once the marker exists it just passes the content through, so the second
  // merge can succeed.
  run("config", "filter.fatal.smudge", "test -e .git/killed || { touch .git/killed; kill -9 $PPID; }; cat");
  const before = thread.look();
  expect(await mergeThreadBranch(request)).toMatchObject({ status: "refused", reason: "failed" });
  // Shows that the filter did run, so the refusal above did not come from something earlier.
  expect(await readdir(join(root, ".git"))).toContain("killed");
  expect(thread.look()).toEqual(before);
  // A leftover index lock would make this second attempt fail.
  expect(await mergeThreadBranch(request)).toEqual({ status: "merged", target: "main", sha: tip });
});

/** What happens in the folder just before a merge begins there, and what just after. */
function atMerge(before: () => unknown, after = () => {}): GitWriter {
  let isFirst = true;
  const run: GitRunner = async (call) => {
    const isNow = isFirst && (call.argv.includes("--ff-only") || call.argv[0] === "update-ref");
    // Cleared before anything is awaited, so that later calls, such as those that undo a merge, go
    // straight through.
    if (isNow) isFirst = false;
    if (isNow) await before();
    const result = await git(call);
    if (isNow) after();
    return result;
  };
  return Object.assign(run, git);
}

test("a commit that the person is making keeps its files, and the merge waits for it", async () => {
  const { request, root, run } = await withThread(await temporaryFolder());
  await write("c")({ root } as Thread);
  // The commit hangs in its hook until .git/refused appears, which atMerge writes only after the
  // merge's first attempt has returned. The two are thus sure to overlap.
  const hook = "#!/bin/sh\ntouch .git/began\nuntil test -e .git/refused; do sleep 0.1; done\n";
  await putFile(root, ".git/hooks/pre-commit", { text: hook, mode: 0o755 });
  const commit = promisify(execFile)("git", ["-c", "user.name=A", "-c", "user.email=a@b", "commit", "-qam", "Mine"], {
    cwd: root,
  });
  const begun = () => vi.waitUntil(() => existsSync(join(root, ".git/began")));
  const merge = mergeThreadBranch({
    ...request,
    git: atMerge(begun, () => writeFileSync(join(root, ".git/refused"), "")),
  });
  await commit;
  // checkMerge says "behind" once main has a commit that the thread lacks, here the person's
  // finished one.
  expect(await merge).toMatchObject({ status: "refused", reason: "behind", target: "main" });
  // The four files from the start: the person's commit neither took in the thread's files nor lost
  // old/b.
  expect(run("ls-tree", "-r", "--name-only", "main").split("\n")).toEqual([".gitignore", "a", "c", "old/b"]);
  expect(run("status", "--porcelain")).toBe("");
});

test.for([
  ["--skip-worktree", "2\n"],
  ["--assume-unchanged", "2\n"],
  ["--skip-worktree", null],
  ["--assume-unchanged", null],
] as const)("a merge that Git refuses leaves a file alone that is hidden from it (%s, %j)", async ([option, text]) => {
  const thread = await withThread(await temporaryFolder());
  const { request, root, run } = thread;
  run("update-index", option, "a");
  await rm(join(root, "a"));
  if (text !== null) await write("a", text)(thread);
  await write("a.txt")(thread);
  // The flags that hide a file do not show in look(), so ls-files -v is compared as well.
  const before = [...thread.look(), run("ls-files", "-v")];
  // Comes after the checks have passed, so it is Git that finds an untracked file in its way.
  const outcome = await mergeThreadBranch({ ...request, git: atMerge(() => write("new/d")(thread)) });
  expect(outcome).toMatchObject({ status: "refused" });
  // Removes what the test itself put there. Without force this fails if the folder is missing, so
  // it also proves that the merge got as far as its first move.
  await rm(join(root, "new"), { recursive: true });
  expect([...thread.look(), run("ls-files", "-v")]).toEqual(before);
  // Git does not report a hidden file as changed or missing, so the status could not tell.
  expect(existsSync(join(root, "a"))).toBe(text !== null);
});

test("a merge takes its commits back from a branch to which the person has just switched", async () => {
  const thread = await withThread(await temporaryFolder());
  const { look, request, run } = thread;
  run("branch", "dev");
  await write("c")(thread);
  run("checkout", "--quiet", "dev");
  // Taken on dev, where the person ends up. Both branches are at the same commit, so the edit of c
  // is carried along by each checkout.
  const before = look();
  run("checkout", "--quiet", "main");
  const outcome = await mergeThreadBranch({ ...request, git: atMerge(() => run("checkout", "--quiet", "dev")) });
  expect(outcome).toMatchObject({ status: "refused", reason: "switched" });
  expect(look()).toEqual(before);
});

test("a branch that the person is just checking out stays with its files", async () => {
  const { look, request, run } = await withThread(await temporaryFolder());
  const before = look();
  run("checkout", "--quiet", "--detach");
  // Runs just before update-ref, when moveTarget has already checked for the second time. Moving
  // main now would leave the files and index of the folder behind their branch.
  const git = atMerge(() => run("checkout", "--quiet", "main"));
  expect(await mergeThreadBranch({ ...request, git, baseBranch: "main" })).toMatchObject({ reason: "branch-moved" });
  expect(look()).toEqual(before);
});

describeWith("the right to mount a disk", "a full disk", () => {
  test("a merge for which there is no room leaves the folder as it was", async () => {
    const disk = await smallDisk();
    // The text has 20 bytes, so each of the thread's four files holds 800,000 and all of them
    // 3,200,000.
    const thread = await withThread(disk.folder, "Hats are sold here.\n".repeat(40_000));
    await write("c")(thread);
    thread.run("add", "c");
    const before = thread.look();
    const outcomes = new Set<string>();
    // Goes through 0, 900,000, 1,800,000, 2,700,000 and 3,600,000: about one more file fits each
    // time, and only the last exceeds the total.
    for (let left = 0; left < 4_000_000; left += 900_000) {
      disk.fill(left);
      // A rejection is allowed here as well as a refusal; what counts is that the folder is
      // unchanged.
      const outcome = await mergeThreadBranch(thread.request).catch((error) => error);
      disk.free();
      outcomes.add(outcome.status);
      if (outcome.status === "merged") break;
      expect(thread.look()).toEqual(before);
    }
    // Without this, a merge that failed at every size would pass.
    expect(outcomes).toContain("merged");
    expect(await readFile(join(thread.root, "c"), "utf8")).toBe("mine");
  });
});
