/*
 * Checks which source a copy is taken from, the working folder or a commit, and how that choice is
 * named. Most tests run real Git commands on a clone and its origin, then compare short texts such
 * as "theirs refs/remotes/origin/far", which `take` builds from the resolved source. The later
 * tests use folders that hold repositories, to check the name of a whole project and the plan of
 * its copy.
 */
import { rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createRepository, runGit } from "#test/repository.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { putFile } from "#test/thread-copy.ts";
import { detectFolderLayout } from "../folders/layout.ts";
import { planCopy } from "./copy-plan.ts";
import { projectSourceHead, projectSourceKey, readProjectSourceHead, resolveCopySource } from "./copy-source.ts";

/** A clone whose branches stand in every way to those of its origin, and the names of the commits in it. */
async function clone() {
  const folder = await temporaryFolder();
  const origin = await createRepository(join(folder, "origin"), { a: "1\n" });
  for (const branch of ["behind", "diverged", "even", "ahead"]) runGit(origin, "branch", branch);
  runGit(folder, "clone", "--quiet", "origin", "clone");
  const root = join(folder, "clone");
  // Maps each commit hash to the side that made it, so that expectations need no hashes.
  const commits = new Map<string, string>();
  // The message holds repository and branch because empty commits with the same parent, author and
  // second would otherwise get the same hash, and the map would mix up the sides.
  const commit = (repository: string, branch: string) => {
    runGit(repository, "checkout", "--quiet", branch);
    runGit(repository, "commit", "--quiet", "--allow-empty", `--message=${repository} ${branch}`);
    commits.set(runGit(repository, "rev-parse", "HEAD").trim(), repository === root ? "ours" : "theirs");
  };
  // Checking out a name that only the remote has creates the local branch. This has to come before
  // the fetch, while all four still point at the first commit.
  for (const branch of ["behind", "diverged", "even", "ahead"]) runGit(root, "checkout", "--quiet", branch);
  for (const branch of ["diverged", "ahead"]) commit(root, branch);
  // Created after the clone and never checked out there, so the clone knows it only as a remote
  // branch.
  runGit(origin, "branch", "far");
  for (const branch of ["behind", "diverged", "far"]) commit(origin, branch);
  // Moves only the remote-tracking branches: the local `behind` stays at the first commit, and
  // `diverged` now has one commit of its own on each side.
  runGit(root, "fetch", "--quiet");
  // Leaves none of the compared branches checked out, so a test that wants one in the folder has
  // to switch to it.
  runGit(root, "checkout", "--quiet", "main");
  commits.set(runGit(root, "rev-parse", "main").trim(), "first");

  // A null `base` asks for whatever is checked out. The text for a commit ends with its ref, or
  // with "null" where it has none.
  const take = async (base: string | null, options: Partial<Parameters<typeof resolveCopySource>[2]> = {}) => {
    const source = await resolveCopySource({ name: "clone", path: root }, base, { includeUntracked: true, ...options });
    return source.kind === "folder"
      ? `folder on ${commits.get(source.head)}`
      : `${commits.get(source.commit)} ${source.ref}`;
  };
  return { root, take };
}
const local = (branch: string) => `refs/heads/${branch}`;
const remote = (branch: string) => `refs/remotes/origin/${branch}`;

test("a branch that is not checked out gives its newest commit, and the person decides where both sides have some", async () => {
  const { take } = await clone();
  // Choosing origin matters for `diverged`, where both sides have a commit, but not for `ahead`,
  // where origin has nothing new. An unknown branch falls back to the checked-out `main`.
  expect({
    far: await take("far"),
    behind: await take("behind"),
    diverged: await take("diverged"),
    chosen: await take("diverged", { choice: "origin" }),
    ahead: await take("ahead", { choice: "origin" }),
    even: await take("even"),
    unknown: await take("unknown"),
  }).toEqual({
    far: `theirs ${remote("far")}`,
    behind: `theirs ${remote("behind")}`,
    diverged: `ours ${local("diverged")}`,
    chosen: `theirs ${remote("diverged")}`,
    ahead: `ours ${local("ahead")}`,
    even: `first ${local("even")}`,
    unknown: `first ${local("main")}`,
  });
});

// In the row for `behind`, a clean checkout gives origin's newer commit and an edit switches to
// the folder. Choosing origin then gives origin's commit in spite of the edit, and preferring
// commits gives the local branch at the first commit, without the edit.
test.each([
  // branch, clean, with own work, with own work but origin chosen, with own work but commits preferred
  ["behind", `theirs ${remote("behind")}`, "folder on first", `theirs ${remote("behind")}`, `first ${local("behind")}`],
  [
    "diverged",
    `ours ${local("diverged")}`,
    "folder on ours",
    `theirs ${remote("diverged")}`,
    `ours ${local("diverged")}`,
  ],
  ["ahead", `ours ${local("ahead")}`, "folder on ours", "folder on ours", `ours ${local("ahead")}`],
])(
  "uncommitted work on a checked-out branch that is %s stays in",
  async (branch, clean, changed, chosen, preferred) => {
    const { root, take } = await clone();
    runGit(root, "checkout", "--quiet", branch);
    // Local settings are no work to keep.
    await writeFile(join(root, ".env"), "");
    // Runs with the untracked `.env` already there, so it also shows that this file does not turn
    // the source into the folder.
    expect(await take(null)).toBe(clean);
    await writeFile(join(root, "a"), "2\n");
    expect([
      await take(null),
      await take(branch, { choice: "origin" }),
      await take(branch, { choice: "folder", preferCommit: true }),
    ]).toEqual([changed, chosen, preferred]);
  },
);

