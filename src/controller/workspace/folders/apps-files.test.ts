/*
 * Runs the readers of apps files on real temporary folders and Git repositories. The table covers
 * what readRepoAppsYaml makes of files on disk; the tests after it cover how readFolderBaseline
 * weighs a commit against the folder. The longer of these is one story: each step builds on the
 * files and commits that earlier ones left, so their order matters.
 */
import { mkdir, symlink, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { createRepository, runGit } from "#test/repository.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { readFolderBaseline, readRepoAppsYaml } from "./apps-files.ts";

/**
 * 256 × 1024, written out instead of imported, so that the cases at MAX and MAX + 1 fail when the
 * reader's limit moves.
 */
const MAX = 262_144;

async function write(root: string, path: string, content: string | Uint8Array): Promise<void> {
  await mkdir(dirname(join(root, path)), { recursive: true });
  await writeFile(join(root, path), content);
}

// Each row gives the end of the test's title, a step that fills the folder, and the part of the
// reply that must match; other fields go unchecked.
test.each<[string, (root: string) => Promise<unknown>, object]>([
  [
    "the first candidate, even when it is broken",
    async (root) => [await write(root, ".tarn/apps.yml", "port: 1"), await write(root, "apps.yml", "")],
    { reason: "invalid", path: ".tarn/apps.yml", source: "port: 1" },
  ],
  [
    "the next one where a program has the folder's name",
    async (root) => [await write(root, "tarn", "#!/bin/sh"), await write(root, "apps.yml", "")],
    { ok: true, path: "apps.yml" },
  ],
  [
    "no link",
    async (root) => [await write(root, "apps.yml", ""), await symlink("apps.yml", join(root, "tarn.apps.yml"))],
    { reason: "symlink", path: "tarn.apps.yml" },
  ],
  [
    "nothing below a link",
    async (root) => symlink(await temporaryFolder(), join(root, "tarn")),
    { reason: "symlink", path: "tarn/apps.yml" },
  ],
  [
    "no folder",
    (root) => mkdir(join(root, "apps.yml")),
    { reason: "unreadable", message: "apps.yml is not a regular file." },
  ],
  ["as much as is allowed", (root) => write(root, "apps.yml", "#".repeat(MAX)), { ok: true }],
  [
    "no more than that",
    (root) => write(root, "apps.yml", "#".repeat(MAX + 1)),
    { reason: "too_large", message: "apps.yml is larger than 256 KiB." },
  ],
  [
    "bytes that are no text, replaced",
    (root) => write(root, "apps.yml", Buffer.from([0x23, 0xff])),
    { ok: true, source: "#\uFFFD" },
  ],
])("a folder's apps file is %s", async (_name, prepare, expected) => {
  const root = await temporaryFolder();
  await prepare(root);
  expect(await readRepoAppsYaml(root, null)).toMatchObject(expected);
});

test("a repository goes by what is committed, and other folders by what lies in them", async () => {
  const root = await temporaryFolder();
  await createRepository(join(root, "api"), { "readme.md": "", "app.ts": "" });
  expect(await readFolderBaseline(root, "api")).toMatchObject({
    message: "No committed apps.yml found in this repository.",
  });
  // Written after the commit, so api has its file in the folder but not in HEAD, while web is no
  // repository and goes by what lies there.
  await write(root, "api/tarn.apps.yml", "apps: {draft: {}}");
  await write(root, "web/tarn.apps.yml", "apps: {web: {}}");
  const baseline = (dir: string | null) => readFolderBaseline(root, dir);

  const missing = { reason: "missing", path: null };
  expect(await baseline("api")).toMatchObject({
    ...missing,
    message: "api/tarn.apps.yml is not committed yet, so it does not count. Commit it to use it.",
  });
  expect(await baseline("web")).toMatchObject({ ok: true, path: "web/tarn.apps.yml" });
  expect(await baseline("gone")).toMatchObject({ reason: "unreadable", path: null });
  expect(await readFolderBaseline(null, null)).toMatchObject({
    reason: "unreadable",
    message: "The project folder is unavailable, so its fallback config cannot be read.",
  });

  const commit = () => [runGit(join(root, "api"), "add", "--all"), runGit(join(root, "api"), "commit", "-qm", "Next")];
  // Now the commit and the folder hold the same document, so there is nothing to note. The write
  // after it changes the folder alone, and source stays the draft.
  commit();
  expect(await baseline("api")).not.toHaveProperty("ignored");
  await write(root, "api/tarn.apps.yml", "apps: {changed: {}}");
  expect(await baseline("api")).toMatchObject({
    path: "api/tarn.apps.yml",
    source: "apps: {draft: {}}",
    ignored: "api/tarn.apps.yml has changes that are not committed yet, so they do not count. Commit them to use them.",
  });

  // tarn.apps.yml is still committed, but .tarn/apps.yml comes before it among the candidates, and
  // being one byte too large doesn't pass the search on.
  await write(root, "api/.tarn/apps.yml", "#".repeat(MAX + 1));
  commit();
  expect(await baseline("api")).toMatchObject({ reason: "too_large", path: "api/.tarn/apps.yml" });

  // tarn/apps.yml comes before both others. Git commits the link itself, so it is refused although
  // its target is a regular file of the same repository.
  await mkdir(join(root, "api/tarn"));
  await symlink("../tarn.apps.yml", join(root, "api/tarn/apps.yml"));
  commit();
  expect(await baseline("api")).toMatchObject({
    reason: "symlink",
    message: "api/tarn/apps.yml is not a regular committed file.",
  });
});

test("a repository without a commit can't be read", async () => {
  const root = await temporaryFolder();
  // HEAD names no commit yet, which ends in the catch of readFolderBaseline; a commit without an
  // apps file gives "missing" instead.
  runGit(root, "init", "--quiet");
  expect(await readFolderBaseline(root, null)).toMatchObject({ reason: "unreadable", path: null });
});
