import { spawnSync } from "node:child_process";
import { existsSync } from "node:fs";
import { mkdir, readdir, readFile, rm, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { DockerRunner } from "#sandbox/adapters/docker/runner.ts";
import { createRepository, runGit } from "#test/repository.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { ensureIntegrationRepo, integrationRepoPresent } from "./integration-repo.ts";

/** A copy of these files, and a container that is this machine. */
async function copyOf(files: Record<string, string>) {
  const folder = await temporaryFolder();
  // Lies in a folder of its own, so that it is not among the files of the copy. It does not exist
  // until a test writes it.
  const settings = join(await temporaryFolder(), "gitconfig");
  for (const [path, text] of Object.entries(files)) {
    await mkdir(join(folder, path, ".."), { recursive: true });
    await writeFile(join(folder, path), text);
  }
  // Drops all arguments before "sh", which are Docker's own, and runs the rest here with the same
  // input. The system's Git settings are swapped for the test's file, which lets a test make Git
  // fail.
  const docker = (async (args, { input = "" } = {}) => {
    const [program, ...rest] = args.slice(args.indexOf("sh"));
    const env = { ...process.env, GIT_CONFIG_SYSTEM: settings };
    const { status, stdout, stderr } = spawnSync(program!, rest, { input, env, encoding: "utf8" });
    return { code: status!, stdout, stderr, truncated: false };
  }) as DockerRunner;
  const ensure = (...tracked: string[]) =>
    ensureIntegrationRepo(docker, { endpoint: "unix:///none", container: "c" }, tracked, folder);
  return { folder, settings, ensure, tracked: () => runGit(folder, "ls-files").trim().split("\n") };
}

test("a copy gets a repository of what belongs to the project, once", async () => {
  const { folder, ensure, tracked } = await copyOf({
    "shoes.txt": "leather",
    ".env": "KEY=1",
    "node_modules/a.js": "1",
    "dist/kept.js": "1",
    "dist/new.js": "1",
    "venv/built.js": "1",
    "now a folder/a": "1",
    "dist/empty.js": "",
  });
  await symlink("dist", join(folder, "now a link"));
  expect(integrationRepoPresent(folder)).toBe(false);
  // What was tracked at the start no longer matches the folder: files are gone, a file became a
  // folder, and a path now leads through a link.
  const start = [
    "dist/empty.js",
    "dist/gone.js",
    "dist/kept.js",
    "gone.txt",
    "now a folder",
    "now a link/a",
    "shoes.txt",
  ];
  expect(await ensure(...start)).toBe("created");
  // "dist/new.js" is taken in without having been named, but "venv/built.js", ".env" and
  // "node_modules" are not. The link is tracked as itself, not as the files behind it.
  const kept = ["dist/empty.js", "dist/kept.js", "dist/new.js", "now a folder/a", "now a link", "shoes.txt"];
  expect(tracked()).toEqual(kept);
  // An empty status shows that the files left out are ignored, not merely untracked.
  expect(runGit(folder, "status", "--short")).toBe("");
  expect(integrationRepoPresent(folder)).toBe(true);

  const rules = () => readFile(join(folder, ".git/info/exclude"), "utf8");
  const before = await rules();
  expect(await ensure()).toBe("present");
  expect(await rules()).toBe(before);
  expect(runGit(folder, "rev-list", "--count", "HEAD")).toBe("1\n");

  // A run that was stopped in between left the repository without its commit.
  await rm(join(folder, ".git/refs/heads"), { recursive: true });
  // Leaves `HEAD` on a branch that does not exist, as it is before a first commit.
  await mkdir(join(folder, ".git/refs/heads"));
  expect(await ensure(...start)).toBe("created");
  expect(tracked()).toEqual(kept);
  expect(runGit(folder, "show", "HEAD:dist/kept.js")).toBe("1");
  runGit(folder, "fsck", "--strict");
});

test("a new repository within the copy is left out, and a failed attempt leaves nothing behind", async () => {
  const { folder, settings, ensure, tracked } = await copyOf({ "a.txt": "a", "api/main.rs": "fn main() {}" });
  runGit(folder, "init", "-q", "api");
  // Git reads this value only when it commits, so the attempt fails late, with the repository
  // already begun.
  await writeFile(settings, "[commit]\n\tcleanup = no such way\n");
  await expect(ensure("a.txt")).rejects.toThrow("Invalid cleanup mode");
  expect(integrationRepoPresent(folder)).toBe(false);
  expect(existsSync(join(folder, ".git"))).toBe(false);
  await rm(settings);
  expect(await ensure("a.txt")).toBe("created");
  expect(tracked()).toEqual(["a.txt"]);
  expect(integrationRepoPresent(folder)).toBe(true);
  expect(await readdir(join(folder, ".tarn"))).toEqual([]);
});

test("a repository of the project's own keeps its history, and one without any is refused", async () => {
  const withHistory = await copyOf({});
  await createRepository(withHistory.folder, { "a.txt": "a" });
  expect(await withHistory.ensure()).toBe("present");
  // Although `ensure` finds a usable repository, this one is not of its making, and
  // `integrationRepoPresent` tells the two apart.
  expect(integrationRepoPresent(withHistory.folder)).toBe(false);

  const empty = await copyOf({ "a.txt": "a" });
  runGit(empty.folder, "init", "-q");
  // Unlike the interrupted repository above, which is completed, one that the project began itself
  // is refused.
  await expect(empty.ensure()).rejects.toThrow("The copy already has a Git repository with no commit");
});
