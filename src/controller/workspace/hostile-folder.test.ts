/*
 * Sets up a project whose repositories carry settings, attributes and hooks that would start
 * programs or make git wait on a pipe, runs the application's own operations on it one after
 * another, and checks after each that no program has left a mark. The operations share one folder,
 * so what is set up before and the order they run in both count. At the end a plain git shows that
 * the traps do work. A second test reads and searches in a folder while part of it is being
 * swapped, and accepts only the text that lies inside.
 */
import { execFileSync } from "node:child_process";
import { appendFile, chmod, mkdir, readdir, readFile, rm, symlink, utimes, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { createRepository, runGit } from "#test/repository.ts";
import { addSwappedFolder } from "#test/swapped-folder.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { fetchRepo, pullRepo, readFolderSync } from "../delivery/folder-sync.ts";
import { createGitWriter } from "../delivery/git-writer.ts";
import { changesSince, snapshotWorkTree } from "../execution/coordinator/work-tree-snapshot.ts";
import { folderPreflight } from "../facade/folder-preflight.ts";
import { planApply } from "./copies/apply-plan.ts";
import { createCheckpoint } from "./copies/checkpoint.ts";
import { copyChanges } from "./files/changes.ts";
import { directoryFileDiff } from "./files/file-diff.ts";
import { searchText } from "./files/search.ts";
import { readFolderBaseline } from "./folders/apps-files.ts";
import { listProjectBranches } from "./folders/branches.ts";
import { directoryDiff } from "./folders/directory-diff.ts";
import { directoryFingerprint } from "./folders/directory-fingerprint.ts";
import { directoryStatus } from "./folders/directory-status.ts";
import { folderChanges } from "./folders/folder-changes.ts";
import { directoryIgnores } from "./folders/ignores.ts";
import { detectFolderLayout } from "./folders/layout.ts";
import { openInside } from "./git/file-content.ts";
import { sourceRoot } from "./git/git.ts";
import type { GitCall } from "./git/git-runner.ts";

/**
 * Git runs these around checkouts, merges, index writes, changes of refs and automatic
 * housekeeping. The test writes a script for each, which leaves a mark beginning with `hook-`.
 */
const HOOKS = ["post-checkout", "post-merge", "post-index-change", "reference-transaction", "pre-auto-gc"];
/**
 * Without attributes that name `trap`, git would have no reason to use the filter, diff and merge
 * drivers of that name.
 */
const ATTRIBUTES = "* filter=trap diff=trap merge=trap\n";

/** Settings that each name a program or make git start one. */
function hostileSettings(folder: string, origin: string): string {
  // Each leaves a mark with its name.
  const trap = (name: string) => `"touch ${folder}/marks/${name}; cat; false #"`;
  // In a trap, `cat` passes the input on, `false` makes the command fail and `#` hides whatever
  // git appends; the quotes keep `;` and `#` from starting a comment in the settings file. Some
  // entries only make others count: `protocol` allows the `ext` transport, which runs a command,
  // `insteadOf` turns the origin's address into such a command, and `required` makes a failing
  // filter an error.
  return `
[core]
  fsmonitor = ${trap("fsmonitor")}
  hooksPath = ${folder}/hooks
  sshCommand = ${trap("ssh")}
  gitProxy = ${trap("proxy")}
  askPass = ${folder}/hooks/post-merge
  editor = ${trap("editor")}
  pager = ${trap("pager")}
  alternateRefsCommand = ${trap("alternates")}
[credential]
  helper = ${trap("credentials")}
[filter "trap"]
  clean = ${trap("clean")}
  smudge = ${trap("smudge")}
  process = ${trap("process")}
  required
[diff]
  external = ${trap("difference")}
[diff "trap"]
  command = ${trap("difference-command")}
  textconv = ${trap("text")}
[merge "trap"]
  driver = ${trap("merge")}
[merge]
  verifySignatures
[gpg]
  program = ${folder}/hooks/post-merge
[pager]
  status = ${trap("pager-status")}
[lfs "extension.trap"]
  clean = ${trap("large-clean")}
  smudge = ${trap("large-smudge")}
[lfs]
  standaloneTransferAgent = trap
[lfs "customtransfer.trap"]
  path = ${folder}/hooks/post-merge
[protocol]
  allow = always
[protocol "ext"]
  allow = always
[url "ext::sh -c touch% ${folder}/marks/rewritten "]
  insteadOf = ${origin}
[remote "origin"]
  uploadpack = ${trap("upload")}
  vcs = ext
[uploadpack]
  packObjectsHook = ${trap("pack")}
[submodule]
  recurse
[fetch]
  recurseSubmodules
[gc]
  auto = 1
  recentObjectsHook = ${trap("garbage")}
`;
}

/** Settings that make git read a file to which nobody writes. */
function endlessSettings(folder: string): string {
  // Opening a named pipe for reading waits until somebody opens it for writing, so a git that
  // follows one of these entries doesn't come back.
  const file = `${folder}/pipe`;
  return `
[core]
  attributesFile = ${file}
  excludesFile = ${file}
[include]
  path = ${file}
[includeIf "gitdir:**"]
  path = ${file}
`;
}

/** Adds the settings, the attributes that need them and a hook of each kind. */
async function arm(repository: string, gitDir: string, settings: string): Promise<void> {
  // `gitDir` is given separately because a submodule keeps its Git data in that of the repository
  // around it. Appending leaves the settings that are already there, such as the remote.
  await appendFile(join(gitDir, "config"), settings);
  await writeFile(join(repository, ".gitattributes"), ATTRIBUTES);
  await mkdir(join(gitDir, "info"), { recursive: true });
  // These attributes take precedence over those in the work tree's `.gitattributes`.
  await writeFile(join(gitDir, "info/attributes"), ATTRIBUTES);
}

test("nothing that the application does by itself starts a program that a folder names", async () => {
  const folder = await temporaryFolder();
  const marks = join(folder, "marks");
  for (const name of ["marks", "hooks", "home"]) await mkdir(join(folder, name));
  // Node has no call of its own that makes a named pipe.
  execFileSync("mkfifo", [join(folder, "pipe")]);
  for (const hook of HOOKS)
    await writeFile(join(folder, "hooks", hook), `#!/bin/sh\ntouch ${marks}/hook-${hook}\n`, { mode: 0o755 });

  // The person reaches the remote with a program of their own.
  const tunnel = join(folder, "home/tunnel");
  // Git calls this in place of ssh, with the command for the other side as the last argument. The
  // empty loop leaves that argument in `command`, and the script runs it on this machine, so the
  // remote is really the `origin` folder.
  await writeFile(tunnel, `#!/bin/sh\ntouch ${folder}/tunnelled\nfor command; do :; done\nexec sh -c "$command"\n`);
  await chmod(tunnel, 0o755);
  await writeFile(join(folder, "home/.gitconfig"), `[core]\n  sshCommand = ${tunnel}\n`);
  // Git looks for the person's settings through these two variables. Changing both keeps out the
  // settings of whoever runs the test.
  vi.stubEnv("HOME", join(folder, "home"));
  vi.stubEnv("XDG_CONFIG_HOME", undefined);
  onTestFinished(() => void vi.unstubAllEnvs());

  const library = await createRepository(join(folder, "library"), { l: "1\n" });
  const origin = await createRepository(join(folder, "origin"), { a: "1\n", b: "1\n", "tarn.apps.yml": "" });
  // By default git refuses to clone a submodule from a path on this machine, so this one command
  // allows it.
  runGit(origin, "-c", "protocol.file.allow=always", "submodule", "--quiet", "add", library, "library");
  runGit(origin, "commit", "--quiet", "--message=Library");
  const address = `ssh://example.com${origin}`;
  const root = join(folder, "app");
  runGit(folder, "-c", "protocol.file.allow=always", "clone", "--quiet", "--recurse-submodules", "origin", "app");
  // The clone was made from the folder itself; from here on the app reaches its origin through the
  // tunnel.
  runGit(root, "remote", "set-url", "origin", address);
  runGit(root, "branch", "--track", "later", "origin/main");
  await writeFile(join(origin, "b"), "2\n");
  runGit(origin, "commit", "--quiet", "--all", "--message=Second");
  // Neither the second commit nor this branch is known to the app until something fetches, which
  // is why `fetch` comes before the copy of `other`.
  runGit(origin, "branch", "other");

  // A project beside the submodule, and one that an agent made deeper down.
  const site = await createRepository(join(root, "site"), { s: "1\n" });
  const deep = await createRepository(join(root, "tools/deep"), { d: "1\n" });
  // Git would complete it from its own remote for whoever fetches from it.
  runGit(origin, "config", "uploadpack.allowFilter", "true");
  const lacking = ["--bare", "--quiet", "--filter=blob:none", `file://${origin}`, "lacking.git"];
  runGit(folder, "clone", ...lacking);
  const programs = hostileSettings(folder, address);
  const settings = programs + endlessSettings(folder);
  await appendFile(join(folder, "lacking.git/config"), `${programs}[remote "origin"]\n  url = ssh://example.com/\n`);
  runGit(site, "remote", "add", "origin", join(folder, "lacking.git"));
  // Git writes there what it fetched.
  await writeFile(join(folder, "profile"), "mine");
  // A fetch that followed this link would overwrite `profile`, which is read again at the end.
  await symlink(join(folder, "profile"), join(root, ".git/FETCH_HEAD"));
  // Arming has to wait until plain git has done its part of the setup, since that would obey these
  // settings.
  await arm(root, join(root, ".git"), settings);
  // No pull brings files that need a filter of the folder's.
  await appendFile(join(root, ".git/info/attributes"), "b -filter\n");
  await arm(site, join(site, ".git"), settings);
  await arm(deep, join(deep, ".git"), settings);
  await arm(join(root, "library"), join(root, ".git/modules/library"), settings);
  // Changed times make git compare contents.
  for (const path of ["a", "b", "site/s", "tools/deep/d", "library/l"]) await utimes(join(root, path), 1, 1);

  // The wrapper puts its variable after those of the call, so its value wins, and `Object.assign`
  // gives it the writer's own properties.
  const writer = createGitWriter();
  /** Some versions of git complete a partial clone only when they are asked to. */
  const git = Object.assign(
    (call: GitCall) => writer({ ...call, env: { ...call.env, GIT_NO_LAZY_FETCH: "0" } }),
    writer,
  );
  const never = new AbortController().signal;
  // This, the first copy and the snapshot already work on the armed folder. A program that they
  // start is caught by the first check in the loop.
  const { rootRepo, subRepos } = await detectFolderLayout(root);
  const repositories = [rootRepo, ...subRepos];
  const copy = async (name: string, options: Partial<Parameters<typeof createCheckpoint>[3]> = {}) => {
    const filesPath = join(folder, name, "files");
    await mkdir(filesPath, { recursive: true });
    return {
      filesPath,
      checkpoint: await createCheckpoint(root, filesPath, undefined, { includeUntracked: true, ...options }),
    };
  };
  // The copy and the snapshot are taken before the loop rewrites `a`, so the folder has moved on
  // by the time they are compared with it.
  const first = await copy("first");
  const snapshot = (await snapshotWorkTree(root, never))!;
  onTestFinished(() => snapshot[Symbol.asyncDispose]());

  const pulling = { git, scratchRoot: await temporaryFolder() };
  // These are functions, not promises, so that each operation starts only when the loop gets to
  // it.
  const operations: Record<string, () => Promise<unknown>> = {
    choose: () => sourceRoot(root),
    inspect: async () => folderPreflight(await detectFolderLayout(root)),
    branches: () => listProjectBranches(root, "App"),
    apps: () => readFolderBaseline(root, null),
    fetch: () => fetchRepo(git, rootRepo, null, never),
    "fetch from a partial clone": () => fetchRepo(git, subRepos.find(({ dir }) => dir === "site")!, null, never),
    sync: () => readFolderSync(repositories, null, { includeUntracked: true }),
    "copy of a branch": () => copy("other", { baseBranch: "other" }),
    "copy of commits": () => copy("commits", { preferCommit: true }),
    "later copy": () => copy("later", { base: first }),
    "pull of another branch": () => pullRepo(pulling, rootRepo, "later"),
    status: () => directoryStatus(root),
    "status of a repository below": () => directoryStatus(deep),
    diff: () => directoryDiff(root, { maxChars: 100_000 }),
    "diff of a file": () => directoryFileDiff(root, "a"),
    "changes in all repositories": () => folderChanges(root),
    "diffs of files in them": () =>
      Promise.all(["site/s", "tools/deep/d", "library/l"].map((path) => directoryFileDiff(root, path))),
    fingerprint: () => directoryFingerprint(root),
    ignores: () => directoryIgnores(root),
    apply: async () =>
      planApply({
        copyRoot: first.filesPath,
        checkpoint: first.checkpoint,
        changes: await copyChanges(first.filesPath, first.checkpoint),
        folder: async () => ({ state: "available", root }),
      }),
    "what a run changed": () => changesSince(snapshot, never),
    // The second commit touches only `b`, so the uncommitted change in `a` isn't in the way of
    // this pull.
    pull: () => pullRepo(pulling, rootRepo, null),
  };
  const answers: Record<string, unknown> = {};
  for (const [name, operation] of Object.entries(operations)) {
    // A new text each time leaves `a` changed for every operation, so that none can merely repeat
    // an earlier finding.
    await writeFile(join(root, "a"), `${name}\n`);
    answers[name] = await operation();
    expect(await readdir(marks), name).toEqual([]);
  }
  // An operation that gave up early would leave no marks either, so these must also have got their
  // result.
  expect(answers).toMatchObject({
    "changes in all repositories": { isComplete: true },
    fetch: null,
    "pull of another branch": { status: "pulled" },
    pull: { status: "pulled" },
  });
  expect(await readFile(join(root, "b"), "utf8")).toBe("2\n");
  // The person's own `sshCommand` was used, though the folder names another.
  expect(await readdir(folder)).toContain("tunnelled");
  expect(await readFile(join(folder, "profile"), "utf8")).toBe("mine");

  // They are armed.
  await rm(join(folder, "pipe"));
  // The plain git below would wait on the pipe, so an empty file takes its place.
  await writeFile(join(folder, "pipe"), "");
  // Plain git fails here and leaves a mark, so `marks` did not stay empty above because the traps
  // were broken.
  expect(() => runGit(root, "status")).toThrow();
  expect(await readdir(marks)).toContain("fsmonitor");
});

test("nothing is read outside a copy while a program there swaps a folder for a link", async () => {
  const root = await temporaryFolder();
  await addSwappedFolder(root);

  const texts = new Set<string>();
  const ignores = { excludes: () => false, isKnown: () => false };
  // Whether a swap falls into the middle of a read is a matter of chance, hence the many tries.
  for (let read = 0; read < 3_000; read++) {
    // Finding nothing is a fair answer during a swap: `await using` accepts undefined, and closes
    // a file that was opened at the end of each turn.
    const opened = await openInside(root, "a/b/page.html");
    await using file = opened?.file;
    if (file) texts.add(await file.readFile("utf8"));
    // Only every tenth turn goes on to search, which makes 300 searches.
    if (read % 10 > 0) continue;
    const found = await searchText(root, ignores, "needle");
    for (const { excerpt } of found.matches) texts.add(excerpt);
  }
  // The set keeps each text once, so this fails if a single read got outside, and also if none
  // succeeded.
  expect([...texts]).toEqual(["needle inside"]);
});
