/*
 * Fills and prunes real temporary folders through the store. A shared helper captures one
 * generation from a source that also holds an unlisted file and a socket, and hands out the store,
 * its root, an empty copy and the generation's id. The tests then fill copies from it, put links
 * or a changed list in the way, or prune, and compare what hydrate answers with what lies on disk.
 */
import { spawnSync } from "node:child_process";
import { randomUUID } from "node:crypto";
import { mkdir, readdir, readFile, symlink, writeFile } from "node:fs/promises";
import { createServer } from "node:net";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { L2OutputsCacheStore } from "./outputs-cache.ts";

async function write(root: string, files: Record<string, string>) {
  for (const [path, text] of Object.entries(files)) {
    await mkdir(dirname(join(root, path)), { recursive: true });
    await writeFile(join(root, path), text);
  }
}

const MADE = { "node_modules/a/index.js": "a", "node_modules/b/index.js": "b", "src/made.ts": "made" };
/**
 * Parents come before what lies in them, so that a missing node_modules can be cloned as one
 * folder. The parent src is not listed, so src/made.ts goes in as a single file.
 */
const PATHS = [
  "node_modules",
  "node_modules/a",
  "node_modules/a/index.js",
  "node_modules/b",
  "node_modules/b/index.js",
  "node_modules/link",
  "node_modules/socket",
  "src/made.ts",
];

async function withGeneration() {
  const root = await temporaryFolder();
  const source = join(root, "source");
  await write(source, { ...MADE, "node_modules/secret": "not listed" });
  await symlink("a", join(source, "node_modules/link"));
  const server = createServer().listen(join(source, "node_modules/socket"));
  onTestFinished(() => void server.close());
  const cache = new L2OutputsCacheStore(join(root, "prebuilt-l2"));
  const id = await cache.capture(source, PATHS, new AbortController().signal);
  const copy = join(root, "copy");
  await mkdir(copy);
  return { root: join(root, "prebuilt-l2"), cache, copy, id };
}

test("a new copy gets what the setup made, and keeps what it has", async () => {
  const { cache, copy, id } = await withGeneration();
  expect(await cache.hydrate(id, copy)).toBe(true);
  expect((await readdir(join(copy, "node_modules"))).sort()).toEqual(["a", "b", "link"]);
  expect(await readFile(join(copy, "node_modules/link/index.js"), "utf8")).toBe("a");

  const other = join(copy, "other");
  // As node_modules exists here, it is not cloned whole: its files and links are drafted one by
  // one and moved in where the name is free.
  await write(other, { "node_modules/a/index.js": "own", "node_modules/c": "own" });
  expect(await cache.hydrate(id, other)).toBe(true);
  expect(await readFile(join(other, "node_modules/a/index.js"), "utf8")).toBe("own");
  expect(await readFile(join(other, "src/made.ts"), "utf8")).toBe("made");
  expect((await readdir(join(other, "node_modules"))).sort()).toEqual(["a", "b", "c", "link"]);
});

test("nothing is written through a link of the copy, nor from a list that leads elsewhere", async () => {
  const { root, cache, copy, id } = await withGeneration();
  const elsewhere = join(copy, "elsewhere");
  await mkdir(elsewhere);
  // The link leads to a folder inside the copy and is refused all the same: src has to be ensured
  // as the parent of src/made.ts, which fails before any cloning.
  await symlink(elsewhere, join(copy, "src"));
  expect(await cache.hydrate(id, copy)).toBe(false);
  expect(await readdir(elsewhere)).toEqual([]);
  for (const path of ["../x", ".env", "a/.git/config"]) {
    await writeFile(join(root, id, "paths.json"), JSON.stringify([path]));
    expect(await cache.hydrate(id, copy)).toBe(false);
  }
  expect(await cache.hydrate("../other", copy)).toBe(false);
});

test("what no image names goes, unless a copy is being filled from it", async () => {
  const { root, cache, copy, id } = await withGeneration();
  await mkdir(join(root, randomUUID()));
  // Left running: hydrate marks the id as in use before its first await, so the pruning that
  // starts next passes over it.
  const filling = cache.hydrate(id, copy);
  await cache.prune(new Set());
  expect([await filling, await readdir(root)]).toEqual([true, [id]]);
  await cache.prune(new Set([id]));
  expect(await readdir(root)).toEqual([id]);
  await cache.prune(new Set());
  expect(await readdir(root)).toEqual([]);
});

test("what a process leaves that dies while it fills a copy goes with the next pruning", async () => {
  const { root, copy, id } = await withGeneration();
  const beside = await readdir(dirname(copy));
  // syncBuiltinESMExports carries the replaced renameSync into the store's named import. The child
  // dies with a finished draft under the root, and hydrate's finally blocks never run.
  const program = `
    import fs from "node:fs";
    import { syncBuiltinESMExports } from "node:module";
    import { L2OutputsCacheStore } from "${import.meta.dirname}/outputs-cache.ts";
    // The first folder is ready to be put in its place.
    fs.renameSync = () => process.kill(process.pid, "SIGKILL");
    syncBuiltinESMExports();
    await new L2OutputsCacheStore(${JSON.stringify(root)}).hydrate("${id}", ${JSON.stringify(copy)});`;
  const { signal } = spawnSync(process.execPath, ["--input-type=module-typescript", "--eval", program], {
    stdio: "inherit",
  });
  expect(signal).toBe("SIGKILL");
  // A new store has nothing in use, so the draft goes by its UUID name while the named generation
  // stays.
  await new L2OutputsCacheStore(root).prune(new Set([id]));
  expect([await readdir(root), await readdir(dirname(copy))]).toEqual([[id], beside]);
});
