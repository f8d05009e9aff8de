/*
 * Checks how a project's folder is sorted into one of four kinds by the repositories in it, and
 * which repository folders are named for it. The first test takes one folder through several
 * states, so each step builds on the ones before.
 */
import { mkdir, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createRepository, runGit } from "#test/repository.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { checkpointRepoDirs, detectedRepoDirs, detectFolderLayout } from "./layout.ts";

test("repositories are found in the folder itself and directly below it", async () => {
  const root = join(await temporaryFolder(), "shop");
  await mkdir(join(root, "docs"), { recursive: true });
  const plain = await detectFolderLayout(root);
  expect(plain).toEqual({
    kind: "folder",
    root,
    rootRepo: { dir: "", name: "shop", kind: "folder", writable: false, branch: null, remoteHost: null, path: root },
    subRepos: [],
  });
  // Without repositories below the root there is no list at all, rather than an empty one.
  expect(detectedRepoDirs(plain)).toBeNull();

  // Only "web" and "api" should be found: "docs/deep" lies a level too low, and the other three
  // are passed over by name.
  for (const dir of ["web", "api", "docs/deep", ".hidden", "node_modules", "vendor"])
    await createRepository(join(root, dir), {});
  runGit(join(root, "web"), "config", "remote.origin.url", "git@example.com:shop/web.git");
  // A detached head has no branch, hence the null expected for "api".
  runGit(join(root, "api"), "checkout", "--quiet", "--detach");
  // A directory entry for a link does not count as a folder, so "web" is not found twice.
  await symlink("web", join(root, "link"));
  const flat = await detectFolderLayout(root);
  expect(flat.kind).toBe("multi-flat");
  expect(flat.subRepos).toEqual([
    { dir: "api", name: "api", kind: "git", writable: true, branch: null, remoteHost: null, path: join(root, "api") },
    {
      dir: "web",
      name: "web",
      kind: "git",
      writable: true,
      branch: "main",
      remoteHost: "example.com",
      path: join(root, "web"),
    },
  ]);
  expect(detectedRepoDirs(flat)).toEqual(["api", "web"]);

  // With Git data of its own the root turns from "multi-flat" into "multi-context", and "." joins
  // the list in front.
  runGit(root, "init", "--quiet", "--initial-branch=trunk");
  const context = await detectFolderLayout(root);
  expect([context.kind, context.rootRepo.branch]).toEqual(["multi-context", "trunk"]);
  expect(detectedRepoDirs(context)).toEqual([".", "api", "web"]);
  expect((await detectFolderLayout(join(root, "web"))).kind).toBe("single");
});

test("broken Git data doesn't lend a folder the branch of the one around it", async () => {
  const root = await createRepository(await temporaryFolder(), {});
  await mkdir(join(root, "broken"));
  // A .git file is enough to count as a repository, so the folder is still listed. Its data can't
  // be used, so the branch stays null instead of becoming that of the outer checkout.
  await writeFile(join(root, "broken/.git"), "gitdir: ../gone\n");
  expect((await detectFolderLayout(root)).subRepos).toMatchObject([{ dir: "broken", branch: null }]);
});

test("a copy names the same folders as the source", () => {
  const repo = { head: "1", indexHash: null };
  // The cases are no further repositories, a root with a commit, and a plain root, which gets no
  // ".".
  expect([
    checkpointRepoDirs({ head: "1", repos: [] }),
    checkpointRepoDirs({ head: "1", repos: [{ dir: "api", ...repo }] }),
    checkpointRepoDirs({ head: "directory", repos: [{ dir: "api", ...repo }] }),
  ]).toEqual([null, [".", "api"], ["api"]]);
});
