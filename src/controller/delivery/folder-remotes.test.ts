/*
 * Tests how a project's folder keeps up with its remotes, using clones of local repositories in
 * place of a network. The helper leaves each clone one commit behind and wraps the Git writer to
 * count fetches. From there the tests cover sharing a fetch, choosing the remote by branch,
 * failures, a sign-in program from the repository's settings, and the limited wait before a first
 * copy.
 */
import { rename, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { addProject } from "#test/projects.ts";
import { createRepository, runGit } from "#test/repository.ts";
import { temporaryController } from "#test/temporary-controller.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { Settings } from "../storage/settings.ts";
import { FolderRemotes } from "./folder-remotes.ts";
import type { GitWriter } from "./git-writer.ts";
import { createGitWriter } from "./git-writer.ts";
import { RemotePrograms } from "./remote-programs.ts";

// Some tests replace the clock and do not put it back themselves.
afterEach(() => {
  vi.useRealTimers();
});

/** A project whose folder holds clones of repositories that are one commit ahead. */
async function withClones(...names: string[]) {
  const controller = await temporaryController();
  const [remotes, folder] = [await temporaryFolder(), await temporaryFolder()];
  for (const name of names) {
    const origin = await createRepository(join(remotes, name), { a: "1" });
    runGit(folder, "clone", "--quiet", origin, name);
    // The second commit comes after the clone, so the clone is behind by exactly one.
    await writeFile(join(origin, "a"), "2");
    runGit(origin, "commit", "--quiet", "--all", "--message=Second");
  }
  const { id: projectId } = await addProject(controller.database, folder);
  const writer = createGitWriter();
  const fetches = vi.fn();
  // A GitWriter is a function that also carries env and toFile, so the counting wrapper has to
  // pass both on.
  const git: GitWriter = Object.assign(
    (call: Parameters<GitWriter>[0]) => {
      if (call.argv[0] === "fetch") fetches();
      return writer(call);
    },
    { env: writer.env, toFile: writer.toFile },
  );
  const pulled = vi.fn();
  const folderRemotes = new FolderRemotes({ controller, git, pulled });
  return { controller, remotes, folder, projectId, fetches, folderRemotes, pulled };
}

test("who asks at about the same time shares one fetch, and sees what a pull changed", async () => {
  const { fetches, folderRemotes, projectId, pulled } = await withClones("app");
  // However slow the machine is.
  vi.useFakeTimers({ toFake: ["Date"] });
  // With the date standing still, each look falls at the same moment. Real timers keep running, as
  // Git's processes may need them.
  const states = async () => (await folderRemotes.status({ projectId, fetch: true })).repos.map(({ state }) => state);
  expect(await Promise.all([states(), states()])).toEqual([["behind"], ["behind"]]);
  expect(await folderRemotes.pull({ projectId })).toMatchObject({ repos: [{ status: "pulled", count: 1 }] });
  // The state is worked out anew after the pull, even though nothing is fetched again.
  expect(await states()).toEqual(["up-to-date"]);
  // One fetch served the two looks, the pull and the look after it.
  expect(fetches).toHaveBeenCalledOnce();
  expect(await folderRemotes.pull({ projectId })).toMatchObject({ repos: [{ status: "up-to-date" }] });
  // The second pull found nothing new and so was not reported.
  expect(pulled).toHaveBeenCalledExactlyOnceWith(projectId);
});

test("each branch is checked at the remote that it follows", async () => {
  const { folder, folderRemotes, projectId, remotes } = await withClones("app");
  const app = join(folder, "app");
  const upstream = join(remotes, "upstream");
  // This clone is made from the app, so the two have the same commit until the empty one is added
  // below.
  runGit(remotes, "clone", "--quiet", app, upstream);
  runGit(app, "remote", "add", "upstream", upstream);
  runGit(app, "fetch", "--quiet", "upstream");
  runGit(app, "branch", "--quiet", "stable", "--track", "upstream/main");
  // The app has not fetched this commit, so "stable" shows as behind only if its own remote is
  // asked.
  runGit(upstream, "commit", "--quiet", "--allow-empty", "--message=Newer");
  const state = async (baseBranch: string) =>
    (await folderRemotes.status({ projectId, baseBranch, fetch: true })).repos.map((repo) => repo.state);
  expect([await state("main"), await state("stable")]).toEqual([["behind"], ["behind"]]);
});

test("a remote that is gone is told by its repository's name, and asked again at the next look", async () => {
  const { folderRemotes, projectId, remotes } = await withClones("app", "site");
  await rename(join(remotes, "site"), join(remotes, "away"));
  const { fetchError, repos } = await folderRemotes.status({ projectId, fetch: true });
  // The prefix tells which of the two repositories failed.
  expect(fetchError).toMatch(/^site: Git couldn't /);
  // One failure does not hold up the other repository. The failed one is judged by what its clone
  // already knew.
  expect(repos.map(({ name, state }) => [name, state])).toEqual([
    ["app", "behind"],
    ["site", "up-to-date"],
  ]);
  await rename(join(remotes, "away"), join(remotes, "site"));
  // A failed fetch is not shared with later callers, so this look sees the remote again at once.
  expect(await folderRemotes.status({ projectId, fetch: true })).toMatchObject({
    fetchError: null,
    repos: [{ state: "behind" }, { state: "behind" }],
  });
});

test("a sign-in that the repository names is used once the person allowed it for pushing", async () => {
  const { controller, folder, folderRemotes, projectId, remotes } = await withClones("app");
  const app = join(folder, "app");
  const ssh = join(remotes, "ssh");
  // The script ignores the arguments that Git hands it and serves the local repository, standing
  // in for a real connection.
  await writeFile(ssh, `#!/bin/sh\nexec git-upload-pack ${remotes}/app\n`, { mode: 0o755 });
  runGit(app, "remote", "set-url", "origin", "git@example.com:app");
  runGit(app, "config", "core.sshCommand", ssh);
  // The configured command would have worked, so the failure shows that it is not used yet.
  expect(await folderRemotes.fetch(projectId)).toMatch(/^Git couldn't/);
  const programs = new RemotePrograms(new Settings(controller.database));
  // After these two calls the same fetch succeeds, with nothing else changed in between.
  for (const _ of [1, 2]) await programs.toTell(createGitWriter(), app, true);
  expect(await folderRemotes.fetch(projectId)).toBeNull();
});

test("a first copy waits ten seconds for a remote that hangs, and a quit ends the wait", async () => {
  const { controller, projectId } = await withClones("app");
  const begun = vi.fn();
  // This call never ends by itself. It rejects when its signal is aborted, so both the time limit
  // and the quit have to work through the signal.
  const hanging = ({ signal }: Parameters<GitWriter>[0]) =>
    new Promise<never>((_, reject) => {
      begun();
      signal!.addEventListener("abort", () => reject(signal!.reason));
    });
  const folderRemotes = new FolderRemotes({ controller, git: hanging as unknown as GitWriter, pulled() {} });
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const first = folderRemotes.beforeCopy({ projectId });
  await vi.waitFor(() => expect(begun).toHaveBeenCalled());
  await vi.advanceTimersByTimeAsync(10_000);
  // The wait ends without an error, so an unreachable remote does not keep the copy from being
  // made.
  await first;

  const second = folderRemotes.beforeCopy({ projectId });
  folderRemotes.close();
  // No time is advanced here, so it is the closing that lets this call finish.
  await second;
  await folderRemotes.beforeCopy({ projectId });
  // Neither the second call nor the one after closing started Git again.
  expect(begun).toHaveBeenCalledOnce();
});
