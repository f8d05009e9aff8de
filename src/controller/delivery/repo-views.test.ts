/*
 * Narrows a delivery context for a whole folder to one repository in it, against real folders on
 * disk. The test then takes that repository apart, and its steps depend on their order: each one
 * trips a check that `repoContext` makes earlier than the one before.
 */
import { mkdir, rm, symlink } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createRepository } from "#test/repository.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import type { DeliveryContext } from "../facade/folder-delivery.ts";
import { deliveryRepos, repoContext } from "./repo-views.ts";

test("a delivery to one repository of a folder works in that alone, as long as it is one", async () => {
  const folder = await temporaryFolder();
  const [root, copy] = [join(folder, "shop"), join(folder, "copy/files")];
  await createRepository(join(root, "app"), {});
  await mkdir(join(copy, "app"), { recursive: true });
  const start = { head: "1", indexHash: null };
  // The folder's own `head` differs from that of `app`, so the `"1"` expected below can only come
  // from the entry in `repos`.
  const checkpoint = {
    ...start,
    head: "directory",
    files: {},
    gitBlobs: {},
    excludedRoots: [],
    skipped: [],
    repos: [{ dir: "app", ...start }],
  };
  const context = { root, source: "folder", workspace: { hostPath: copy, checkpoint } } as unknown as DeliveryContext;

  expect(deliveryRepos(context)).toEqual([{ dir: "app", name: "app" }]);
  expect(await repoContext(context, "app")).toMatchObject({
    root: join(root, "app"),
    source: "git",
    workspace: { hostPath: join(copy, "app"), checkpoint: { head: "1" } },
    wholeCopy: copy,
    objectsRoot: join(folder, "copy/objects"),
  });
  // `repos` lists `app` alone, so the folder itself, whose `dir` is empty, is refused and shown as
  // a dot.
  await expect(repoContext(context, "")).rejects.toThrow("Repository . is not writable in this thread.");

  await rm(join(root, "app/.git"), { recursive: true });
  await expect(repoContext(context, "app")).rejects.toThrow("Repository app is no longer a Git repository.");
  // `.git` is still gone from the person's folder, but both directories are checked before it, so
  // this message wins.
  await rm(join(copy, "app"), { recursive: true });
  await expect(repoContext(context, "app")).rejects.toThrow("Repository app is no longer a directory.");
  await symlink(root, join(copy, "app"));
  await expect(repoContext(context, "app")).rejects.toThrow("Symbolic links are not supported: app");
});
