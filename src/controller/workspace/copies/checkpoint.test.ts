/*
 * Runs createCheckpoint on real folders and Git repositories and checks what the copy holds, what
 * the checkpoint records and, in several tests, that the source stays untouched. A test builds its
 * source with write, createRepository and runGit, passes it to copy, and compares the listing from
 * files or contents with strings such as "644 text". expectComplete then checks that the
 * checkpoint, the copied files and the stored objects agree. Changes during a copy come in through
 * the hooks onPlanned and onCopied.
 */
import { execFileSync } from "node:child_process";
import { hash } from "node:crypto";
import { chmod, lstat, mkdir, readdir, readFile, readlink, rename, rm, symlink, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { createRepository, runGit } from "#test/repository.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { objectRoot } from "../files/object-root.ts";
import { checkpointTrackedPaths } from "../folders/tracked-files.ts";
import type { Checkpoint } from "../records.ts";
import type { CheckpointOptions, CopyHooks } from "./checkpoint.ts";
import { checkpointDigest, createCheckpoint } from "./checkpoint.ts";

/**
 * Creates missing parents and overwrites what is there. New files are expected to come out as 644,
 * which relies on the usual umask of 022.
 */
async function write(root: string, files: Record<string, string>): Promise<void> {
  for (const [path, content] of Object.entries(files)) {
    await mkdir(dirname(join(root, path)), { recursive: true });
    await writeFile(join(root, path), content);
  }
}

/** All that lies below a folder: contents, modes, links and empty folders. */
async function contents(root: string): Promise<Record<string, string>> {
  const found: Record<string, string> = {};
  // Includes .git when root is a checkout, so comparing two listings also reveals changes to the
  // index, refs or objects.
  for (const entry of await readdir(root, { recursive: true, withFileTypes: true })) {
    const full = join(entry.parentPath, entry.name);
    const path = full.slice(root.length + 1);
    // Has to be tested first and by the link's own target, so that a link is listed as a link and
    // its target isn't read.
    if (entry.isSymbolicLink()) found[path] = `-> ${await readlink(full)}`;
    else if (entry.isDirectory()) found[path] = "folder";
    else found[path] = `${((await lstat(full)).mode & 0o777).toString(8)} ${await readFile(full, "utf8")}`;
  }
  return found;
}

async function files(root: string): Promise<Record<string, string>> {
  // A file can't be dropped by mistake: one that contains the word "folder" is listed as "644
  // folder".
  return Object.fromEntries(Object.entries(await contents(root)).filter(([, content]) => content !== "folder"));
}

async function copy(source: string, options: Partial<CheckpointOptions> = {}, hooks?: CopyHooks) {
  // The extra level gives the copy a parent of its own, where expectComplete can check that
  // nothing but files and objects is left.
  const filesPath = join(await temporaryFolder(), "workspace/files");
  await mkdir(filesPath, { recursive: true });
  // Untracked files are included unless a test says otherwise, since options are spread last.
  const checkpoint = await createCheckpoint(source, filesPath, hooks, { includeUntracked: true, ...options });
  return { filesPath, checkpoint };
}

/** Every version that the checkpoint names is there, in the copy and among the objects. */
async function expectComplete({ filesPath, checkpoint }: { filesPath: string; checkpoint: Checkpoint }): Promise<void> {
  const copied = await files(filesPath);
  // A path with null is known to the checkpoint but not in the copy, so it has no version to
  // check.
  const named = Object.entries(checkpoint.files).filter(([, version]) => version);
  expect(Object.keys(copied).sort()).toEqual(named.map(([path]) => path).sort());
  for (const [path, version] of named) {
    // Strips the mode or the arrow, so "644 same" becomes "same" and "-> a file" becomes "a file".
    // A link is thus hashed by its target.
    const content = copied[path]!.replace(/^(?:->|\d+) /, "");
    expect(hash("sha256", content), path).toBe(version!.hash);
    expect(await readFile(join(objectRoot(filesPath), version!.hash), "utf8")).toBe(content);
  }
  expect((await readdir(dirname(filesPath))).sort()).toEqual(["files", "objects"]);
}

test("a changed checkout is copied as it is, and stays as it was", async () => {
  const root = await createRepository(await temporaryFolder(), {
    ".gitignore": "ignored",
    "a file": "committed\n",
    "same.txt": "same\n",
    "tool.sh": "run\n",
    "gone.txt": "",
  });
  await chmod(join(root, "tool.sh"), 0o755);
  await symlink("a file", join(root, "link"));
  // An absolute target outside the folder. The link is committed, so it is expected as null among
  // the files and with its reason among the skipped.
  await symlink("/etc/passwd", join(root, "outside"));
  runGit(root, "add", "--all");
  runGit(root, "commit", "--quiet", "--message=More");
  // Of these, the copy is to have the changed file and "new/ü.txt". The ignored file, .env and
  // node_modules stay out. The "ü" covers names that Git quotes in its plain output.
  await write(root, { "a file": "changed\n", "new/ü.txt": "new\n", ignored: "", ".env": "A=1", "node_modules/a": "" });
  // Git records only whether a file is executable, so 600 has to come from the folder itself. The
  // file still counts as equal to its blob below.
  await chmod(join(root, "same.txt"), 0o600);
  await rm(join(root, "gone.txt"));
  // A repository that lies inside without being ignored or a submodule. Its root is recorded as
  // excluded and its files aren't copied.
  await createRepository(join(root, "lib/nested"), { a: "" });
  const before = await contents(root);

  const made = await copy(root);
  expect(await contents(root)).toEqual(before);
  expect(await files(made.filesPath)).toEqual({
    ".gitignore": "644 ignored",
    "a file": "644 changed\n",
    "same.txt": "600 same\n",
    "tool.sh": "755 run\n",
    link: "-> a file",
    "new/ü.txt": "644 new\n",
  });
  const { checkpoint } = made;
  expect(checkpoint).toMatchObject({
    head: runGit(root, "rev-parse", "HEAD").trim(),
    indexHash: hash("sha256", runGit(root, "ls-files", "-s", "-z")),
    files: { "tool.sh": { mode: 0o755 }, link: { mode: 0o120000 }, outside: null, "gone.txt": null },
    excludedRoots: ["lib/nested"],
    untracked: ["new/ü.txt"],
    skipped: [{ path: "outside", reason: "Symbolic link must have a relative workspace target: outside" }],
    skippedCount: 1,
    repos: [],
  });
  // "a file" is missing because its contents differ from the index; the deleted file and the link
  // that was left out have no copy that a blob could match.
  expect(Object.keys(checkpoint.gitBlobs).sort()).toEqual([".gitignore", "link", "same.txt", "tool.sh"]);
  // The colon asks Git for the blob in the index.
  expect(checkpoint.gitBlobs["same.txt"]).toBe(runGit(root, "rev-parse", ":same.txt").trim());
  await expectComplete(made);
});

test("a plain folder is copied with its empty folders", async () => {
  const root = await temporaryFolder();
  await write(root, { "notes/a.txt": "1", "notes/.env": "A=1", "build/out": "", "b.txt": "1" });
  await mkdir(join(root, "empty/deeper"), { recursive: true });
  // Opening a pipe that nobody writes to would hang, so the copy has to recognise it without
  // reading. For the same reason this test doesn't list the source with contents.
  execFileSync("mkfifo", [join(root, "pipe")]);
  // Without Git nothing is tracked, yet the files are still copied with includeUntracked off.
  const made = await copy(root, { includeUntracked: false });
  // Uses contents and not files, because the empty folders are what matters here.
  expect(await contents(made.filesPath)).toEqual({
    "b.txt": "644 1",
    empty: "folder",
    "empty/deeper": "folder",
    notes: "folder",
    "notes/a.txt": "644 1",
  });
  // Compared in full, so a field such as untracked or sourceRef would make this fail. The .env
  // file is left out without an entry in skipped, unlike the pipe and the build folder.
  expect(made.checkpoint).toEqual({
    version: 1,
    head: "directory",
    indexHash: null,
    files: { "b.txt": expect.anything(), "notes/a.txt": expect.anything() },
    gitBlobs: {},
    excludedRoots: [],
    directories: ["empty", "empty/deeper", "notes"],
    skipped: [
      { path: "pipe", reason: "It is no ordinary file." },
      { path: "build", reason: "Build output often has that name." },
    ],
    skippedCount: 2,
    repos: [],
  });
  await expectComplete(made);
});

test("a branch that isn't checked out comes out of Git as a checkout would, with nothing of the folder changed", async () => {
  const folder = await temporaryFolder();
  const root = await createRepository(join(folder, "app"), { "same.txt": "same\n", "other.txt": "main\n" });
  runGit(root, "checkout", "--quiet", "-b", "next");
  // One rule changes line ends, the other names a filter that has no definition yet. The commit
  // therefore stores "hello" in lower case.
  await write(root, {
    ".gitattributes": "*.bat eol=crlf\n*.loud filter=loud",
    "run.bat": "a\nb\n",
    "a.loud": "hello\n",
  });
  await write(root, { "other.txt": "next\n", "tool.sh": "run\n" });
  await chmod(join(root, "tool.sh"), 0o755);
  await symlink("other.txt", join(root, "link"));
  runGit(root, "add", "--all");
  runGit(root, "commit", "--quiet", "--message=Next");
  const commit = runGit(root, "rev-parse", "HEAD").trim();
  runGit(root, "checkout", "--quiet", "main");
  // These lie in the checkout of main and must not reach a copy of next, which has "same" and no
  // new.txt.
  await write(root, { "same.txt": "changed here\n", "new.txt": "" });

  // The filters of the person's own settings run, and those that the repository names do not.
  vi.stubEnv("HOME", folder);
  onTestFinished(() => void vi.unstubAllEnvs());
  // The smudge command runs when a file leaves Git, so "hello" is to arrive as "HELLO".
  await writeFile(join(folder, ".gitconfig"), '[filter "loud"]\n smudge = tr a-z A-Z\n clean = cat');
  // Git would normally prefer this repository setting to the one in the home folder. Upper case in
  // the copy and no file "mark" together show that the person's filter ran and this one didn't.
  runGit(root, "config", "filter.loud.smudge", `touch ${folder}/mark`);
  const before = await contents(root);
  const made = await copy(root, { baseBranch: "next" });

  expect(await contents(root)).toEqual(before);
  expect(await files(made.filesPath)).toEqual({
    ".gitattributes": expect.anything(),
    "a.loud": "644 HELLO\n",
    link: "-> other.txt",
    "other.txt": "644 next\n",
    "run.bat": "644 a\r\nb\r\n",
    "same.txt": "644 same\n",
    "tool.sh": "755 run\n",
  });
  expect(made.checkpoint).toMatchObject({
    head: commit,
    indexHash: null,
    baseBranch: "next",
    sourceRef: "refs/heads/next",
    untracked: [],
  });
  // The copy has the file with CRLF while the blob has LF, so the blob doesn't stand for the
  // copied contents.
  expect(Object.keys(made.checkpoint.gitBlobs)).not.toContain("run.bat");
  expect(await readdir(folder)).not.toContain("mark");
  await expectComplete(made);
});

test("files out of Git have the line ends that the repository asks for, and none of its other settings", async () => {
  const folder = await temporaryFolder();
  const root = await createRepository(join(folder, "app"), { a: "main\n" });
  runGit(root, "checkout", "--quiet", "-b", "next");
  await write(root, { a: "next\n", ".gitattributes": "a filter=x" });
  runGit(root, "add", "--all");
  runGit(root, "commit", "--quiet", "--message=Next");
  runGit(root, "checkout", "--quiet", "main");
  runGit(root, "config", "core.autocrlf", "true");
  // The value contains a line break and a whole filter section. Written unescaped into another
  // config file, it would define the filter that .gitattributes names, and the mark would appear.
  runGit(root, "config", "core.eol", `lf\n[filter "x"]\nsmudge = touch ${folder}/mark`);
  const { filesPath } = await copy(root, { baseBranch: "next" });
  // The blob has "next\n"; core.autocrlf adds the carriage return.
  expect((await files(filesPath))["a"]).toBe("644 next\r\n");
  expect(await readdir(folder)).not.toContain("mark");
});

test("a partial clone fetches the files that it lacks, and keeps them out of the person's repository", async () => {
  const folder = await temporaryFolder();
  const origin = await createRepository(join(folder, "origin"), { a: "1\n", same: "" });
  // Without this the origin ignores the filter of the clone and sends the files as well. The next
  // setting lets a client ask for a single object by its id.
  runGit(origin, "config", "uploadpack.allowFilter", "true");
  runGit(origin, "config", "uploadpack.allowAnySHA1InWant", "true");
  runGit(folder, "clone", "--quiet", "--filter=blob:none", `file://${origin}`, "clone");
  await write(origin, { a: "2\n" });
  runGit(origin, "commit", "--quiet", "--all", "--message=Two");
  const clone = join(folder, "clone");
  // Brings the second commit but not its blob, so the clone knows of "2" without having it.
  runGit(clone, "fetch", "--quiet");
  const before = await contents(clone);
  const made = await copy(clone);
  // The clone's own main is still at the first commit, yet the copy is expected to start from the
  // fetched branch.
  expect(made.checkpoint.sourceRef).toBe("refs/remotes/origin/main");
  expect(await files(made.filesPath)).toEqual({ a: "644 2\n", same: "644 " });
  // The listing includes .git, so a blob fetched into the clone would show here.
  expect(await contents(clone)).toEqual(before);

  // With the origin gone, a second copy can't get the blob, which confirms that the first one left
  // nothing behind in the clone.
  await rm(origin, { recursive: true });
  await expect(copy(clone)).rejects.toThrow("Fetching the files that Git does not have yet failed");
});

test("a repository with long ids, whose objects lie in another one", async () => {
  const folder = await temporaryFolder();
  runGit(folder, "init", "--quiet", "--initial-branch=main", "--object-format=sha256", "shared");
  const shared = await createRepository(join(folder, "shared"), { a: "1\n" });
  runGit(shared, "branch", "first");
  await write(shared, { a: "2\n", b: "" });
  runGit(shared, "add", "--all");
  runGit(shared, "commit", "--quiet", "--message=Two");
  // A shared clone has no objects of its own but a reference to the other repository.
  runGit(folder, "clone", "--quiet", "--shared", "shared", "clone");
  // Replaces the reference with a relative one, which Git resolves from the clone's objects
  // folder: three levels up is the folder that holds both repositories.
  await writeFile(join(folder, "clone/.git/objects/info/alternates"), "../../../shared/.git/objects\n");
  const made = await copy(join(folder, "clone"), { baseBranch: "first" });
  expect(await files(made.filesPath)).toEqual({ a: "644 1\n" });
  // SHA-256 ids have 64 hex digits where SHA-1 ids have 40.
  expect(made.checkpoint.gitBlobs["a"]).toMatch(/^[0-9a-f]{64}$/);
});

test("each repository of a folder is copied from where it stands", async () => {
  // The root ignores both inner repositories, and they are copied nonetheless, each as a
  // repository of its own.
  const root = await createRepository(await temporaryFolder(), { "readme.md": "1", ".gitignore": "/api\n/web" });
  const api = await createRepository(join(root, "api"), { "a.txt": "1" });
  // Only api gets this branch. The root and web don't have it and are copied from where they
  // stand.
  runGit(api, "branch", "next");
  const web = await createRepository(join(root, "web"), { "w.txt": "1" });
  await write(web, { "w.txt": "2", "new.txt": "" });
  // Leaves web but stays inside the copied root, so the link is kept.
  await symlink("../api/a.txt", join(web, "shared"));
  const made = await copy(root, { baseBranch: "next" });
  expect(Object.keys(await files(made.filesPath)).sort()).toEqual([
    ".gitignore",
    "api/a.txt",
    "readme.md",
    "web/new.txt",
    "web/shared",
    "web/w.txt",
  ]);
  const head = (repository: string) => runGit(repository, "rev-parse", "HEAD").trim();
  // api comes out of a branch and has no index hash; web comes from its checkout, with its
  // changes, and has one.
  expect(made.checkpoint).toMatchObject({
    head: head(root),
    sourceRef: "refs/heads/main",
    excludedRoots: [],
    untracked: ["web/new.txt", "web/shared"],
    repos: [
      { dir: "api", head: head(api), indexHash: null, baseBranch: "next", sourceRef: "refs/heads/next" },
      { dir: "web", head: head(web), indexHash: expect.any(String) },
    ],
  });
  await expectComplete(made);
});

test("what the repositories of a plain folder track is known apart from its other files", async () => {
  const root = await temporaryFolder();
  await createRepository(join(root, "web"), { "build/a.js": "", "changed.txt": "1" });
  // Git isn't told of the rename, so a.js is tracked but gone and b.js is untracked.
  await rename(join(root, "web/build/a.js"), join(root, "web/build/b.js"));
  await write(root, { "notes.txt": "", "web/changed.txt": "2", "web/new.txt": "" });
  const { checkpoint } = await copy(root);
  // notes.txt is missing here because it lies in no repository. The file in build is listed
  // although a plain folder's build folder is skipped.
  expect(checkpoint.untracked).toEqual(["web/build/b.js", "web/new.txt"]);
  // The tracked file that is gone still counts as tracked.
  expect(checkpointTrackedPaths(checkpoint)).toEqual(["web/build/a.js", "web/changed.txt"]);
});

test("a branch that is gone is not replaced by another one", async () => {
  const folder = await temporaryFolder();
  const origin = await createRepository(join(folder, "origin"), { a: "1" });
  runGit(origin, "branch", "next");
  runGit(folder, "clone", "--quiet", "origin", "clone");
  const clone = join(folder, "clone");
  // The clone has next only as a branch of its origin, and that is enough to find it.
  expect((await copy(clone, { baseBranch: "next" })).checkpoint).toMatchObject({ baseBranch: "next" });
  runGit(origin, "branch", "--delete", "next");
  // Pruning removes the clone's record of the deleted branch. The copy then has to fail and not
  // fall back to main.
  runGit(clone, "fetch", "--quiet", "--prune");
  await expect(copy(clone, { baseBranch: "next" })).rejects.toThrow("There is no branch next any more");
});

test("linked worktrees, submodules and a detached head", async () => {
  const folder = await temporaryFolder();
  const library = await createRepository(join(folder, "library"), { a: "" });
  const main = await createRepository(join(folder, "main"), { "a.txt": "1" });
  // Git refuses to clone a submodule over the file protocol unless that is allowed.
  runGit(main, "-c", "protocol.file.allow=always", "submodule", "--quiet", "add", library, "deep/library");
  runGit(main, "commit", "--quiet", "--message=Add the library");
  // The new worktree stands on a commit and not on a branch, and the submodule isn't checked out
  // there.
  runGit(main, "worktree", "add", "--quiet", "--detach", "../linked");
  const made = await copy(join(folder, "linked"));
  expect(Object.keys(await files(made.filesPath))).toEqual([".gitmodules", "a.txt"]);
  expect(made.checkpoint).toMatchObject({
    head: runGit(main, "rev-parse", "HEAD").trim(),
    excludedRoots: ["deep/library"],
  });
  // A detached head has no branch that could be named as the source.
  expect(made.checkpoint).not.toHaveProperty("sourceRef");
  // Here the submodule is checked out, and its root is excluded just the same.
  expect((await copy(main)).checkpoint.excludedRoots).toEqual(["deep/library"]);
});

test("no link leads out of the folder while it is copied", async () => {
  const folder = await temporaryFolder();
  const root = await createRepository(join(folder, "app"), { "keys/id": "the project's", "a.txt": "1" });
  await write(folder, { "secret/id": "the person's" });
  const made = await copy(
    root,
    {},
    {
      async onPlanned() {
        // Swaps things after the paths are planned: first a parent folder becomes a link to the
        // outside, then a file itself does. Both paths must end as null, with nothing of the
        // secret file copied.
        await rm(join(root, "keys"), { recursive: true });
        await symlink("../secret", join(root, "keys"));
        await rm(join(root, "a.txt"));
        await symlink("../secret/id", join(root, "a.txt"));
      },
    },
  );
  expect(await files(made.filesPath)).toEqual({});
  expect(made.checkpoint.files).toEqual({ "a.txt": null, "keys/id": null });
});

test("a copy catches up with a source that changes meanwhile", async () => {
  const root = await createRepository(await temporaryFolder(), { a: "1", b: "1", "c/d": "1", e: "1" });
  await write(root, { untracked: "1" });
  const made = await copy(
    root,
    {},
    {
      // This file vanishes after it was planned, so the copy has to cope with a path that is no
      // longer there.
      onPlanned: () => rm(join(root, "b")),
      onCopied: vi.fn().mockImplementationOnce(async () => {
        // Happens on the first call only; later calls do nothing, so the source comes to rest and
        // the copy can catch up.
        await write(root, { a: "2", new: "1" });
        // A file takes the place of a folder, and what was untracked is committed.
        await rm(join(root, "c"), { recursive: true });
        await write(root, { c: "1" });
        runGit(root, "add", "untracked");
        runGit(root, "commit", "--quiet", "--message=Two");
      }),
    },
  );
  expect(await files(made.filesPath)).toEqual({ a: "644 2", c: "644 1", e: "644 1", new: "644 1", untracked: "644 1" });
  // The head is the new commit, so "untracked" has left the list of untracked files. "c/d" is
  // still in Git's index but has no file any more, while "c" is new and untracked.
  expect(made.checkpoint).toMatchObject({
    head: runGit(root, "rev-parse", "HEAD").trim(),
    files: { b: null, "c/d": null },
    untracked: ["c", "new"],
  });
  await expectComplete(made);
});

test("a file that is written all the time is copied as it was at some time, and no commit is caught half way", async () => {
  const root = await createRepository(await temporaryFolder(), { a: "1" });
  await write(root, { "data.db": "1" });
  let count = 1;
  // Each call writes another number, so the source never comes to rest. The copy is still expected
  // to succeed, with the number written last.
  const made = await copy(root, {}, { onCopied: () => write(root, { "data.db": String(++count) }) });
  expect(await files(made.filesPath)).toEqual({ a: "644 1", "data.db": `644 ${count}` });
  await expectComplete(made);

  let next = 0;
  const busy = await copy(root, {}, { onCopied: () => write(root, { [`log/${++next}`]: "" }) });
  // The two are "a" and "data.db"; each call of the hook added one file below log.
  expect(Object.keys(await files(busy.filesPath))).toHaveLength(2 + next);

  // An empty commit moves the head and changes no file. When that happens on each round the copy
  // has to fail, since head and files couldn't be matched.
  const failed = copy(
    root,
    {},
    { onCopied: () => runGit(root, "commit", "--quiet", "--allow-empty", "--message=More") },
  );
  await expect(failed).rejects.toThrow("The source folder changed while it was being copied. Try again.");
});

test("a copy ends with its signal", async () => {
  const root = await createRepository(await temporaryFolder(), { a: "1" });
  const controller = new AbortController();
  // The copy must reject with the reason given to abort, not with an error of its own.
  const failed = copy(root, { signal: controller.signal }, { onPlanned: () => controller.abort(new Error("Closed.")) });
  await expect(failed).rejects.toThrow("Closed.");
});

test("what an earlier copy has is taken from there", async () => {
  const root = await createRepository(await temporaryFolder(), { a: "1\n", b: "1\n", c: "1\n", "d.sh": "1\n" });
  const base = await copy(root);
  // Shows which files come from the base.
  const marked = join(objectRoot(base.filesPath), base.checkpoint.files["a"]!.hash);
  // The object no longer fits its hash, which is the point: "B" in a later copy can only have come
  // from here, as the source has "1".
  await writeFile(marked, "B\n");
  await write(root, { b: "2\n", c: "1\r\n" });
  await chmod(join(root, "d.sh"), 0o700);
  // With this setting Git treats "1\r\n" as equal to the committed "1\n". The copy must have the
  // carriage return all the same.
  runGit(root, "config", "core.autocrlf", "input");
  const options = { base: { filesPath: base.filesPath, checkpoint: base.checkpoint } };
  const made = await copy(root, options);
  // "a" comes from the base, and d.sh keeps its contents but takes the new mode.
  expect(await files(made.filesPath)).toEqual({ a: "644 B\n", b: "644 2\n", c: "644 1\r\n", "d.sh": "700 1\n" });

  runGit(root, "checkout", "--quiet", "-b", "next");
  await write(root, { b: "3\n" });
  runGit(root, "commit", "--quiet", "--all", "--message=Next");
  // The checkout no longer has the file, but main still does, so a copy of main can take it from
  // the base.
  runGit(root, "rm", "--quiet", "a");
  runGit(root, "commit", "--quiet", "--message=Without");
  // Not in the folder any more.
  expect(await files((await copy(root, { ...options, baseBranch: "main" })).filesPath)).toMatchObject({ a: "644 B\n" });
  await rm(marked);
  // With the object gone from the base, the copy falls back to Git and gets the committed "1".
  expect(await files((await copy(root, { ...options, baseBranch: "main" })).filesPath)).toMatchObject({ a: "644 1\n" });
});

test("a digest tells one set of files from another", () => {
  const version = { hash: "1", mode: 0o644 };
  const digest = checkpointDigest({ files: { a: version, b: null } });
  // The order of the keys makes no difference.
  expect(checkpointDigest({ files: { b: null, a: version } })).toBe(digest);
  // In turn: the null entry is missing, the mode differs, and the null entry has another name. A
  // path without a file therefore counts in the digest too.
  for (const files of [{ a: version }, { a: { ...version, mode: 0o755 }, b: null }, { a: version, c: null }])
    expect(checkpointDigest({ files })).not.toBe(digest);
});

test.each(["a checkout", "a plain folder"])(
  "%s is copied again only when it differs from its last copy",
  async (kind) => {
    const text = { "a.ts": "1", "sub/b.ts": "1" };
    const root = await temporaryFolder();
    if (kind === "a checkout") await createRepository(root, text);
    else await write(root, text);
    await writeFile(join(root, "new"), "1");
    // The target lies outside, so the link is skipped. The last change below puts an ordinary file
    // in its place.
    await symlink("/etc/hosts", join(root, "outside"));
    let base = await copy(root);
    // Run in order, each on top of the one before. The third gives a.ts its first contents again,
    // which still has to count as a change, because the last copy has "2".
    const changes = [
      () => writeFile(join(root, "new"), "2"),
      () => writeFile(join(root, "a.ts"), "2"),
      () => writeFile(join(root, "a.ts"), "1"),
      () => rm(join(root, "sub/b.ts")),
      () => writeFile(join(root, "another"), ""),
      () => chmod(join(root, "new"), 0o755),
      async () => {
        await rm(join(root, "outside"));
        await writeFile(join(root, "outside"), "1");
      },
    ];
    for (const change of changes) {
      // Nothing has changed since the last copy, so the very same checkpoint object has to come
      // back, not an equal one.
      expect((await copy(root, { base, unlessSame: true })).checkpoint).toBe(base.checkpoint);
      await change();
      const next = await copy(root, { base, unlessSame: true });
      expect(next.checkpoint).not.toBe(base.checkpoint);
      await expectComplete(next);
      // The next round compares with this copy and not with the first.
      base = next;
    }
  },
);
