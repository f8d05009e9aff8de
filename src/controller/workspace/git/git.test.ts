import { execFileSync } from "node:child_process";
import { existsSync } from "node:fs";
import { mkdir, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { createRepository, runGit } from "#test/repository.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { git, originHost, repositoryLayout, sourceRoot } from "./git.ts";

const ORDINARY = "Choose an ordinary folder without symbolic-link parents.";

test("folders are told apart as sources of a project", async () => {
  const folder = await temporaryFolder();
  const checkout = await createRepository(join(folder, "checkout"), { "src/a.ts": "" });
  runGit(checkout, "worktree", "add", "--quiet", "../linked");
  runGit(folder, "clone", "--quiet", "--bare", "checkout", "bare.git");
  await mkdir(join(checkout, "hollow/.git"), { recursive: true });
  await symlink("checkout", join(folder, "link"));
  await writeFile(join(folder, "file"), "");

  const answers: Record<string, string> = {};
  const paths = [
    "checkout",
    "linked",
    "checkout/src",
    "checkout/hollow",
    "bare.git",
    "link",
    "link/src",
    "file",
    "gone",
  ];
  for (const path of paths) {
    const root = join(folder, path);
    answers[path] = await sourceRoot(root).then(
      (found) => (found.root === root ? found.source : found.root),
      (error: NodeJS.ErrnoException) => error.code ?? error.message,
    );
  }
  expect(answers).toEqual({
    checkout: "git",
    linked: "git",
    "checkout/src": "folder",
    "checkout/hollow": "Choose the top folder of a Git checkout. This folder’s Git data belongs elsewhere.",
    "bare.git": "Bare repositories have no checkout files. Choose a working checkout.",
    link: ORDINARY,
    "link/src": ORDINARY,
    file: ORDINARY,
    gone: "ENOENT",
  });
  expect(await repositoryLayout(join(folder, "linked"))).toEqual({
    root: join(folder, "linked"),
    gitDir: join(checkout, ".git/worktrees/linked"),
    commonDir: join(checkout, ".git"),
  });
});

test.each([
  ["https://ada:secret@GitHub.com/org/app.git", "github.com"],
  ["ssh://git@example.com:2222/org/app", "example.com"],
  ["git@github.com:org/app.git", "github.com"],
  ["example.com:app", "example.com"],
  ["/srv/git/app.git", null],
  ["../app:old", null],
  ["file:///srv/git/app.git", null],
  ["ext::ssh example.com", null],
  [null, null],
])("the origin %s is on the host %s", async (url, host) => {
  const folder = await createRepository(await temporaryFolder(), {});
  if (url) runGit(folder, "config", "remote.origin.url", url);
  expect(await originHost(folder)).toBe(host);
});

test("a folder gets none of the files of another repository", async () => {
  const folder = await temporaryFolder();
  const secret = join(await createRepository(join(folder, "secret"), { plan: "1\n" }), ".git");
  runGit(join(folder, "secret"), "worktree", "add", "--quiet", "../linked");
  /** What anybody could put into a folder, as a script. */
  const ways = {
    pointer: `echo gitdir: ${secret} > .git`,
    "pointer to a linked worktree": `echo gitdir: ${secret}/worktrees/linked > .git`,
    "record of a worktree": `mkdir w; cp ${secret}/HEAD w; echo ${secret} > w/commondir; echo $PWD/.git > w/gitdir; echo gitdir: w > .git`,
    link: `ln -s ${secret} .git`,
    "shared data": `git init; echo ${secret} > .git/commondir`,
    "linked parts": `git init; rm -r .git/refs .git/objects; ln -s ${secret}/refs ${secret}/objects .git`,
    "linked branch": `git init; echo ${secret}/objects > .git/objects/info/alternates; ln -s ${secret}/refs/heads/main .git/refs/heads`,
    "other work tree": `git init; git config core.worktree ${folder}/secret`,
  };
  const answers: Record<string, unknown> = {};
  for (const [name, script] of Object.entries(ways)) {
    const root = join(folder, name);
    await mkdir(root);
    execFileSync("sh", ["-c", script], { cwd: root, stdio: "ignore" });
    answers[name] = await sourceRoot(root).catch(({ message }) => message);
  }
  const refusal = "Choose the top folder of a Git checkout. This folder’s Git data belongs elsewhere.";
  expect(answers).toEqual({
    ...Object.fromEntries(Object.keys(ways).map((name) => [name, refusal])),
    pointer: expect.stringContaining("git config core.worktree"),
    link: expect.stringContaining("git config core.worktree"),
  });

  // Data that lies elsewhere can say whose it is.
  runGit(folder, "init", "--quiet", "--separate-git-dir=data", "apart");
  const apart = join(folder, "apart");
  await expect(sourceRoot(apart)).rejects.toThrow("git config core.worktree");
  runGit(apart, "config", "core.worktree", apart);
  expect(await sourceRoot(apart)).toEqual({ root: apart, source: "git" });
});

test("a partial clone is not completed by looking at it, which would start a program that it names", async () => {
  const folder = await createRepository(await temporaryFolder(), {});
  const mark = join(folder, "mark");
  await writeFile(
    join(folder, ".git/config"),
    `[core]
       repositoryFormatVersion = 1
       sshCommand = "touch ${mark}; false"
     [extensions]
       partialClone = origin
     [remote "origin"]
       url = ssh://example.com/app`,
    { flag: "a" },
  );
  const look = ["cat-file", "-e", "1".repeat(40)];
  await expect(git(folder, look)).rejects.toThrow("Git could not inspect this repository.");
  expect(existsSync(mark)).toBe(false);
  expect(() => runGit(folder, ...look)).toThrow();
  expect(existsSync(mark)).toBe(true);
});

test("git does not wait for ever for what an agent put into its way", async () => {
  const folder = await createRepository(await temporaryFolder(), {});
  execFileSync("mkfifo", [join(folder, ".gitignore")]);
  const listing = git(folder, ["ls-files", "--others", "--exclude-standard"], { timeoutMs: 100 });
  await expect(listing).rejects.toThrow("Git took too long to read this folder and was stopped.");
});

test("input is passed on, and named exit codes are answers", async () => {
  const folder = await createRepository(await temporaryFolder(), { a: "1\n" });
  await writeFile(join(folder, "b"), "2\n");
  expect(await git(folder, ["hash-object", "--stdin"], { input: "2\n" })).toMatch(/^0cfbf08/);
  expect(await git(folder, ["diff", "--no-index", "a", "b"], { codes: [1] })).toContain("+2");
  await expect(git(folder, ["diff", "--no-index", "a", "b"])).rejects.toThrow("Git could not inspect this repository.");
});

test("a machine without git opens plain folders and says what a checkout needs", async () => {
  const folder = await temporaryFolder();
  const checkout = await createRepository(join(folder, "checkout"), {});
  const programs = join(folder, "programs");
  await mkdir(programs);
  vi.stubEnv("PATH", programs);
  onTestFinished(() => void vi.unstubAllEnvs());

  expect(await sourceRoot(programs)).toEqual({ root: programs, source: "folder" });
  await expect(sourceRoot(checkout)).rejects.toThrow("Install Git before opening a repository.");
  // What a Mac has in its place.
  await writeFile(
    join(programs, "git"),
    "#!/bin/sh\necho 'xcode-select: note: No developer tools were found.' >&2\nexit 1\n",
    { mode: 0o755 },
  );
  await expect(sourceRoot(checkout)).rejects.toThrow("Install Git before opening a repository.");
});
