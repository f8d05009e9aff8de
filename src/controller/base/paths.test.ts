/*
 * Checks the rules for workspace paths and the helpers that read, write and create below a root.
 * Rules about text alone run on strings; the others run on real temporary folders, since links,
 * modes and existing files decide their outcome. The last test needs no disk and watches how
 * concurrent work is scheduled.
 */
import { mkdir, open, readdir, readFile, stat, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "#test/temporary-folder.ts";
import {
  durableWrite,
  ensureOwnedDirectory,
  mapConcurrent,
  readBounded,
  relativePath,
  safeEntryPath,
  safePath,
  validateSymbolicLink,
} from "./paths.ts";

// The last two sit on the limits: a name of 255 characters, and a path of 2047 × 2 + 2 = 4096.
test.each(["a", "a/b c/ü.txt", ".gitignore", "a/...", "x".repeat(255), `${"a/".repeat(2047)}aa`])(
  "%s is a portable path",
  (path) => expect(relativePath(path)).toBe(path),
);

// The first row fails by its parts, the second by characters or length. `é` takes two bytes, so
// 128 of them make a name of 256 bytes, and the last path has 4097 characters.
test.each([
  ["", "/a", "a/", "a//b", ".", "a/./b", "..", "a/../b", ".git", "a/.GIT/config"],
  ["a\\b", "a\nb", "C:/a", "c:a", "é".repeat(128), `${"a/".repeat(2048)}a`],
])("%j and the like are not", (...paths) => {
  for (const path of paths) expect(() => relativePath(path), path).toThrow(`Unsupported file path: ${path}`);
});

test("a path stays inside its root and passes no link", async () => {
  const root = await temporaryFolder();
  await mkdir(join(root, "src"));
  await writeFile(join(root, "src", "file"), "");
  await symlink("/", join(root, "link"));

  // `src/new/deep` passes because the walk stops at the first missing part.
  for (const path of ["src/file", "src/new/deep", "other"]) expect(await safePath(root, path)).toBe(join(root, path));
  await expect(safePath(root, "link")).rejects.toThrow("Symbolic links are not supported: link");
  await expect(safePath(root, "link/etc")).rejects.toThrow("Symbolic links are not supported: link/etc");
  await expect(safePath(root, "src/file/x")).rejects.toThrow("Invalid parent directory: src/file/x");
  await expect(safePath(join(root, "link"), "etc")).rejects.toThrow(
    "The workspace or source folder was replaced by a symbolic link.",
  );

  // Only the last part goes unchecked, so a link or a file on the way is still refused.
  expect(await safeEntryPath(root, "link")).toBe(join(root, "link"));
  await expect(safeEntryPath(root, "link/etc")).rejects.toThrow("Symbolic links are not supported: link/etc");
  await expect(safeEntryPath(root, "src/file/x")).rejects.toThrow("Invalid parent directory: src/file/x");
});

test("a link of the workspace leads to what the workspace holds", () => {
  const excluded = (path: string) => path.startsWith("node_modules");
  const lead = (path: string, target: string) => validateSymbolicLink(path, target, excluded);
  // The target is joined to the link's folder: `a` and `../b/./c/` give `b/c/`, and the closing
  // slash is dropped.
  expect(lead("a/link", "../b/./c/")).toBe("b/c");
  expect(lead("a/link", ".")).toBe("a");
  // These fail by their text, before a destination is worked out.
  for (const target of ["", "/etc/passwd", "C:x", "a\\b", "a\0"])
    expect(() => lead("l", target), target).toThrow("Symbolic link must have a relative workspace target: l");
  // From `l` at the root, `.` is the workspace itself and is refused, while from `a/link` it is
  // the folder `a`.
  for (const target of ["..", "../x", "a/../../x", ".", ".git/config", "node_modules/x"])
    expect(() => lead("l", target), target).toThrow("Symbolic link escapes the workspace or targets excluded files: l");
});

test("owned folders are made for the person alone, also by many at once", async () => {
  const root = await temporaryFolder();
  // The calls overlap, so a folder being made or just made by another call must count as success.
  const made = await Promise.all([1, 2, 3].map(() => ensureOwnedDirectory(root, "a/b")));
  expect(made).toEqual(Array(3).fill(join(root, "a", "b")));
  expect((await stat(join(root, "a"))).mode & 0o777).toBe(0o700);
  expect(await ensureOwnedDirectory(root, ".")).toBe(root);

  await writeFile(join(root, "a", "file"), "");
  await symlink("b", join(root, "a", "link"));
  for (const path of ["a/file", "a/file/x"])
    await expect(ensureOwnedDirectory(root, path)).rejects.toThrow(
      "Owned workspace ancestors must be ordinary directories.",
    );
  await expect(ensureOwnedDirectory(root, "a/link/x")).rejects.toThrow("Symbolic links are not supported: a/link/x");
  // `a/link` leads to `b`, so an `x` in here would mean that the link had been followed.
  expect(await readdir(join(root, "a", "b"))).toEqual([]);
});

test("a durable write never replaces a file", async () => {
  const path = join(await temporaryFolder(), "file");
  await durableWrite(path, "first", 0o640);
  await expect(durableWrite(path, "second")).rejects.toThrow("EEXIST");
  expect(await readFile(path, "utf8")).toBe("first");
  // The mode is set again after opening, so the process's umask can't narrow it.
  expect((await stat(path)).mode & 0o777).toBe(0o640);
});

test("a bounded read answers what fits", async () => {
  const path = join(await temporaryFolder(), "file");
  await writeFile(path, "12345");
  // The read has room for one byte more than the limit. With 4, five bytes fill it and the answer
  // is null; with 5, the sixth never comes and the text is returned.
  for (const [limit, text] of [
    [6, "12345"],
    [5, "12345"],
    [4, undefined],
  ] as const) {
    await using file = await open(path);
    expect((await readBounded(file, limit))?.toString()).toBe(text);
  }
});

test("concurrent work keeps to its limit, its order and its first failure", async () => {
  let running = 0;
  let most = 0;
  const started: number[] = [];
  const work = async (item: number) => {
    started.push(item);
    most = Math.max(most, ++running);
    // Earlier items take longer.
    for (let turn = 0; turn < 10 - item; turn++) await Promise.resolve();
    running--;
    if (item === 3 || item === 4) throw new Error(`failed ${item}`);
    return item * 10;
  };
  expect(await mapConcurrent([0, 1, 2], 2, work)).toEqual([0, 10, 20]);
  expect(most).toBe(2);
  started.length = 0;
  // Item 3 waits seven turns and item 4 only six, so 4 may fail earlier in time; still the error
  // of the earlier item is reported.
  await expect(mapConcurrent([3, 4, 5, 6], 2, work)).rejects.toThrow("failed 3");
  // After a failure, 5 and 6 must not start.
  expect(started).toEqual([3, 4]);
});
