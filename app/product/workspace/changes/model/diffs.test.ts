/*
 * Checks the way of a change from two texts to a unified diff, from there to an entry with counts,
 * names and search text, and on to the rows of the tree. Most cases build a diff and read it back,
 * so the writer and the reader of diffs are tested against each other. The rest cover kinds of
 * paths, the order of the tree and the lines that a search sees.
 */
import { expect, test } from "vitest";
import { diffSearchLines } from "../find/search-lines.ts";
import { buildChangedFileRows, compareTreePaths } from "./changed-file-rows.ts";
import { diffEntryForChange, diffEntryFromLines, type FileContents, placeholderEntry } from "./diff-file-entry.ts";
import { fileIconForPath, isGeneratedFile } from "./path-kinds.ts";
import { buildUnifiedDiff } from "./unified-diff.ts";

const text = (oldContent: string | null, newContent: string | null): FileContents => ({
  kind: "text",
  oldContent,
  newContent,
});

// A null text means that the file wasn't there: the old side becomes /dev/null, and its range is
// 0,0 because it has no lines.
test("a new file is all additions", () => {
  expect(buildUnifiedDiff({ path: "src/a.go" }, null, "x\n")).toBe(
    "diff --git a/src/a.go b/src/a.go\nnew file mode 100644\n--- /dev/null\n+++ b/src/a.go\n@@ -0,0 +1,1 @@\n+x\n",
  );
});

// Equal texts leave only the rename headers, with neither side lines nor a hunk.
test("a moved file without another line has no hunks", () => {
  expect(buildUnifiedDiff({ path: "b.go", oldPath: "a.go" }, "x\n", "x\n")).toBe(
    "diff --git a/a.go b/b.go\nrename from a.go\nrename to b.go\n",
  );
});

// The marker belongs to the new side alone, so it follows the added line. The last empty string
// comes from the line break that ends the diff.
test("a missing line break at the end is told", () => {
  expect(buildUnifiedDiff({ path: "a" }, "x\n", "x").split("\n").slice(-4)).toEqual([
    "-x",
    "+x",
    "\\ No newline at end of file",
    "",
  ]);
});

// Without white space both versions read "if(a){b();}", so the change is formatting only. When
// white space is ignored no hunk is left, and the entry equals the placeholder.
test("whitespace counts unless it is not to", () => {
  const change = { path: "a.ts", status: "modified" as const };
  const contents = text("if (a) {\nb( );\n}\n", "if (a) {\n  b();\n}\n");
  expect(diffEntryForChange(change, contents)).toMatchObject({ additions: 1, deletions: 1, isFormattingOnly: true });
  expect(diffEntryForChange(change, contents, { ignoreWhitespace: true })).toEqual(placeholderEntry(change));
});

// The first two cases have the same lines in another order or block, so the joined text of the
// hunk differs even without white space. In the Python case that text is the same, and only the
// file's extension keeps it from counting as formatting.
test.each([
  [
    "a line that moved below another",
    "a.ts",
    "await check(user);\nawait remove(user);\n",
    "await remove(user);\nawait check(user);\n",
  ],
  ["a call that moved into a block", "a.ts", "if (a) {\n  b();\n}\nc();\n", "if (a) {\n  b();\n  c();\n}\n"],
  ["another indentation where that has a meaning", "a.py", "if a:\n  b()\nc()\n", "if a:\n  b()\n  c()\n"],
])("%s is no matter of white space", (_, path, before, after) => {
  expect(diffEntryForChange({ path, status: "modified" }, text(before, after))).toMatchObject({
    additions: 1,
    isFormattingOnly: false,
  });
});

// The first case has no side lines, so the name must come from the "diff --git" line, in spite of
// its space. In the second, Git writes the bytes of a letter beyond ASCII as octal escapes; both
// sides give the same name, so there is no old path. The third finds the old name in "rename
// from". String.raw keeps the backslashes as Git writes them.
test.each([
  [["diff --git a/plain b.md b/plain b.md", "old mode 100644", "new mode 100755"], "plain b.md", null],
  [
    [
      String.raw`diff --git "a/\303\234bersicht.md" "b/\303\234bersicht.md"`,
      String.raw`--- "a/\303\234bersicht.md"`,
      String.raw`+++ "b/\303\234bersicht.md"`,
      "@@ -1 +1 @@",
      "-a",
      "+b",
    ],
    "Übersicht.md",
    null,
  ],
  [
    [
      String.raw`diff --git a/old.md "b/a \"b\"\t\\.md"`,
      "similarity index 100%",
      "rename from old.md",
      String.raw`rename to "a \"b\"\t\\.md"`,
    ],
    'a "b"\t\\.md',
    "old.md",
  ],
])("reads the names that Git writes in %j", (lines, path, oldPath) => {
  expect(diffEntryFromLines(lines, 0, "committed")).toMatchObject({ path, oldPath });
});

// Guards against a comparison that takes too long or splits into many hunks when hardly a line
// keeps its place. Both sides hold the same 6,000 lines, so as many must be added as are removed.
test("a file that was written anew is one change, found in no time", () => {
  const lines = Array.from({ length: 6_000 }, (_, line) => `line ${line}`);
  const reordered = lines.toSorted((one, other) => one.localeCompare(other.split("").reverse().join("")));
  const diff = buildUnifiedDiff({ path: "a" }, `${lines.join("\n")}\n`, `${reordered.reverse().join("\n")}\n`);
  const entry = diffEntryFromLines(diff.split("\n"), 0, "uncommitted")!;
  expect(diff.match(/^@@/gm)).toHaveLength(1);
  expect(entry.additions).toBe(entry.deletions);
  expect(entry.additions).toBeGreaterThan(5_000);
});

