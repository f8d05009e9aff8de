/*
 * Runs `FileCopier` on the test's own thread against real temporary folders, then compares its
 * results with the files left in the copy and object folders. What a disk won't do on demand is
 * supplied in two ways: a spy on `readSync`, or a function given to `ClonesAhead` that receives
 * pairs of paths and returns those it did not clone. A spy changes the `fs` module that the copier
 * shares, so the tests that set one also undo it when they finish.
 */
import { hash } from "node:crypto";
import fs from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { basename, join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { ClonesAhead } from "./clones-ahead.ts";
import { FileCopier } from "./file-copier.ts";

test("a file whose content is in iCloud is left out, and the others are copied", async () => {
  const folder = await temporaryFolder();
  const filesPath = join(folder, "copy");
  const root = join(folder, "source");
  fs.mkdirSync(root);
  for (const name of ["away", "here"]) fs.writeFileSync(join(root, name), name);
  // The spy sees only a file descriptor, so the inode number is what tells this file from the
  // other.
  const away = fs.statSync(join(root, "away")).ino;
  const { readSync } = fs;
  vi.spyOn(fs, "readSync").mockImplementation((file, ...where) => {
    if (fs.fstatSync(file).ino !== away) return readSync(file, ...(where as [Buffer]));
    throw Object.assign(new Error("Unknown system error -11, read"), { errno: -11, code: "Unknown system error -11" });
  });
  // The copier imports `readSync` by name, and that binding follows a change to the `fs` object
  // only after this call. Cleanup needs it again, after the mocks are restored, or the spy would
  // stay in the named export.
  syncBuiltinESMExports();
  onTestFinished(() => {
    vi.restoreAllMocks();
    syncBuiltinESMExports();
  });
  const copier = new FileCopier({ filesPath, objectsPath: null, knownObjectsPath: null, isStopped: () => false });
  const tasks = ["away", "here"].map((path) => ({ path, source: { root, path }, known: null, blob: null }));
  expect(copier.copy(tasks)).toMatchObject([
    { kind: "refused", reason: "It is in iCloud and not on this Mac." },
    { kind: "file" },
  ]);
  // The target exists by the time its content is read, so a failed read must also remove it.
  expect(fs.readdirSync(filesPath)).toEqual(["here"]);
});

test("a file that somebody goes on writing is taken as it is just then, if it may be", async () => {
  const folder = await temporaryFolder();
  const [root, filesPath, objectsPath] = [join(folder, "source"), join(folder, "copy"), join(folder, "objects")];
  // The copier makes the folders below `filesPath` itself, but expects `objectsPath` to be there.
  for (const path of [root, objectsPath]) fs.mkdirSync(path);
  fs.writeFileSync(join(root, "log"), "first\n");
  const { readSync } = fs;
  vi.spyOn(fs, "readSync").mockImplementation((file, ...where) => {
    // Each read, even one of the copy, first adds five bytes to the source, so its identity after
    // reading differs from the one before.
    fs.appendFileSync(join(root, "log"), "more\n");
    return readSync(file, ...(where as [Buffer]));
  });
  syncBuiltinESMExports();
  onTestFinished(() => {
    vi.restoreAllMocks();
    syncBuiltinESMExports();
  });
  const copier = new FileCopier({ filesPath, objectsPath, knownObjectsPath: null, isStopped: () => false });
  const task = { path: "log", source: { root, path: "log" }, known: null, blob: null };
  expect(copier.copy([task])).toMatchObject([{ kind: "moving" }]);
  // The same target path works again only because the "moving" result removed the first attempt; a
  // leftover would give "doubled".
  const [taken] = copier.copy([{ ...task, takesMoving: true }]);
  const copied = fs.readFileSync(join(filesPath, "log"), "utf8");
  // The first attempt left 11 bytes in the source. A clone made before the next read has those 11,
  // while a copy made by reading has 16, so only the start is fixed.
  expect(copied).toMatch(/^first\nmore\n/);
  expect(taken).toMatchObject({ kind: "file", version: { hash: hash("sha256", copied) } });
  expect(fs.readFileSync(join(objectsPath, hash("sha256", copied)), "utf8")).toBe(copied);
});

test("from another disk a Mac copies a file once, and clones what it keeps of it from there", async () => {
  const folder = await temporaryFolder();
  const [root, filesPath, objectsPath] = [join(folder, "source"), join(folder, "copy"), join(folder, "objects")];
  for (const path of [root, objectsPath]) fs.mkdirSync(path);
  for (const name of ["one", "same", "two"])
    fs.writeFileSync(join(root, name), (name === "two" ? "2" : "1").repeat(70_000));
  const cloned: string[] = [];
  // Passing an instance makes this path run on every platform; without one, the copier creates it
  // only on macOS. Returning the clones that start in `root` as failed plays the part of the other
  // disk.
  const clonesAhead = new ClonesAhead((clones) => {
    const works = clones.filter(({ from }) => !from.startsWith(root));
    for (const { from, to } of works) fs.copyFileSync(from, to, fs.constants.COPYFILE_EXCL);
    cloned.push(...works.map(({ from }) => basename(from)));
    return clones.filter((clone) => !works.includes(clone));
  });
  const options = { filesPath, objectsPath, knownObjectsPath: null, isStopped: () => false, clonesAhead };
  const tasks = ["one", "same", "two"].map((path) => ({ path, source: { root, path }, known: null, blob: null }));
  const results = new FileCopier(options).copy(tasks);
  // Three files hold two different contents, so two clones out of the copy fill the object folder.
  expect(cloned.sort()).toEqual(["same", "two"]);
  for (const result of results) {
    const { hash: name } = (result as Extract<typeof result, { kind: "file" }>).version;
    expect(hash("sha256", fs.readFileSync(join(objectsPath, name)))).toBe(name);
  }
  expect(fs.readdirSync(objectsPath)).toHaveLength(2);
});

test("a Mac clones larger files many at a time, and a file that changes meanwhile is copied as it is then", async () => {
  const folder = await temporaryFolder();
  const [root, filesPath, objectsPath] = ["source", "copy", "objects"].map((name) => join(folder, name)) as [
    string,
    string,
    string,
  ];
  for (const path of [root, objectsPath]) fs.mkdirSync(path);
  const large = (text: string) => text.repeat(70_000);
  for (const name of ["same", "changed", "away", "refused"]) fs.writeFileSync(join(root, name), large("a"));
  fs.writeFileSync(join(root, "small"), "a");
  const calls: string[][] = [];
  const clonesAhead = new ClonesAhead((clones) => {
    calls.push(clones.map(({ from }) => basename(from)));
    const failed = clones.filter(({ from }) => from.endsWith("refused"));
    for (const { from, to } of clones) if (!from.endsWith("refused")) fs.copyFileSync(from, to);
    // The new text is as long as the old, so size alone can't reveal the change. It happens after
    // the clones are made but before the file's own turn.
    fs.writeFileSync(join(root, "changed"), large("b"));
    // This function runs twice, and the second time the file is already gone; without `force` that
    // would throw.
    fs.rmSync(join(root, "away"), { force: true });
    return failed;
  });
  const options = { filesPath, knownObjectsPath: objectsPath, isStopped: () => false, clonesAhead };
  const paths = ["same", "changed", "away", "refused", "small"];
  const tasks = paths.map((path) => ({ path, source: { root, path }, known: null, blob: null }));
  const results = new FileCopier({ ...options, objectsPath }).copy(tasks);
  // The first call has two clones for each large file and none for the small one. The second is
  // for the new content of "changed"; "refused" needs none, since its content equals that of
  // "same".
  expect(calls).toEqual([["same", "same", "changed", "changed", "away", "away", "refused", "refused"], ["changed"]]);
  expect(results.map(({ kind }) => kind)).toEqual(["file", "file", "absent", "file", "file"]);
  const copied = fs.readdirSync(filesPath).map((name) => [name, fs.readFileSync(join(filesPath, name), "utf8")]);
  const expected = { same: large("a"), changed: large("b"), refused: large("a"), small: "a" };
  expect(Object.fromEntries(copied)).toEqual(expected);
  const hashes = results.flatMap((result) => (result.kind === "file" ? result.version.hash : []));
  // Five tasks leave three objects: the large "a" text, the large "b" text and the single letter.
  // Anything else here would be a leftover of a dropped clone.
  expect(fs.readdirSync(objectsPath).sort()).toEqual([...new Set(hashes)].sort());

  const [same] = results;
  const known = same?.kind === "file" ? same.version : null;
  // A new folder is needed because "same" already exists in the first copy. With `known` set, the
  // content comes from the object folder, once the source's size and mode are found to match.
  const again = { ...options, filesPath: join(folder, "again"), objectsPath: null };
  const [reused] = new FileCopier(again).copy([{ ...tasks[0]!, known }]);
  expect(reused).toMatchObject({ kind: "file", version: known });
  expect(fs.readFileSync(join(folder, "again/same"), "utf8")).toBe(large("a"));
});