test("what counts as own work", async () => {
  const { root, take } = await clone();
  // On `behind` the two outcomes can't be confused: without own work the source is origin's newer
  // commit, with it the folder on the first one.
  runGit(root, "checkout", "--quiet", "behind");
  const upstream = `theirs ${remote("behind")}`;
  await writeFile(join(root, "new"), "");
  // Even an empty untracked file counts as work, but only while untracked files are to be
  // included.
  expect([await take(null), await take(null, { includeUntracked: false })]).toEqual(["folder on first", upstream]);
  await rm(join(root, "new"));

  // Edits that the person hid from Git.
  for (const hide of ["assume-unchanged", "skip-worktree"]) {
    runGit(root, "update-index", `--${hide}`, "a");
    // The flag alone must not count as work; only the edit below, which Git no longer reports,
    // does.
    expect(await take(null)).toBe(upstream);
    await writeFile(join(root, "a"), hide);
    expect(await take(null)).toBe("folder on first");
    // Puts the committed content back before the flag is cleared, so the next round starts from a
    // clean folder.
    await writeFile(join(root, "a"), "1\n");
    runGit(root, "update-index", `--no-${hide}`, "a");
  }

  // Without a branch there is no ref to name, hence "first null" for the clean checkout.
  runGit(root, "checkout", "--quiet", "--detach", "main");
  expect(await take(null)).toBe("first null");
  await writeFile(join(root, "a"), "2\n");
  expect(await take(null)).toBe("folder on first");
});

test("a source is named by what a copy would take", async () => {
  const root = await temporaryFolder();
  // Detects the layout anew on each call, so that a repository added in between is found.
  const head = async () => readProjectSourceHead(await detectFolderLayout(root), null, { includeUntracked: true });
  expect(await head()).toBe("directory");
  await createRepository(join(root, "api"), { a: "1\n" });
  const commit = runGit(join(root, "api"), "rev-parse", "HEAD").trim();
  // What a clean repository adds to the name: its folder and commit, with a null `indexHash` as
  // nothing is uncommitted.
  const repo = { dir: "api", head: commit, indexHash: null };
  const flat = await head();
  expect(flat).toBe(projectSourceHead({ head: "directory", indexHash: null, repos: [repo] }));
  expect(flat).toMatch(/^[0-9a-f]{64}$/);

  await writeFile(join(root, "api/a"), "2\n");
  // The edit leaves `head` at the same commit, so `indexHash` is what has to make the name differ.
  // The cast is needed because a commit source has no such field.
  const { indexHash } = (await resolveCopySource({ name: "api", path: join(root, "api") }, null, {
    includeUntracked: true,
  })) as { indexHash: string };
  const changed = await head();
  expect(changed).toBe(projectSourceHead({ head: "directory", indexHash: null, repos: [{ ...repo, indexHash }] }));
  expect(changed).not.toBe(flat);
  // A single repository with no uncommitted work goes by its plain commit hash, and below, a key
  // without a digest is the head unchanged.
  expect(projectSourceHead({ head: commit, indexHash: null, repos: [] })).toBe(commit);

  expect(projectSourceKey("head")).toBe("head");
  expect(projectSourceKey("head", "digest")).toMatch(/^[0-9a-f]{64}$/);

  // Taken while `api` is still a repository: a layout detected after the removal would no longer
  // list it, and nothing would be rejected.
  const layout = await detectFolderLayout(root);
  await rm(join(root, "api/.git"), { recursive: true });
  await expect(readProjectSourceHead(layout, null, { includeUntracked: true })).rejects.toThrow(
    "Repository api is no longer a Git checkout.",
  );
});

test("a repository needs a commit", async () => {
  const root = await temporaryFolder();
  // After `init` the repository's HEAD names a branch that has no commit yet.
  runGit(root, "init", "--quiet");
  await expect(resolveCopySource({ name: "new", path: root }, null, { includeUntracked: true })).rejects.toThrow(
    "It must have an initial commit",
  );
});

test("in a folder of several, one without a commit is plain, and one that can't be copied is named", async () => {
  const root = await temporaryFolder();
  await createRepository(join(root, "api"), { a: "1" });
  await putFile(root, "app/src/main.rs", "1");
  runGit(join(root, "app"), "init", "--quiet");
  // Staged but never committed, so `app` has an index and still no commit to start from.
  runGit(join(root, "app"), "add", "--all");
  const plan = () => planCopy(root, { includeUntracked: true });
  // The file of `app` is listed under the root, whose `dir` is empty, with its path from there.
  // The file of `api` appears only in that repository's own plan.
  expect((await plan()).map(({ repo, files }) => [repo.dir, ...files.map(({ path }) => path)])).toEqual([
    ["", "app/src/main.rs"],
    ["api", "a"],
  ]);
  await rm(join(root, "api/.git"), { recursive: true });
  // A `.git` file that points to a missing folder still marks `api` as a repository, but reading
  // it fails, and `planCopy` puts the folder's name before the error.
  await writeFile(join(root, "api/.git"), "gitdir: ../gone");
  await expect(plan()).rejects.toThrow(/^api: /);
});
