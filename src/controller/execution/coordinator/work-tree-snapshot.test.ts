/*
 * Takes snapshots of real Git checkouts, changes the files, and checks the list of changes that
 * comes out. The first test covers files in each state that Git may have them in, seen from the
 * top and from a subfolder; the second covers the cases that yield no snapshot.
 */
import { mkdir, readFile, rm, unlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { createRepository, runGit } from "#test/repository.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { changesSince, snapshotWorkTree } from "./work-tree-snapshot.ts";

const never = new AbortController().signal;

async function snapshot(root: string) {
  const taken = await snapshotWorkTree(root, never);
  // Registered before the return, so the scratch repository goes even when an expectation fails.
  onTestFinished(async () => void (await taken?.[Symbol.asyncDispose]()));
  return taken!;
}

test("what a run did to the files is told, whatever Git knew of them", async () => {
  const root = await createRepository(join(await temporaryFolder(), "app"), {
    ".gitignore": "*.log\n",
    "kept.txt": "1\n2\n",
    "gone.txt": "x\n",
    "lib/a.txt": "a\n",
  });
  // These three are untracked, ignored and staged without a commit. Only the ignored one stays out
  // of the result when it changes.
  await writeFile(join(root, "draft.txt"), "one\n");
  await writeFile(join(root, "build.log"), "old");
  await writeFile(join(root, "staged.txt"), "s\n");
  runGit(root, "add", "staged.txt");
  // Kept to show at the end that the checkout's own index was not touched, byte for byte.
  const index = await readFile(join(root, ".git/index"));
  const [whole, part] = [await snapshot(root), await snapshot(join(root, "lib"))];
  expect(await changesSince(whole, never)).toEqual([]);

  await writeFile(join(root, "kept.txt"), "1\nzwei\ndrei\n");
  await unlink(join(root, "gone.txt"));
  await writeFile(join(root, "draft.txt"), "two\n");
  await writeFile(join(root, "build.log"), "new");
  await writeFile(join(root, "picture"), Buffer.from([0, 1, 2]));
  // A folder takes the place of a file with the same name, which must come out as a deletion and a
  // creation. The odd name inside would be quoted by Git without `-z`.
  await rm(join(root, "lib/a.txt"));
  await mkdir(join(root, "lib/a.txt"));
  await writeFile(join(root, 'lib/a.txt/ä "b"'), "b");
  // A project that the agent has just begun.
  await mkdir(join(root, "new"));
  // It has no commit yet. Git lists it as `new/`, and paths that end in a slash are left out.
  runGit(join(root, "new"), "init", "--quiet");

  const lib = [
    { path: "a.txt", kind: "delete", additions: 0, deletions: 1 },
    { path: 'a.txt/ä "b"', kind: "create", additions: 1, deletions: 0 },
  ];
  expect(await changesSince(whole, never)).toEqual([
    { path: "draft.txt", kind: "modify", additions: 1, deletions: 1 },
    { path: "gone.txt", kind: "delete", additions: 0, deletions: 1 },
    { path: "kept.txt", kind: "modify", additions: 2, deletions: 1 },
    ...lib.map((change) => ({ ...change, path: `lib/${change.path}` })),
    { path: "picture", kind: "create", additions: 0, deletions: 0 },
  ]);
  // Each snapshot has its own index, so the comparison above, which moved `whole` on to the
  // present files, left `part` at the beginning.
  expect(await changesSince(part, never)).toEqual(lib);
  expect(await readFile(join(root, ".git/index"))).toEqual(index);
});

test("a folder outside any checkout has no snapshot, and one that is stopped leaves nothing", async () => {
  const folder = await temporaryFolder();
  expect(await snapshotWorkTree(folder, never)).toBeNull();
  const root = await createRepository(join(folder, "app"), { "a.txt": "a\n" });
  await expect(snapshotWorkTree(root, AbortSignal.abort())).rejects.toThrow();
});
