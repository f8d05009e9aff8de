/*
 * Runs the work tree scripts with real Git in temporary folders, from the cut to the finish. A
 * helper makes a workspace and a `cut` function; the tests then change files on the worker's side
 * and the lead's, and check the reported outcome, the files in the workspace and what is left on
 * disk. They cover a clean merge, a conflict, saving without applying, trees whose engine is gone,
 * and repositories within the workspace.
 */
import { spawnSync } from "node:child_process";
import {
  chmodSync,
  existsSync,
  globSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { basename, dirname, join } from "node:path";
import { expect, test } from "vitest";
import { createRepository, runGit } from "#test/repository.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import type { RunPayload } from "../../run-payload.ts";
import type { Place } from "../place.ts";
import { FolderPlace } from "../place-folder.ts";
import type { ToolRun } from "../tool-run.ts";
import { cutWorkTree } from "./work-tree.ts";

/**
 * `lines("x")` gives 1 to 5 and then x, each on its own line. The five fixed lines keep an edit at
 * the top apart from one at the bottom, so that Git can merge both.
 */
const lines = (...changed: string[]) => ["1", "2", "3", "4", "5", ...changed].join("\n");

/** A workspace with a repository, files that are not committed, and where runs keep their results. */
async function workspace(kind: "folder" | "container") {
  const folder = await temporaryFolder();
  const scratch = await temporaryFolder();
  const git = (...args: string[]) => runGit(folder, ...args);
  const write = (path: string, text: string, root = folder) => {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    writeFileSync(join(root, path), text);
  };
  const environment = { PATH: process.env["PATH"]!, HOME: scratch, TARN_ENGINE_SCRATCH_DIR: scratch };
  // Only the reported kind changes for "container": it is still a local folder, but the code takes
  // the branch that puts trees and patches under `.tarn` in the workspace.
  const place: Place = new FolderPlace({ folder, environment, access: "full" });
  // The thread's own copy is cut where it is, by commands in its place.
  if (kind === "container") Object.defineProperty(place, "kind", { value: kind });
  const input = { threadId: "t", workspaceHostPath: folder, hostShellAccess: "full" };
  const payload = { fork: { local: true }, input } as unknown as RunPayload;
  // The `!` only quiets the type checker: the result can be null, which one test below expects.
  const cut = async () => (await cutWorkTree({ place, environment, payload } as unknown as ToolRun, payload))!;
  const read = (path: string) => readFileSync(join(folder, path), "utf8");
  return { folder, scratch, git, write, read, cut };
}

test.for(["folder", "container"] as const)("a worker's changes are merged into the workspace of a %s", async (kind) => {
  const { folder, git, write, read, cut } = await workspace(kind);
  await createRepository(folder, { ".gitignore": "node_modules/\n", "a.txt": lines(), "old.txt": "old" });
  // Git ignores this folder, so no checkout brings it; the worker sees it through the link that
  // the cut script makes.
  write("node_modules/tool.js", "tool");
  write("draft.txt", "Not committed");

  const tree = await cut();
  const root = tree.place.folder;
  expect(readFileSync(join(root, "draft.txt"), "utf8")).toBe("Not committed");
  expect(readFileSync(join(root, "node_modules/tool.js"), "utf8")).toBe("tool");
  // The commit that the tree starts from has the workspace's HEAD as its parent, so the worker can
  // read the project's history.
  expect(runGit(root, "log", "--format=%s")).toContain("First");
  await tree.place.write("a.txt", lines("by the worker"));
  await tree.place.write("new/run.sh", "echo");
  chmodSync(join(root, "new/run.sh"), 0o755);
  rmSync(join(root, "old.txt"));
  // Written after the cut, so the workspace and the tree now differ from their common base in the
  // same file.
  write("a.txt", `by the lead\n${lines()}`);

  // `draft.txt` is not listed: it was in the base already, and the files told are those in which
  // the merge differs from the workspace as it is now.
  expect(await tree.finish("apply")).toEqual({
    outcome: "applied",
    files: ["a.txt", "new/run.sh", "old.txt"],
    fileCount: 3,
  });
  expect(read("a.txt")).toBe(`by the lead\n${lines("by the worker")}`);
  expect(statSync(join(folder, "new/run.sh")).mode & 0o111).toBeTruthy();
  expect(existsSync(join(folder, "old.txt"))).toBe(false);
  expect(existsSync(root)).toBe(false);
  // The commits made for the worker live in Git data of their own, so `--all` finds none of them
  // here.
  expect(git("log", "--all", "--format=%s").trim()).toBe("First");
  expect(git("worktree", "list").trim().split("\n")).toHaveLength(1);
});

test("a conflict applies nothing and saves what the worker did", async () => {
  const { git, write, read, cut, folder } = await workspace("folder");
  // There is no commit yet, so the base is made without a parent.
  git("init", "-q");
  write("a.txt", "as it was\n");
  write("b.txt", "b");
  const tree = await cut();
  await tree.place.write("a.txt", "by the worker\n");
  await tree.place.write("b.txt", "changed");
  write("a.txt", "by the lead\n");
  // The patch's path holds a random id, so it is taken out before the rest is compared.
  const { patchPath, ...integration } = await tree.finish("apply");
  expect(integration).toEqual({ outcome: "conflict", files: ["a.txt"], fileCount: 1 });
  // `b.txt` alone would have merged, but one conflict keeps every file out of the workspace.
  expect([read("a.txt"), read("b.txt")]).toEqual(["by the lead\n", "b"]);
  expect(readFileSync(patchPath!, "utf8")).toContain("+by the worker");
  expect(existsSync(join(folder, ".tarn"))).toBe(false);

  const other = await cut();
  await other.place.write("c.txt", "c");
  expect(await other.finish("save")).toMatchObject({ outcome: "not-applied", files: ["c.txt"] });
  expect(await (await cut()).finish("apply")).toMatchObject({ outcome: "no-changes", fileCount: 0 });
});

test.for(["folder", "container"] as const)("what a killed engine's worker did in a %s is saved", async (kind) => {
  const { folder, scratch, cut } = await workspace(kind);
  await createRepository(folder, { "a.txt": "a\n" });
  const [inUse, left, untouched] = [await cut(), await cut(), await cut()];
  const rootOf = ({ place }: typeof left) => place.folder;
  await left.place.write("a.txt", "by the worker\n");
  // `spawnSync` returns once the process has ended, which gives the id of one that is no longer
  // running.
  const gone = spawnSync("true").pid;
  for (const tree of [left, untouched]) {
    const data = `${rootOf(tree)}.git`;
    const owner = readdirSync(data).find((name) => name.startsWith("owner-"))!;
    renameSync(join(data, owner), join(data, owner.replace(/\d+/, `${gone}`)));
  }

  // Each cut also looks for trees of other owners, so this one saves and removes the two whose
  // owner is gone.
  await cut();
  // The first tree still names this test's own process, which runs, so it is left alone.
  expect([inUse, left, untouched].map((tree) => existsSync(rootOf(tree)))).toEqual([true, false, false]);
  expect(existsSync(`${rootOf(left)}.git`)).toBe(false);
  // The pattern would also find a `.patch.new` left half done. The untouched tree had no changes,
  // so it gets no patch.
  const patches = globSync("**/*.patch*", { cwd: kind === "folder" ? scratch : join(folder, ".tarn") });
  expect(patches.map((path) => basename(path, ".patch"))).toEqual([basename(rootOf(left))]);
});

test("no work tree is cut where there is no repository, or one within another", async () => {
  const { write, cut, folder } = await workspace("folder");
  write("a.txt", "a");
  expect(await cut()).toBeNull();
  await createRepository(folder, {});
  runGit(folder, "init", "-q", "inner");
  write("inner/b.txt", "b");
  expect(await cut()).toBeNull();
  rmSync(join(folder, "inner"), { recursive: true });
  // The inner repository now has a commit, where the one before had none; neither may lead to a
  // cut.
  await createRepository(join(folder, "inner"), { "b.txt": "b" });
  expect(await cut()).toBeNull();
});

test("a tool that makes repositories of its own keeps nothing of a worker from the workspace", async () => {
  const { write, read, cut, folder } = await workspace("folder");
  await createRepository(folder, { "a.txt": "a" });
  const tree = await cut();
  // The worker's inner `.git` is removed before its changes are collected, so the files beside it
  // count as ordinary ones. The repository made in the workspace is left out of the merge and
  // stays as it is.
  runGit(tree.place.folder, "init", "-q", "api");
  await tree.place.write('api/new "part".txt', "by the worker");
  runGit(folder, "init", "-q", "meanwhile");
  write("meanwhile/b.txt", "b");
  expect(await tree.finish("apply")).toMatchObject({ outcome: "applied", files: ['api/new "part".txt'] });
  expect([read('api/new "part".txt'), read("meanwhile/b.txt")]).toEqual(["by the worker", "b"]);
});