// With one side null, each of the 5,000 lines must appear, and the empty side has the range 0,0.
test("a file of any length is all additions when it is new, and all deletions when it is gone", () => {
  const long = "x\n".repeat(5_000);
  const diffs = [buildUnifiedDiff({ path: "a" }, null, long), buildUnifiedDiff({ path: "a" }, long, null)];
  expect(diffs.map((diff) => diff.match(/^@@.*/m)![0])).toEqual(["@@ -0,0 +1,5000 @@", "@@ -1,5000 +0,0 @@"]);
  const counts = diffs.map((diff) => diffEntryFromLines(diff.split("\n"), 0, "uncommitted")!);
  expect(counts.map(({ additions, deletions }) => [additions, deletions])).toEqual([
    [5_000, 0],
    [0, 5_000],
  ]);
});

// Removing "-- drop" gives the line "--- drop", and adding "++ x" gives "+++ x", which look like
// the lines that name the two sides. Headers are only looked for before the first hunk, so the
// path stays a.sql and both lines count.
test("lines that look like headers are counted", () => {
  const diff = buildUnifiedDiff({ path: "a.sql" }, "-- drop\nb\n", "++ x\nb\n");
  expect(diffEntryFromLines(diff.split("\n"), 0, "uncommitted")).toMatchObject({
    path: "a.sql",
    additions: 1,
    deletions: 1,
    searchIndex: "-- drop\n++ x\nb",
  });
});

// A deleted file keeps its path although its new side is /dev/null. Equal texts give the
// placeholder with an empty diff, and a binary file gets a diff without hunks and nothing to
// search.
test.each([
  [{ path: "a.md", status: "deleted" }, text("x\n", null), { path: "a.md", status: "deleted", deletions: 1 }],
  [{ path: "a.sh", status: "modified" }, text("x\n", "x\n"), { diff: "", status: "modified" }],
  [
    { path: "logo.png", status: "modified" },
    { kind: "binary" },
    {
      isBinary: true,
      diff: "diff --git a/logo.png b/logo.png\nBinary files a/logo.png and b/logo.png differ",
      searchIndex: "",
    },
  ],
] as const)("a change of %j", (change, contents, entry) => {
  expect(diffEntryForChange(change, contents)).toMatchObject(entry);
});

test("what can't be read has no entry", () => {
  expect(diffEntryForChange({ path: "a", status: "modified" }, { kind: "too-large" })).toBeUndefined();
});

test("tells what programs wrote", () => {
  const written =
    "dist/app.min.js src/generated/api.go schema.gen.go bundle.map tests/__snapshots__/page.snap " +
    "db/meta/0003_snapshot.json meta/_journal.json web/Package-Lock.json";
  // Near misses: a snapshot one folder deeper, or "ameta" in place of "meta", must not match.
  const others = "generated.go schema.gen tests/__snapshots__/deep/page.snap ameta/_journal.json";
  // Filtering leaves the paths that were judged wrongly, so a failure names them.
  expect(written.split(" ").filter((path) => !isGeneratedFile(path))).toEqual([]);
  expect(others.split(" ").filter(isGeneratedFile)).toEqual([]);
});

// Covers an extension in capitals, whole file names such as Dockerfile, and Makefile, which gets
// the plain icon.
test("each kind of file has its icon", () => {
  const kinds = "a.PNG a.tgz a.md a.yaml a.scss a.zsh Dockerfile .env app.config a.vue Makefile".split(" ");
  expect(kinds.map(fileIconForPath).join(" ")).toBe(
    "image archive document data style shell settings settings settings source plain",
  );
});

// Src and src are two folders that differ only in case, so the exact comparison puts Src first.
// Among the files a.go precedes B.go, though capitals sort first in a plain comparison.
test("a tree lists folders first, and names whatever their case", () => {
  const paths = ["src/a.go", "B.go", "src/lib/x.go", "a.go", "Src/b.go"];
  expect(paths.toSorted(compareTreePaths)).toEqual(["Src/b.go", "src/lib/x.go", "src/a.go", "a.go", "B.go"]);
});

// Each row is written as label/depth. Folding src hides all below it, lib included; folding
// src/lib hides only b.go.
test.each([
  [[], "src/0 lib/1 b.go/2 a.go/1 README.md/0"],
  [["src"], "src/0 README.md/0"],
  [["src/lib"], "src/0 lib/1 a.go/1 README.md/0"],
])("a tree with %j folded", (folded, rows) => {
  const entries = ["src/a.go", "src/lib/b.go", "README.md"].map((path) => placeholderEntry({ path, status: "added" }));
  const drawn = buildChangedFileRows(entries, new Set(folded));
  expect(drawn.map(({ label, depth }) => `${label}/${depth}`).join(" ")).toBe(rows);
});

// The unchanged line counts once in the unified layout and twice in the split one, where it stands
// on both sides. The file headers never turn up.
test("a search looks through the lines alone, as often as they are shown", () => {
  const diff = "diff --git a/x b/x\n--- a/x\n+++ b/x\n@@ -1,2 +1,2 @@\n keep\n-old\n+new\n";
  expect(diffSearchLines(diff, "unified")).toEqual(["keep", "old", "new"]);
  expect(diffSearchLines(diff, "split")).toEqual(["keep", "keep", "old", "new"]);
});
