/*
 * Lets a Node process of its own run removeFolder on a tree of read-only folders, and expects it
 * to leave no folder and no word on stderr.
 */
import { spawnSync } from "node:child_process";
import { chmodSync, existsSync, mkdirSync, writeFileSync } from "node:fs";
import { chown } from "node:fs/promises";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "#test/temporary-folder.ts";

const NOBODY = 65_534;

test("a folder goes with the closed folders in it, as Go leaves them", async () => {
  const folder = join(await temporaryFolder(), "copy");
  const module = join(folder, "go/pkg/mod/hats");
  mkdirSync(module, { recursive: true });
  writeFileSync(join(module, "hats.go"), "package hats", { mode: 0o444 });
  // To the root nothing is closed.
  const isRoot = process.getuid?.() === 0;
  // Goes from the innermost folder up to the copy and stops below the temporary folder, which must
  // stay writable: unlinking the copy changes its parent.
  for (let path = module; path !== dirname(folder); path = dirname(path)) {
    if (isRoot) await chown(path, NOBODY, NOBODY);
    chmodSync(path, 0o555);
  }
  if (isRoot) await chown(dirname(folder), NOBODY, NOBODY);
  const { href } = new URL("./remove-folder.ts", import.meta.url);
  const remove = `import(${JSON.stringify(href)}).then(({ removeFolder }) => removeFolder(${JSON.stringify(folder)}))`;
  // Only a new process can run as another user while the test itself stays root.
  const { stderr } = spawnSync(process.execPath, ["-e", remove], { encoding: "utf8", ...(isRoot && { uid: NOBODY }) });
  expect(stderr).toBe("");
  expect(existsSync(folder)).toBe(false);
});
