/*
 * Checks the helpers around the file browser, mostly as tables of input and expected result. Two
 * parts need more of a setup: the tree listing runs against an object that plays the disk, and the
 * saved view against a localStorage made of a Map, which is emptied before each test.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { bestFileMatches, splitFileReference } from "./file-reference.ts";
import { nameFault } from "./operations/entry-name.ts";
import { readSavedFiles, writeSavedFiles } from "./saved-files.ts";
import { editorText, fileText } from "./text-form.ts";
import { useFileListings } from "./tree/file-listings.ts";
import { foldersToRelist } from "./tree/folders-to-relist.ts";
import { treeKeyAction } from "./tree/tree-keys.ts";
import { readTable } from "./viewer/table-contents.ts";

test.each([
  // What a file holds, what the person makes of it, and what is saved.
  ["a\r\nb\r\n", "a\nB\n", "a\r\nB\r\n"],
  ["\uFEFFa\nb", "a\nb\nc", "\uFEFFa\nb\nc"],
  ["a\uFEFFb", "a\uFEFFb\nc", "a\uFEFFb\nc"],
  ["a\nb\r\nc\nd\ne", "a\nb\nC\nc\nd\ne", "a\nb\r\nC\nc\nd\ne"],
  ["a\r\nb\r\nc\nd\r\n", "b\nc\nnew\nd\n", "b\r\nc\nnew\r\nd\r\n"],
  ["a\rb", "a\nb\nc", "a\rb\rc"],
  ["", "a\nb", "a\nb"],
])("%j edited to %j is saved as %j", (original, edited, saved) => {
  // Lines that were there keep their ending. In both mixed rows the inserted line gets the ending
  // that the original has more of: "new" gets \r\n, which stands there three times against one \n.
  expect(fileText(edited, original)).toBe(saved);
  // Opening and saving without an edit has to give back the very same text, mixed endings and a
  // leading mark included.
  expect(fileText(editorText(original), original)).toBe(original);
});

test.each([
  ["docs/guide.md:12-18:4", "docs/guide.md", { line: 12, endLine: 18, column: 4 }],
  ["./src/a.ts:3:1", "src/a.ts", { line: 3, column: 1 }],
  ["a.ts#L3-L5", "a.ts", { line: 3, endLine: 5 }],
  ["a.ts", "a.ts", {}],
])("%s names a place", (reference, path, location) => {
  expect(splitFileReference(reference)).toEqual({ path, location });
});

test("a name means the file itself, else the nearest that end so", () => {
  const found = ["lib/deep/a.ts", "lib/a.ts", "lib/ba.ts"].map((path) => ({ path, kind: "file" }));
  expect(bestFileMatches("lib/ba.ts", found)).toEqual(["lib/ba.ts"]);
  // Case doesn't matter, and lib/a.ts wins over lib/deep/a.ts as the one less deep. lib/ba.ts ends
  // in the same letters, but not after a slash.
  expect(bestFileMatches("A.ts", found)).toEqual(["lib/a.ts"]);
  expect(bestFileMatches("c.ts", found)).toEqual([]);
  const carts = ["shop/src/cart.ts", "admin/src/cart.ts"];
  expect(bestFileMatches("src/cart.ts", [...found, ...carts.map((path) => ({ path, kind: "file" }))])).toEqual(carts);
});

test("keys lead through the tree", () => {
  // Without a value for expanded the row is a file; true and false make an open and a closed
  // folder.
  const row = (depth: number, expanded?: boolean) => ({
    depth,
    expandable: expanded !== undefined,
    expanded: expanded === true,
  });
  // An open folder 0 that holds the closed folder 1 and file 2, then the open but empty folder 3
  // and file 4 at the top.
  const rows = [row(0, true), row(1, false), row(1), row(0, true), row(0)];
  const act = (from: number, key: string) => {
    const action = treeKeyAction(rows, from, key);
    return action && `${action.kind} ${action.index}`;
  };
  expect(
    ["ArrowDown", "ArrowUp", "Home", "End", "ArrowRight", "ArrowLeft", "Enter", "x"].map((key) => act(1, key)),
  ).toEqual(["focus 2", "focus 0", "focus 0", "focus 4", "expand 1", "focus 0", "activate 1", null]);
  expect([act(0, "ArrowRight"), act(0, "ArrowLeft"), act(0, "ArrowUp"), act(0, "Home")]).toEqual([
    "focus 1",
    "collapse 0",
    null,
    null,
  ]);
  // An open folder without anything in it, and a file at the top.
  expect([act(3, "ArrowRight"), act(4, "ArrowLeft"), act(4, "ArrowDown"), act(4, "ArrowRight")]).toEqual([
    null,
    null,
    null,
    null,
  ]);
});

test.each([
  [["a/b/c.txt"], ["a"]],
  [
    ["a/x.txt", "a/y.txt", "z.txt"],
    ["a", ""],
  ],
  [["new/x.txt"], null],
  [["../x"], null],
  [[], null],
])("after a change of %j, %j is listed again", (changed, folders) => {
  const listed = new Map([
    ["", [{ name: "a" }]],
    ["a", [{ name: "b" }]],
  ]);
  expect(foldersToRelist(changed, listed)).toEqual(folders && new Set(folders));
});

test("a folder that is opened shows what is open in it, as it is now", async () => {
  // The keys are folders and the values what they hold; a path that is a key itself is listed as a
  // folder.
  const disk: Record<string, string[]> = { "": ["a"], a: ["a/b"], "a/b": ["a/b/1"] };
  const openTree = async () => {
    const tree = useFileListings({
      list: async (folder) => ({
        status: "ok",
        entries: disk[folder]!.map((path) => ({ path, name: path, kind: path in disk ? "dir" : "file" })),
        truncated: false,
      }),
      expanded: ["a/b"],
    });
    await tree.listFolder("");
    return { ...tree, shown: () => tree.rows.value.map(({ path }) => path) };
  };
  const tree = await openTree();
  expect(tree.shown()).toEqual(["a"]);
  tree.setExpanded("a", true);
  // a/b counts as expanded from the start, so opening a has to list it, too. setExpanded gives
  // nothing to await here, hence the polling.
  await vi.waitFor(() => expect(tree.shown()).toEqual(["a", "a/b", "a/b/1"]));
  tree.setExpanded("a", false);
  // Changed while a is closed: opening it again must read a/b anew and not stop at the earlier
  // listing.
  disk["a/b"] = ["a/b/1", "a/b/2"];
  tree.setExpanded("a", true);
  await vi.waitFor(() => expect(tree.shown()).toEqual(["a", "a/b", "a/b/1", "a/b/2"]));

  const other = await openTree();
  // Here the rows have to be complete as soon as expand resolves.
  await other.expand(["a"]);
  expect(other.shown()).toEqual(["a", "a/b", "a/b/1", "a/b/2"]);
});

test("a name for a file is checked before it is sent", () => {
  expect(["a b.ts", ".env", "ü"].map(nameFault)).toEqual([null, null, null]);
  // The last name has 128 characters but takes 256 bytes in UTF-8, one more than the 255 allowed.
  expect(["", "a/b", "..", "a\\b", "ü".repeat(128)].filter((name) => nameFault(name) === null)).toEqual([]);
});

// Header and rows are filled up to the widest row: "3,4,5" has three cells, so the header gets an
// empty third name. In jsonl, a value that is no object goes under "value", and a line that
// doesn't parse is kept under its own heading.
test.each([
  [
    "csv",
    'a,b\n1,"x, ""y"""\n2\n3,4,5\n',
    ["a", "b", ""],
    [
      ["1", 'x, "y"', ""],
      ["2", "", ""],
      ["3", "4", "5"],
    ],
  ],
  ["tsv", "a\tb\n1\t2", ["a", "b"], [["1", "2"]]],
  [
    "jsonl",
    '{"a":1}\n\n[1,2]\noops\n',
    ["a", "value", "(invalid JSON)"],
    [
      ["1", "", ""],
      ["", "[1,2]", ""],
      ["", "", "oops"],
    ],
  ],
  ["csv", "", [], []],
])("a table in %s: %j", (ext, content, header, rows) => {
  expect(readTable(content, ext)).toEqual({ header, rows });
});

describe("what a thread's view had open", () => {
  const stored = new Map<string, string>();
  beforeEach(() => {
    stored.clear();
    vi.stubGlobal("localStorage", {
      getItem: (key: string) => stored.get(key) ?? null,
      setItem: (key: string, value: string) => void stored.set(key, value),
      removeItem: (key: string) => void stored.delete(key),
    });
  });
  afterEach(() => void vi.unstubAllGlobals());

  test("comes back cleaned, and leaves nothing behind when all is closed", () => {
    // The path that leads out of the workspace and the second a.md are dropped. c.md is not among
    // the open files, so b.md becomes the active one.
    writeSavedFiles("t", { openFiles: ["a.md", "../b.md", "b.md", "a.md"], activeFile: "c.md" });
    expect(readSavedFiles("t")).toEqual({ expandedFolders: [], openFiles: ["a.md", "b.md"], activeFile: "b.md" });
    writeSavedFiles("t", { openFiles: [] });
    expect(stored.size).toBe(0);
    // Broken JSON has to read as nothing open and must not throw.
    stored.set("tarn-local:workspace-files:t", "{");
    expect(readSavedFiles("t").openFiles).toEqual([]);
  });
});
