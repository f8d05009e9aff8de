/*
 * Applies a thread's changes to a plain folder, on real files. `confirmed` builds both sides: the
 * folder starts equal to the thread's copy, the copy is then changed, and the plan made from that
 * is confirmed whole. The tests carry this through a plain apply, through edits made after
 * confirming, through the notes and half-done work of a killed apply, and through a disk with ever
 * more room. `look` reads the folder back to compare.
 */
import { chmod, cp, mkdir, readdir, readFile, rm, stat, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { DISK_FULL } from "#shared/disk-full.ts";
import { describeWith } from "#test/machine.ts";
import { smallDisk } from "#test/small-disk.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { putFile, threadCopy } from "#test/thread-copy.ts";
import { planApply } from "../workspace/copies/apply-plan.ts";
import { copyChanges } from "../workspace/files/changes.ts";
import { applyConfirmedEntries } from "./apply.ts";
import { endUnfinished } from "./end-unfinished.ts";
import { createGitWriter } from "./git-writer.ts";
import { Unfinished } from "./unfinished.ts";

const START = { a: "1", "b c": "1", gone: "1", "folder/x": "1", file: "1" };

/** A plain folder and a thread's copy with changes, and the plan that the person confirmed as a whole. */
async function confirmed(base: string) {
  const workspace = await threadCopy(START);
  const { hostPath: copyRoot, checkpoint } = workspace;
  const folderRoot = join(base, "hats");
  // Copied before the changes below, so the folder still matches the checkpoint and the plan finds
  // the entries clean.
  await cp(copyRoot, folderRoot, { recursive: true });
  // Together with the writes below, this turns `folder` into a file and `file` into a folder, so
  // the apply has to delete before it writes.
  for (const path of ["gone", "folder", "file"]) await rm(join(copyRoot, path), { recursive: true });
  await putFile(copyRoot, "a", "2");
  // The setuid bit must not reach the person's folder: 0o4755 masked with 0o777 leaves the 0o755
  // expected later.
  await chmod(join(copyRoot, "a"), 0o4755);
  for (const path of ["b c", "new/näme", "folder", "file/y"]) await putFile(copyRoot, path, "2");
  const scratchRoot = join(base, "scratch");
  await mkdir(scratchRoot);
  const changes = await copyChanges(copyRoot, checkpoint);
  const folder = async () => ({ state: "available", root: folderRoot }) as const;
  const { entries: plan } = await planApply({ copyRoot, checkpoint, changes, folder });
  const entries = plan.flatMap((entry) =>
    entry.category === "clean" ? [{ path: entry.path, action: entry.action, copyHash: entry.copyHash }] : [],
  );
  // `before` is the version the copy started with, or null for a new path, in the form that the
  // note of an apply holds it.
  return {
    folderRoot,
    copyRoot,
    scratchRoot,
    workspace,
    entries: entries.map((entry) => ({ ...entry, before: checkpoint.files[entry.path] ?? null })),
    apply: () => applyConfirmedEntries({ folderRoot, copyRoot, checkpoint, plan, confirmed: entries, scratchRoot }),
    look: () => look(folderRoot),
  };
}

/** The files of a folder with what they hold. */
async function look(root: string): Promise<Record<string, string>> {
  // Empty folders do not show up in the result, since files alone are listed.
  const found = await readdir(root, { recursive: true, withFileTypes: true });
  const files = found.filter((entry) => entry.isFile()).map((entry) => join(entry.parentPath, entry.name));
  const contents = files.sort().map(async (file) => [file.slice(root.length + 1), await readFile(file, "utf8")]);
  return Object.fromEntries(await Promise.all(contents));
}

const DONE = { a: "2", "b c": "2", "file/y": "2", folder: "2", "new/näme": "2" };

test("what the person confirmed comes into their folder, also where a file and a folder change places", async () => {
  const hats = await confirmed(await temporaryFolder());
  const result = await hats.apply();
  expect(result.skipped).toEqual([]);
  // Two changed (a, `b c`), three deleted (gone, folder/x, file) and three new (new/näme, folder,
  // file/y).
  expect(result.applied).toHaveLength(8);
  expect(await hats.look()).toEqual(DONE);
  expect((await stat(join(hats.folderRoot, "a"))).mode & 0o7777).toBe(0o755);
  expect(await readdir(hats.scratchRoot)).toEqual([]);
});

test("what changed since then on either side stays as it is", async () => {
  const hats = await confirmed(await temporaryFolder());
  await writeFile(join(hats.folderRoot, "a"), "mine");
  await writeFile(join(hats.copyRoot, "b c"), "3");
  await writeFile(join(hats.copyRoot, "gone"), "again");
  await putFile(hats.folderRoot, "new/näme", "mine");
  // Keeps `folder` from becoming empty once folder/x is deleted, so the file of that name cannot
  // take its place and is skipped.
  await writeFile(join(hats.folderRoot, "folder/mine"), "mine");
  const { applied, skipped } = await hats.apply();
  // Each entry is judged by itself, and deletions go first: `file` is gone by the time file/y
  // needs a folder there.
  expect(applied.map(({ path }) => path)).toEqual(["file", "folder/x", "file/y"]);
  const [inCopy, inFolder] = ["this thread’s copy", "your folder"].map(
    (side) => `Changed in ${side} since you confirmed.`,
  );
  expect(Object.fromEntries(skipped.map(({ path, message }) => [path, message]))).toEqual({
    a: inFolder,
    "b c": inCopy,
    folder: inFolder,
    gone: inCopy,
    "new/näme": inFolder,
  });
  expect(await hats.look()).toEqual({
    a: "mine",
    "b c": "1",
    "file/y": "2",
    "folder/mine": "mine",
    gone: "1",
    "new/näme": "mine",
  });
});

test("the next start goes on with an apply that was killed, and has the copy start from it", async () => {
  const hats = await confirmed(await temporaryFolder());
  const { copyRoot, entries, folderRoot, scratchRoot, workspace } = hats;
  // This note moves the copy's start just for what the folder already has, so the apply begun
  // after it must be finished first. In the other order new/näme, for one, would still count as a
  // change at the end.
  const applied = await Unfinished.begin(scratchRoot);
  const written = entries.map(({ before: _, ...entry }) => entry);
  await applied.note({ kind: "applied", workspaceId: workspace.id, folderRoot, entries: written });
  const unfinished = await Unfinished.begin(scratchRoot);
  await unfinished.note({ kind: "apply", folderRoot, copyRoot, token: "a", entries });
  // Plays an apply killed midway: drafts left under the note's token, `b c` already written and
  // `gone` already deleted. Those two no longer match their `before` and are skipped, which still
  // leads to the full result.
  await putFile(folderRoot, ".tarnwick-a.tmp/half", "2");
  await writeFile(join(folderRoot, "b c"), "2");
  await rm(join(folderRoot, "gone"));
  // Moves the start within the same checkpoint object, so that the last expectation compares the
  // copy with the moved one.
  const workspaces: Parameters<typeof endUnfinished>[0]["workspaces"] = {
    prepared: () => [workspace.id],
    get: () => workspace,
    moveStart: (_id, move) => void Object.assign(workspace.checkpoint, move(workspace.checkpoint)),
  };
  // A message to the log would mean that a note could not be finished, so it fails the test.
  await endUnfinished({ git: createGitWriter(), scratchRoot, workspaces, log: expect.fail });
  expect(await hats.look()).toEqual(DONE);
  expect(await readdir(scratchRoot)).toEqual([]);
  expect(await copyChanges(copyRoot, workspace.checkpoint)).toMatchObject({ files: [] });
});

describeWith("the right to mount a disk", "a full disk", () => {
  test("all that was confirmed comes, or nothing does", async () => {
    const disk = await smallDisk();
    const hats = await confirmed(disk.folder);
    const before = await hats.look();
    const outcomes: number[] = [];
    // Leaves 4096 bytes more each round until all eight entries arrive. A round that brings
    // nothing must leave the folder as it was, which also makes it a fair start for the next.
    for (let left = 0; !outcomes.includes(8); left += 4_096) {
      disk.fill(left);
      const { applied, skipped } = await hats.apply();
      disk.free();
      outcomes.push(applied.length);
      expect(await hats.look()).toEqual(applied.length === 0 ? before : DONE);
      // Holds for the last round as well, where nothing is skipped and the list is empty.
      expect(skipped.every(({ message }) => message === DISK_FULL)).toBe(true);
    }
    // Both outcomes must have occurred and no other: a round that applied, say, three entries
    // would add a 3 here.
    expect(new Set(outcomes)).toEqual(new Set([0, 8]));
  });
});
