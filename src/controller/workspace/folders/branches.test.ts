/*
 * Runs the branch listing against real Git repositories in temporary folders: first a folder that
 * holds several repositories, one of them broken, then a folder that is itself a repository.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createRepository, runGit } from "#test/repository.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { listProjectBranches } from "./branches.ts";

test("the branches that most repositories share come first", async () => {
  const root = await temporaryFolder();
  const api = await createRepository(join(root, "api"), {});
  for (const branch of ["next", "zeta", "fix/a"]) runGit(api, "branch", branch);
  // Apart from the checked-out main, the clone has api's branches only as remote-tracking ones
  // under origin, and they must count like local ones.
  runGit(root, "clone", "--quiet", "api", "web");
  runGit(join(root, "web"), "checkout", "--quiet", "-b", "local");
  await mkdir(join(root, "broken"));
  // A .git file that leads nowhere makes Git fail here, and the repository must stay in the list
  // with its error instead of failing the others.
  await writeFile(join(root, "broken/.git"), "gitdir: gone");

  const { repos, branches, suggested } = await listProjectBranches(root, "Shop");
  expect(repos).toEqual([
    { repoId: "api", fullName: "api", defaultBranch: "main", branches: ["fix/a", "main", "next", "zeta"], error: null },
    {
      repoId: "broken",
      fullName: "broken",
      defaultBranch: null,
      branches: [],
      error: "Git could not inspect this repository. It must have an initial commit and no unresolved merge.",
    },
    {
      repoId: "web",
      fullName: "web",
      defaultBranch: "local",
      branches: ["fix/a", "local", "main", "next", "zeta"],
      error: null,
    },
  ]);
  expect(branches.map(({ name, repoCount }) => `${name} ${repoCount}`)).toEqual([
    "fix/a 2",
    "main 2",
    "next 2",
    "zeta 2",
    "local 1",
  ]);
  // Four names are in two repositories each, so the alphabet decides, and "fix/a" is checked out
  // in neither.
  expect(suggested).toBe("fix/a");
});

test("the project's own repository goes by the project's name", async () => {
  const root = await createRepository(await temporaryFolder(), {});
  runGit(root, "branch", "next");
  // With a single repository no name reaches a count of two, so nothing is suggested.
  expect(await listProjectBranches(root, "Shop")).toEqual({
    repos: [{ repoId: ".", fullName: "Shop", defaultBranch: "main", branches: ["main", "next"], error: null }],
    branches: [
      { name: "main", repoCount: 1 },
      { name: "next", repoCount: 1 },
    ],
    suggested: null,
  });
});
