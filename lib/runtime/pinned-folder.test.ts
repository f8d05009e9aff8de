/*
 * Checks that work in a pinned folder lands in the folder that was entered, even if a link takes
 * over its name meanwhile, and that paths through links are refused. The second half depends on
 * the first, which leaves a link at a/b.
 */
import { renameSync, symlinkSync, writeFileSync } from "node:fs";
import { mkdir, readdir, symlink } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { inPinnedFolder } from "./pinned-folder.ts";

test("work in a folder stays there, whatever comes into the folder's place", async () => {
  const [root, outside] = [await temporaryFolder(), await temporaryFolder()];
  const before = process.cwd();
  const place = join(root, "a/b");
  const work = () => {
    renameSync(place, join(root, "moved"));
    symlinkSync(outside, place);
    writeFileSync("file", "");
  };
  inPinnedFolder(root, "a/b", work, { create: true });
  expect(await readdir(join(root, "moved"))).toEqual(["file"]);

  await mkdir(join(root, "c"));
  // This link leads only to the root itself, yet it is refused, both as the last part of a path
  // and in its middle.
  await symlink("..", join(root, "c/up"));
  for (const folder of ["a/b", "c/up", "c/up/c"])
    expect(() => inPinnedFolder(root, folder, () => writeFileSync("file", ""))).toThrow("Symbolic links");
  expect(() => inPinnedFolder(root, "none", () => {})).toThrow("ENOENT");
  expect(await readdir(outside)).toEqual([]);
  expect(process.cwd()).toBe(before);
});
