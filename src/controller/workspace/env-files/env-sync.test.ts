/*
 * Runs the listing and the sync of local files on real folders and Git repositories in temporary
 * places. The first tests look only at what `listEnvSources` finds; the later ones sync a source
 * folder into a copy and compare contents, modes and what was set aside. In those, all calls of
 * `sync` share one state folder and one checkpoint, so each call starts from the record that the
 * one before left. The order of edits and syncs within a test is thus part of what it checks.
 */
import { chmod, mkdir, readdir, readFile, rm, stat, symlink, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { createRepository } from "#test/repository.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { detectFolderLayout } from "../folders/layout.ts";
import { SET_ASIDE } from "../set-aside.ts";
import { listEnvSources } from "./env-sources.ts";
import type { EnvSyncOptions } from "./env-sync.ts";
import { syncEnvFiles, syncedEnvFiles, syncedEnvFingerprint } from "./env-sync.ts";

/**
 * Replaces the content of files that exist already, so tests use it for later edits on either side
 * as well as for the first state.
 */
async function write(root: string, files: Record<string, string | Buffer>): Promise<void> {
  for (const [path, content] of Object.entries(files)) {
    await mkdir(dirname(join(root, path)), { recursive: true });
    await writeFile(join(root, path), content);
  }
}

/**
 * The layout is detected anew on each call, so that a repository created since the last one
 * counts.
 */
const listed = async (root: string) => listEnvSources(await detectFolderLayout(root));

test("local files are env files and small ignored texts, without logs, caches and build output", async () => {
  // These files are tracked, and `ls-files --others` leaves such files out: that is why
  // `tracked/.env` is missing from the expected list.
  const root = await createRepository(join(await temporaryFolder(), "shop"), {
    ".gitignore": "*.json\n*.key\n/config/local\n/data\nnode_modules\n*.log\n/web\n.env.local\n.*cache\n/tmp",
    "tracked/.env": "A=1",
    ".env.example": "A=",
  });
  // `data/large.txt` is one byte over the limit of 262,144; a file of exactly that size would
  // still pass. `node_modules/a/.env` shows that the folder decides before the name does, while
  // `config/local/.env` is found by walking an ignored folder and so gets the status "ignored".
  await write(root, {
    ".env": "A=2",
    ".env.local": "A=3",
    "keys.json": "{}",
    "config/local/keys/one.txt": "1",
    "config/local/.env": "A=4",
    "data/picture.txt": Buffer.from([0, 1, 2]),
    "data/large.txt": "x".repeat(262_145),
    "data/.git/HEAD": "",
    "other.txt": "untracked, and so part of the copy anyway",
    "node_modules/a/package.json": "{}",
    "node_modules/a/.env": "A=5",
    "tmp/a.txt": "1",
    "app.log": "1",
    ".eslintcache": "1",
  });
  // The outer repository ignores `/web`, but `web` is a repository itself. The outer listing skips
  // it, and its files come from a listing of its own, with `web/` put before their paths. Hence
  // `web/.env` is untracked there, not ignored.
  await createRepository(join(root, "web"), { ".gitignore": "local.key" });
  await write(root, { "web/.env": "B=1", "web/local.key": "1" });

  const { files, truncated } = await listed(root);
  expect(files.map(({ path, status, size }) => `${path} ${status} ${size}`)).toEqual([
    ".env untracked 3",
    ".env.local ignored 3",
    "config/local/.env ignored 3",
    "config/local/keys/one.txt ignored 1",
    "keys.json ignored 2",
    "web/.env untracked 3",
    "web/local.key ignored 1",
  ]);
  expect(truncated).toBe(false);
});

test("a plain folder has env files only, and long lists end", async () => {
  const root = await temporaryFolder();
  await write(root, { "keys.json": "{}", "node_modules/a/.env": "", "app/deep/.env": "A=1" });
  expect(await listed(root)).toEqual({
    files: [{ path: "app/deep/.env", status: "untracked", size: 3 }],
    truncated: false,
    problems: [],
  });
  // With `app/deep/.env` these make 101 env files for 100 places. Files take turns by their rank
  // within their folder, so `app/deep/.env` keeps its place and `.env.99`, the last of the root by
  // name, drops out.
  for (let index = 0; index < 100; index++) await write(root, { [`.env.${index}`]: "" });
  const { files, truncated } = await listed(root);
  expect([files.length, truncated]).toEqual([100, true]);
});

test("a folder of data leaves places for the local files of others", async () => {
  const root = await createRepository(await temporaryFolder(), { ".gitignore": "/data\n/secrets\n/local.json" });
  // 303 files compete for 200 places. The first file of each folder ranks 0, so `local.json`,
  // `secrets/key` and `secrets/deep/key` come before the second file of `data`, which gets the
  // other 197 places.
  const data = Array.from({ length: 300 }, (_, file) => [`data/${file}`, "1"]);
  await write(root, { "secrets/deep/key": "1", "secrets/key": "1", "local.json": "{}", ...Object.fromEntries(data) });
  const { files, truncated } = await listed(root);
  const others = files.filter(({ path }) => !path.startsWith("data/")).map(({ path }) => path);
  expect([others, files.length, truncated]).toEqual([["local.json", "secrets/deep/key", "secrets/key"], 200, true]);
});

test("a repository that can't be listed is named", async () => {
  const root = await temporaryFolder();
  await write(root, { "broken/.git": "gitdir: gone" });
  await expect(listed(root)).rejects.toThrow("broken: Git could not inspect this repository.");
});

/** A repository with local files, and the copy of a thread of it. */
async function sourceAndCopy() {
  const folder = await temporaryFolder();
  const source = await createRepository(join(folder, "source"), { ".gitignore": "/local" });
  const copyRoot = join(folder, "workspace/files");
  await write(source, { ".env": "A=1", "local/key": "1" });
  await mkdir(copyRoot, { recursive: true });
  // The record lies beside the copy's files, not among them, so listing this folder shows whether
  // a sync left anything else behind.
  const stateDir = dirname(copyRoot);
  // Empty, so that no path counts as the copy's own. A test can fill `files` of this same object
  // before it syncs.
  const checkpoint: EnvSyncOptions["checkpoint"] = { files: {} };
  // Gives the contents, not the paths, of the versions set aside, sorted so that the order of
  // reading doesn't matter. Without such a folder the list is empty.
  const setAside = async () => {
    const entries = await readdir(join(copyRoot, SET_ASIDE), { recursive: true, withFileTypes: true }).catch(() => []);
    const files = entries.filter((entry) => entry.isFile()).map((entry) => join(entry.parentPath, entry.name));
    return (await Promise.all(files.map((file) => readFile(file, "utf8")))).sort();
  };
  return {
    source,
    copyRoot,
    checkpoint,
    stateDir,
    setAside,
    // The same revision by default means the same folder: only then does a file that is gone from
    // the source leave the copy too.
    sync: async (grantRevision = 1) =>
      syncEnvFiles({ source, copyRoot, checkpoint, stateDir, layout: await detectFolderLayout(source), grantRevision }),
    copied: (path: string) => readFile(join(copyRoot, path), "utf8"),
  };
}

test("the person's version of a local file wins when they change it, and goes when theirs does", async () => {
  const { source, copyRoot, stateDir, sync, copied, setAside } = await sourceAndCopy();
  expect(await syncedEnvFingerprint(stateDir)).toBeNull();
  await chmod(join(source, "local/key"), 0o600);
  const first = await sync();
  const unchanged = { problems: [], setAside: [] };
  expect(first).toEqual({ files: [".env", "local/key"], fingerprint: expect.any(String), ...unchanged });
  expect([await copied(".env"), await copied("local/key")]).toEqual(["A=1", "1"]);
  expect((await stat(join(copyRoot, "local/key"))).mode & 0o777).toBe(0o600);
  expect(await syncedEnvFingerprint(stateDir)).toBe(first.fingerprint);

  // The inode tells whether the file was left alone; equal content alone would not show that it
  // was never replaced.
  const { ino } = await stat(join(copyRoot, "local/key"));
  // The source still has the version on record, so the thread's text stays. The fingerprint is
  // made from the source's versions, not from the copy's, and therefore doesn't change either.
  await write(copyRoot, { ".env": "the thread's" });
  expect(await sync()).toEqual(first);
  expect(await copied(".env")).toBe("the thread's");
  expect((await stat(join(copyRoot, "local/key"))).ino).toBe(ino);

  await rm(join(source, "local"), { recursive: true });
  await write(source, { ".env": "A=2" });
  const last = await sync();
  // Removals run before the new versions are placed, so `local/key` comes first here although
  // `.env` sorts before it.
  expect(last).toMatchObject({ files: [".env"], setAside: ["local/key", ".env"] });
  expect(await copied(".env")).toBe("A=2");
  expect(await setAside()).toEqual(["1", "the thread's"]);
  expect(last.fingerprint).not.toBe(first.fingerprint);
  // Only the file is taken out; its empty folder remains.
  expect(await readdir(join(copyRoot, "local"))).toEqual([]);
  expect([...(await syncedEnvFiles(stateDir))]).toEqual([".env"]);
  expect((await readdir(stateDir)).sort()).toEqual(["env-sync.json", "files"]);
});

test("only the latest versions of a file are kept that changes on both sides again and again", async () => {
  const { source, copyRoot, sync, setAside } = await sourceAndCopy();
  // Each sync from the second on sets aside what the thread wrote in the round before: 10 to 23,
  // as 24 is still in its place at the end. Of these 14 the last ten are left, 14 to 23. Starting
  // at 10 keeps all numbers at two digits, so sorting them as text is sorting by age.
  for (let time = 10; time < 25; time++) {
    await write(source, { "local/key": `theirs ${time}` });
    await sync();
    await write(copyRoot, { "local/key": `${time}` });
  }
  expect(await setAside()).toEqual(Array.from({ length: 10 }, (_, index) => `${index + 14}`));
});

test("no link in the copy leads what is kept out of it", async () => {
  const { source, copyRoot, stateDir, sync, copied } = await sourceAndCopy();
  await sync();
  // Both sides change the file, so the sync must set the thread's version aside before it can
  // place the new one.
  await write(copyRoot, { ".env": "the thread's" });
  await write(source, { ".env": "A=2" });
  const outside = await temporaryFolder();
  await symlink(outside, join(copyRoot, ".tarn"));
  await expect(sync()).rejects.toThrow("Symbolic links are not supported");
  // The failed sync has neither replaced the thread's version nor written anything through the
  // link.
  expect([await copied(".env"), await readdir(outside)]).toEqual(["the thread's", []]);
  expect((await readdir(stateDir)).sort()).toEqual(["env-sync.json", "files"]);
});

test("an env file can be a link to another file of the folder, and one that becomes a link stays", async () => {
  const { source, sync, copied } = await sourceAndCopy();
  await mkdir(join(source, "apps/web"), { recursive: true });
  // The copy gets an ordinary file with the content of the link's target, under the path of the
  // link.
  await symlink("../../.env", join(source, "apps/web/.env"));
  expect(await sync()).toMatchObject({ files: [".env", "apps/web/.env", "local/key"], problems: [] });
  expect(await copied("apps/web/.env")).toBe("A=1");

  // Now `.env` leads outside, and `apps/web/.env` with it, as it leads there through `.env`. Both
  // are reported, but since something still stands at their paths in the source, they don't count
  // as removed and the copy keeps its versions.
  await rm(join(source, ".env"));
  const outside = join(await temporaryFolder(), "shared.env");
  await writeFile(outside, "A=2");
  await symlink(outside, join(source, ".env"));
  const reason = "It is a link that leads to no file of this folder.";
  expect(await sync()).toMatchObject({
    problems: [
      { path: ".env", reason },
      { path: "apps/web/.env", reason },
    ],
    setAside: [],
  });
  expect([await copied(".env"), await copied("apps/web/.env")]).toEqual(["A=1", "A=1"]);
});

test("a fresh clone without local files takes none from the copy, and brings its own later", async () => {
  const { source, sync, copied, setAside } = await sourceAndCopy();
  await sync();
  await rm(join(source, ".env"));
  await rm(join(source, "local"), { recursive: true });
  // The first round meets a new grant, and notes both files as held by the copy alone. The second
  // has the same grant as the record, where a missing file would normally be removed; that note is
  // what protects them.
  for (const revision of [2, 2]) {
    expect(await sync(revision)).toMatchObject({ files: [".env", "local/key"], setAside: [] });
    expect([await copied(".env"), await copied("local/key")]).toEqual(["A=1", "1"]);
  }
  await write(source, { ".env": "A=2" });
  // No version of the folder is on record for `.env` any more, so the copy's `A=1` can't be told
  // from a thread's work and is set aside.
  expect(await sync(2)).toMatchObject({ files: [".env", "local/key"], setAside: [".env"] });
  expect([await copied(".env"), await setAside()]).toEqual(["A=2", ["A=1"]]);
});

test("a file that is the copy's own stays", async () => {
  const { source, copyRoot, checkpoint, sync, copied } = await sourceAndCopy();
  // The second one was removed by the thread.
  checkpoint.files = { ".env": null, "local/removed": null };
  await write(source, { ".env.local": "theirs", "local/a/b": "1", "local/link": "1", "local/removed": "1" });
  // Of the files that no sync has placed, only `.env.local` is overwritten, because an env file
  // outside the checkpoint may be replaced. `local/key` is no env file and stays, and `local/a` as
  // a file blocks the folder that `local/a/b` needs.
  await write(copyRoot, {
    ".env": "tracked",
    ".env.local": "made by a setup",
    "local/key": "merged",
    "local/a": "file",
  });
  await symlink(source, join(copyRoot, "local/link"));

  const { files, problems } = await sync();
  expect(files).toEqual([".env.local"]);
  expect(problems).toEqual([
    { path: ".env", reason: "The copy has a file of its own there." },
    { path: "local/a/b", reason: "Something else is in its place." },
    { path: "local/key", reason: "The copy has a file of its own there." },
    { path: "local/link", reason: "Something else is in its place." },
    { path: "local/removed", reason: "The copy has a file of its own there." },
  ]);
  expect([await copied(".env"), await copied(".env.local"), await copied("local/key")]).toEqual([
    "tracked",
    "theirs",
    "merged",
  ]);
});

test("the layout of another folder is refused", async () => {
  const { source, copyRoot, checkpoint, stateDir } = await sourceAndCopy();
  const layout = await detectFolderLayout(source);
  // The roots are compared before anything is listed or written.
  await expect(syncEnvFiles({ source: stateDir, copyRoot, checkpoint, stateDir, layout })).rejects.toThrow(
    "The local files layout does not match the source folder.",
  );
});
