/*
 * Takes a thread's copy through its whole life against real repositories on disk: checkpoint,
 * environment files, edits through the file service, the list of changes and the plan to apply
 * them. The folder's state is recorded before the copy is made and compared at the end, so a write
 * to it at any step in between fails the test.
 */
import { randomUUID } from "node:crypto";
import { chmod, lstat, mkdir, readdir, readFile, readlink, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createRepository, runGit } from "#test/repository.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { planApply } from "./copies/apply-plan.ts";
import { createCheckpoint } from "./copies/checkpoint.ts";
import { syncEnvFiles } from "./env-files/env-sync.ts";
import type { WorkspaceFileService as Files } from "./files/files.ts";
import { WorkspaceFileService } from "./files/files.ts";
import { detectFolderLayout } from "./folders/layout.ts";

/** Everything in a folder: names, kinds, permissions and contents. */
async function stateOf(folder: string) {
  const paths = await readdir(folder, { recursive: true });
  // Sorted, because two listings need not come in the same order and the results are compared as
  // arrays.
  const states = paths.sort().map(async (path) => {
    // Links are not followed, so a link counts by its own mode and target, not by the file it
    // leads to.
    const stat = await lstat(join(folder, path));
    const content = stat.isFile() ? await readFile(join(folder, path), "base64") : null;
    return [path, stat.mode, stat.isSymbolicLink() ? await readlink(join(folder, path)) : content];
  });
  return Promise.all(states);
}

test("what a thread does in its copy is told against the folder, which stays as it is", async () => {
  const source = await createRepository(await temporaryFolder(), {
    ".gitignore": "local.json\n/lib\n",
    "a.ts": "one\n",
    "b.ts": "one\n",
    run: "",
  });
  await chmod(join(source, "run"), 0o755);
  await symlink("a.ts", join(source, "link"));
  runGit(source, "add", "--all");
  runGit(source, "commit", "--quiet", "--message=Second");
  // The root ignores `/lib`, so this is a repository of its own inside the first, and its files
  // are told with `lib/` before their names.
  await createRepository(join(source, "lib"), { "c.ts": "one\n" });
  // Each file holds its own path as content, which is what the read of `local.json` expects below.
  for (const path of ["untracked", "local.json", ".env", "lib/.env"]) await writeFile(join(source, path), path);
  const before = await stateOf(source);

  const state = await temporaryFolder();
  const hostPath = join(state, "files");
  await mkdir(hostPath);
  const checkpoint = await createCheckpoint(source, hostPath, undefined, { includeUntracked: true });
  const layout = await detectFolderLayout(source);
  await syncEnvFiles({ source, copyRoot: hostPath, checkpoint, stateDir: state, layout });
  const workspace = { status: "prepared", id: randomUUID(), hostPath, checkpoint } as ReturnType<Files["prepared"]>;
  const files = new WorkspaceFileService(
    () => workspace,
    () => ({ place: "sandbox", workspace: workspace! }),
  );
  // Nothing that came from the person counts as the thread's work.
  expect(await files.readFile("", "local.json")).toMatchObject({ content: "local.json" });
  expect(await files.changes("")).toMatchObject({ counts: { total: 0 }, truncated: false });

  // One file of the root's repository and one of the inner one, as both must show up in one list.
  for (const filePath of ["a.ts", "lib/c.ts"]) {
    const read = await files.readFile("", filePath);
    // The write names the version that was just read.
    const expectedVersion = read.kind === "text" ? read.version : "";
    await files.writeFile("", { filePath, content: "two\n", expectedVersion });
  }
  // A rename is told as two changes, `b.ts` deleted and `moved.ts` added; with two edits and one
  // upload that makes the five below.
  await files.entryOperation("", { action: "rename", path: "b.ts", destination: "moved.ts" });
  await files.uploadFile("", { filePath: "lib/new", base64: "" });
  const changes = await files.changes("");
  if (changes.status !== "ok") throw new Error("The copy is prepared.");
  expect(changes.files.map(({ path, status }) => [path, status])).toEqual([
    ["a.ts", "modified"],
    ["b.ts", "deleted"],
    ["lib/c.ts", "modified"],
    ["lib/new", "added"],
    ["moved.ts", "added"],
  ]);
  expect(await files.diffFile("", "lib/c.ts")).toMatchObject({ oldContent: "one\n", newContent: "two\n" });

  const folder = async () => ({ state: "available", root: source }) as const;
  const plan = await planApply({ copyRoot: hostPath, checkpoint, changes, folder });
  // The folder has not changed since the copy was made, so all five changes are clean.
  expect(plan).toMatchObject({ headChanged: false, counts: { clean: 5, total: 5 } });
  // The listing goes into `.git` as well, so a changed index or ref would also show.
  expect(await stateOf(source)).toEqual(before);
});
