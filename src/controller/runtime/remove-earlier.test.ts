/*
 * Removes earlier data through removeEarlier and looks at what is left, first among the folders
 * beside the data directory and then in Docker. Both parts start from restored(), which makes a
 * current data directory and one that a restore replaced, each with its own installation id. That
 * id labels everything in Docker, so it decides what goes and what stays.
 */
import { spawnSync } from "node:child_process";
import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { cp, mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { containerPrefix, imageRepository, LABEL_INSTALLATION } from "#sandbox/adapters/docker/names.ts";
import { L0_BASE_IMAGE } from "#sandbox/images/base/base-image.ts";
import { testDocker } from "#test/docker.ts";
import { program } from "#test/docker-engine.ts";
import { describeWith } from "#test/machine.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { Database } from "../storage/database.ts";
import { storageUsage } from "../storage/disk-usage.ts";
import { removeEarlier } from "./remove-earlier.ts";

async function restored() {
  const parent = await temporaryFolder();
  const dataDir = join(parent, "controller");
  const open = async (folder: string) => {
    const database = await Database.open(folder);
    const id = database.runtimeInstallationId;
    database.close();
    return id;
  };
  // Gives a new name on each call, so a caller keeps the result to speak of the same folder twice.
  const replaced = () => join(parent, `controller-before-restore-${randomUUID()}`);
  const before = replaced();
  return { parent, dataDir, before, replaced, own: await open(dataDir), earlier: await open(before) };
}

test("copies from before updates and data from before restores are counted, and only they are removed", async () => {
  const { before, dataDir, parent } = await restored();
  const copies = join(parent, "controller-migration-backups");
  const list = async () => {
    const database = await Database.open(dataDir);
    const { earlier } = await storageUsage(database);
    database.close();
    return earlier.map(({ path, kind, bytes }) => [path, kind, bytes]);
  };
  // It has the prefix but no UUID after it, so it must not be listed or removed.
  await mkdir(join(parent, "controller-before-restore-mine"));
  expect(await list()).toEqual([[before, "restore", expect.any(Number)]]);
  // Nothing in this test makes the folder, and writeFile would fail without it, so it is there
  // already. It is listed only once it holds something: five characters, five bytes.
  await writeFile(join(copies, "local-v1.sqlite"), "12345");
  expect(await list()).toContainEqual([copies, "update", 5]);

  // Paths are compared as text with those that were found. The last one leads to the current data
  // directory by way of an earlier one, and is refused because it is not spelled like any entry.
  for (const path of [dataDir, parent, join(parent, "controller-before-restore-mine"), `${before}/../controller`])
    await expect(removeEarlier({ dataDir, path })).rejects.toThrow("gone already");
  await removeEarlier({ dataDir, path: copies });
  expect(await list()).toEqual([[before, "restore", expect.any(Number)]]);
});

describeWith(["a Docker engine"], "data from before a restore", () => {
  test("goes with its containers, volumes and images, unless other data has the same", async () => {
    const { before, dataDir, earlier, own, replaced } = await restored();
    const { docker } = testDocker(earlier);
    testDocker(own);
    for (const id of [earlier, own]) {
      const label = ["--label", `${LABEL_INSTALLATION}=${id}`];
      const image = `${imageRepository(id)}/sb-l1-shop:a`;
      spawnSync(program, ["build", ...label, "-t", image, "-"], { input: `FROM ${L0_BASE_IMAGE}\n` });
      docker("volume", "create", ...label, `data-of-${id}`);
      docker("network", "create", ...label, `network-of-${id}`);
      // The container is created but never started. It still holds its volume and image, which
      // Docker does not give up while a container uses them.
      docker("create", "--name", `${containerPrefix(id)}a`, ...label, "-v", `data-of-${id}:/data`, image, "true");
    }
    // With -q only ids are printed, so empty output means that nothing carries the label. The
    // answers stand for containers, volumes, networks and images, in this order.
    const has = (id: string) => {
      const owned = ["-q", "--filter", `label=${LABEL_INSTALLATION}=${id}`];
      const lists = [
        ["ps", "-a"],
        ["volume", "ls"],
        ["network", "ls"],
        ["image", "ls"],
      ];
      return lists.map((list) => docker(...list, ...owned) !== "");
    };
    const all = [true, true, true, true];
    expect([has(earlier), has(own)]).toEqual([all, all]);

    await removeEarlier({ dataDir, path: before });
    expect([has(earlier), has(own), existsSync(before)]).toEqual([[false, false, false, false], all, false]);

    // The copy has the same installation id as the current data, so its folder goes while
    // everything in Docker stays.
    const copy = replaced();
    await cp(dataDir, copy, { recursive: true });
    await removeEarlier({ dataDir, path: copy });
    expect([has(own), existsSync(copy)]).toEqual([all, false]);
  });
});
