/*
 * Checks the reasons given when a folder's work can't be committed or become a pull request. The
 * table uses made-up folder sources to reach each outcome, a failing Git included; the last test
 * runs the real sources on a repository on disk.
 */
import { expect, test } from "vitest";
import { createRepository, runGit } from "#test/repository.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import type { RepoEntry } from "../workspace/records.ts";
import { deliveryAvailability, deliverySources } from "./delivery-availability.ts";

const none = "No writable repository has a GitHub remote.";
/**
 * The cast leaves out the fields of `RepoEntry` that the check doesn't read.
 */
const repo = (path: string, writable = true) => ({ path, writable, branch: "main" }) as RepoEntry;

// In the last row the GitHub repository is read-only, so it is dropped before its remote is asked
// for, and both reasons appear.
test.each([
  ["a repository on GitHub", [repo("/plain", false), repo("/github")], null, null],
  ["a repository elsewhere", [repo("/elsewhere")], null, none],
  ["a repository that git can't read", [repo("/broken")], null, none],
  ["no repository of its own", [repo("/github", false)], "This folder has no writable Git repository.", none],
])("a folder with %s", async (_name, [rootRepo, ...subRepos], commitUnavailable, prUnavailable) => {
  const folders = {
    layout: async (root: string) => ({ kind: "multi-flat" as const, root, rootRepo: rootRepo!, subRepos }),
    async githubRemote(path: string, branch: string | null) {
      if (path === "/broken") throw new Error("No commit.");
      return path === "/github" && branch === "next" ? "ada/app" : null;
    },
  };
  // The stub knows "next" only, while the repositories are on "main", so the first row passes only
  // if the base branch takes precedence.
  const reasons = await deliveryAvailability(folders, async () => "/code", "next");
  expect(reasons).toEqual({ commitUnavailable, prUnavailable });
});

test("a real folder is looked at as the person's Git sees it", async () => {
  const root = await createRepository(await temporaryFolder(), { a: "1" });
  const reasons = () => deliveryAvailability(deliverySources, async () => root, null);
  expect(await reasons()).toEqual({ commitUnavailable: null, prUnavailable: none });
  runGit(root, "remote", "add", "work", "git@github.com:ada/app.git");
  // Without a base branch the repository's own one counts, and its configuration names a remote
  // that isn't called "origin".
  runGit(root, "config", "branch.main.remote", "work");
  expect(await reasons()).toEqual({ commitUnavailable: null, prUnavailable: null });
});
