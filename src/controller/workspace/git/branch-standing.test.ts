/*
 * Checks `branchStanding` and `remoteDefaultBranch` against real repositories. The helper builds a
 * remote and its clone, the test makes their branches diverge and fetches, and the expectations
 * then ask about branches in different states, the last ones with a detached HEAD.
 */
import { join } from "node:path";
import { expect, test } from "vitest";
import { createRepository, runGit } from "#test/repository.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { branchStanding, remoteDefaultBranch } from "./branch-standing.ts";

/** A remote and a clone of it, and a commit on a branch of either. */
async function remoteAndClone() {
  const folder = await temporaryFolder();
  const origin = await createRepository(join(folder, "origin"), { a: "1\n" });
  runGit(origin, "branch", "gone");
  runGit(folder, "clone", "--quiet", "origin", "clone");
  const clone = join(folder, "clone");
  // The number makes each message differ, so commits on the same parent in the two repositories
  // can't get the same id.
  let commits = 0;
  const commit = (root: string, branch: string) => {
    runGit(root, "checkout", "--quiet", branch);
    runGit(root, "commit", "--quiet", "--allow-empty", `--message=${++commits}`);
    return runGit(root, "rev-parse", "HEAD").trim();
  };
  return { origin, clone, commit };
}

test("a copy starts from the base branch where there is one, and that is compared with its remote", async () => {
  const { origin, clone, commit } = await remoteAndClone();
  // Git makes a local `gone` here that follows `origin/gone`; the later prune removes that remote
  // ref while the branch's setting stays.
  runGit(clone, "checkout", "--quiet", "gone");
  runGit(clone, "branch", "--no-track", "private");
  const ours = commit(clone, "main");
  // Two commits here against the clone's one give behind 2 and ahead 1.
  commit(origin, "main");
  const theirs = commit(origin, "main");
  runGit(origin, "branch", "far");
  runGit(origin, "branch", "-D", "gone");
  runGit(clone, "fetch", "--quiet", "--prune");

  const main = { ref: "refs/remotes/origin/main", name: "origin/main", commit: theirs };
  const checkedOut = {
    branch: "main",
    isCheckedOut: true,
    commit: ours,
    upstream: main,
    ahead: 1,
    behind: 2,
    isUpstreamGone: false,
  };
  expect(await branchStanding(clone, null)).toEqual(checkedOut);
  expect(await branchStanding(clone, "unknown")).toEqual(checkedOut);
  expect(await branchStanding(clone, "private")).toMatchObject({
    isCheckedOut: false,
    commit: expect.any(String),
    upstream: null,
    isUpstreamGone: false,
  });
  expect(await branchStanding(clone, "gone")).toMatchObject({ branch: "gone", upstream: null, isUpstreamGone: true });
  // No local `far` exists, so `commit` is null and nothing is counted, which leaves `behind` at 0.
  expect(await branchStanding(clone, "far")).toMatchObject({
    branch: "far",
    commit: null,
    upstream: { name: "origin/far", commit: theirs },
    behind: 0,
  });
  runGit(clone, "checkout", "--quiet", "--detach");
  expect(await branchStanding(clone, null)).toMatchObject({ branch: null, isCheckedOut: true, commit: ours });
  // With HEAD detached, the checked-out branch is null, which `main` doesn't equal.
  expect(await branchStanding(clone, "main")).toMatchObject({ branch: "main", isCheckedOut: false });
  expect(await remoteDefaultBranch(clone)).toBe("origin/main");
});
