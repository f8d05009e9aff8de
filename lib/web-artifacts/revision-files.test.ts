/*
 * Follows a revision's files both ways: merging replacements into the files of a prior revision,
 * and reading files back within the limits of one answer. Storage is a plain record here, and the
 * helper uses the path as storage key unless told otherwise, so a row finds its bytes by name.
 */
import { expect, test } from "vitest";
import { deliverArtifactFiles } from "./deliver-files.ts";
import { canonicalArtifactContentType } from "./file-rules.ts";
import type { RevisionFile } from "./revision-files.ts";
import { mergeRevisionFiles } from "./revision-files.ts";

const file = (path: string, storageKey = path, sizeBytes = 0): RevisionFile => ({
  path,
  contentType: canonicalArtifactContentType(path),
  storageKey,
  contentHash: "",
  sizeBytes,
  isEntry: path === "index.html",
});

test("a revision keeps the files that were not replaced, where they are", () => {
  const prior = [file("index.html", "old"), file("a.css", "old"), file("b.css", "old")];
  // The entry path and `preserveFiles` can be overridden, because `more` is spread last.
  const merge = (path: string, more = {}) =>
    mergeRevisionFiles({
      preserveFiles: true,
      prior,
      replacements: [file(path, "new")],
      entryPath: "index.html",
      ...more,
    });
  // The replaced file moves behind the kept ones, which stay in order with their old storage keys.
  expect(merge("a.css").map(({ path, storageKey, isEntry }) => [path, storageKey, isEntry])).toEqual([
    ["index.html", "old", true],
    ["b.css", "old", false],
    ["a.css", "new", false],
  ]);
  expect(merge("c.html", { entryPath: "c.html" }).filter(({ isEntry }) => isEntry)).toMatchObject([{ path: "c.html" }]);
  // `A.css` doesn't replace `a.css`: it differs in case only, so the two collide.
  expect(() => merge("A.css")).toThrow('Duplicate path "A.css"');
  expect(() => merge("a.css", { prior: null })).toThrow("The base artifact revision is unavailable.");
  expect(() => merge("a.css", { preserveFiles: false })).toThrow(
    'Entry path "index.html" not found in artifact files.',
  );
  // None of the 50 is called `a.css`, so the replacement is added and makes 51.
  const many = Array.from({ length: 50 }, (_, number) => file(`${number}.css`));
  expect(() => merge("a.css", { prior: many })).toThrow("Too many files to publish (max 50).");
});

test("an agent reads back as much as one answer carries, and what is left out says so", async () => {
  // A lone `0xe9` byte isn't valid UTF-8, so this text goes out as base64, 4 characters long.
  const stored: Record<string, Buffer> = {
    "long.txt": Buffer.alloc(200_000, "a"),
    "latin.txt": Buffer.from([0xe9]),
    "one.png": Buffer.alloc(1_500_000),
    "two.png": Buffer.alloc(1_500_000),
  };
  const rows = Object.entries(stored).map(([path, { length }]) => file(path, path, length));
  // The last column is the content's length, or the note when there is no content.
  const read = async (...files: RevisionFile[]) =>
    (await deliverArtifactFiles(files, async (key) => stored[key] ?? null)).map(
      ({ delivery, content, truncated, note }) => [delivery, truncated ?? false, content?.length ?? note],
    );
  // The total is checked before a file is read, not after. The first three send 192,000, 1 and
  // 1,500,000 bytes, which is below 3,000,000, so `two.png` still goes out whole. That brings the
  // total to 3,192,001, and `a.txt` is omitted.
  expect(await read(...rows, file("a.txt"))).toEqual([
    ["text", true, 192_000],
    ["base64", false, 4],
    ["base64", false, 2_000_000],
    ["base64", false, 2_000_000],
    ["omitted", false, "total payload cap reached — request this file individually via `path`"],
  ]);
  // The total starts at zero with each call, so these three are left out for reasons of their own;
  // the image is one byte over its limit.
  expect(await read(file("a.woff2"), file("a.png", "", 1_500_001), file("lost.txt"))).toEqual([
    ["omitted", false, "binary file — metadata only"],
    ["omitted", false, "image exceeds the inline size cap"],
    ["omitted", false, "could not read file from storage"],
  ]);
});
