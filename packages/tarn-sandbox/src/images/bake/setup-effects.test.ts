/*
 * Runs small setups on a temporary project and checks how setupEffects sorts the result into
 * outputs, leftOut and removed. The helper writes the project, records a manifest and hashes as
 * the baseline, runs the setup, and then asks twice, once for everything and once with
 * changedOnly. The baseline has to be taken before the setup, or there would be no change to find.
 */
import { hash } from "node:crypto";
import { chmod, mkdir, rm, symlink, utimes, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { setupEffects, setupManifest } from "./setup-effects.ts";

const PROJECT = ["README.md", "src/app.ts", "src/same.ts", "src/gone/old.ts"];

async function write(root: string, ...paths: string[]) {
  for (const path of paths) {
    await mkdir(dirname(join(root, path)), { recursive: true });
    await writeFile(join(root, path), path);
  }
}

/** A copy of a project, and what a setup does to it after a first one. */
async function withSetup(setup: (root: string) => Promise<unknown>, before: string[] = []) {
  const root = await temporaryFolder();
  await write(root, ...PROJECT, ...before);
  // Hashing the path is hashing the content, because write gives every file its own path as text.
  // Files from before get no hash and stand for what an earlier setup made.
  const hashes = new Map(PROJECT.map((path) => [path, hash("sha256", path)]));
  const baseline = { manifest: await setupManifest(root), hashes };
  await setup(root);
  const all = await setupEffects(root, PROJECT, baseline);
  return { all, changed: await setupEffects(root, PROJECT, baseline, { changedOnly: true }), root };
}

test("an image keeps what the setup made, and not the project", async () => {
  const { all, changed, root } = await withSetup(
    async (root) => {
      await write(root, "node_modules/a/index.js", "src/made.ts", "dist/new.js");
      // Written again as it was.
      await utimes(join(root, "src/same.ts"), 1, 1);
    },
    ["dist/old.js"],
  );
  // The folder dist is absent because dist/old.js had already put it there, while node_modules is
  // new and is listed with its folders.
  const made = ["dist/new.js", "node_modules", "node_modules/a", "node_modules/a/index.js", "src/made.ts"];
  expect(changed).toEqual({ outputs: made, leftOut: [], removed: [] });
  // The slice drops dist/new.js, which is named by hand to keep the sorted order around
  // dist/old.js.
  const outputs = ["dist", "dist/new.js", "dist/old.js", ...made.slice(1)];
  expect(all.outputs).toEqual(outputs);
  expect(await setupEffects(root, PROJECT)).toEqual({ outputs, leftOut: [], removed: [] });
});

test.each<[what: string, setup: (root: string) => Promise<unknown>, leftOut: string[]]>([
  ["a project file", (root) => writeFile(join(root, "src/app.ts"), "new"), ["src/app.ts"]],
  ["its permissions", (root) => chmod(join(root, "src/app.ts"), 0o755), ["src/app.ts"]],
  ["a project folder", (root) => rm(join(root, "src/gone"), { recursive: true }), ["src/gone"]],
  ["env files", (root) => write(root, ".env", "src/.env.local", "src/.env.example"), [".env", "src/.env.local"]],
  ["new secrets", (root) => write(root, ".ssh/a", ".ssh/b"), [".ssh"]],
  ["known secrets", (root) => write(root, ".aws/new"), [".aws/new"]],
  [
    "git's settings",
    (root) => write(root, ".git/config", ".git/hooks/pre-commit", ".git/objects/a"),
    [".git/config", ".git/hooks/pre-commit"],
  ],
  ["what packages bring", (root) => write(root, "node_modules/a/.env", "node_modules/a/.git/config"), []],
  ["the application's own files", (root) => write(root, ".tarn/logs/a", ".artifacts/a"), []],
])("a setup has to run everywhere when it changes %s", async (_, setup, leftOut) => {
  const { all } = await withSetup(setup, [".aws/old", ".tarn/apps.yml"]);
  expect(all.leftOut).toEqual(leftOut);
});

test("what an earlier setup made can go", async () => {
  const { all } = await withSetup(
    async (root) => {
      await rm(join(root, "dist"), { recursive: true });
      await rm(join(root, "tmp/a"));
      await symlink("b", join(root, "tmp/a"));
    },
    ["dist/a/b", "tmp/a", ".git/objects/a"],
  );
  // The deleted dist is given without dist/a/b, and tmp/a is not removed, since a link now has its
  // name. Outputs are not compared here.
  expect(all).toMatchObject({ leftOut: [], removed: ["dist"] });
});
