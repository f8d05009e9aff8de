/*
 * Checks DiffModel through small drawings of its rows, in which a line shows its number and text
 * and a gap its length and the ways to open it. Most tests share one model of the alphabet, where
 * c becomes two lines and z goes. Others build their own, to cover long gaps, missing texts, hunks
 * without numbers and marks within a line.
 */
import { expect, test } from "vitest";
import { type DiffLayout, DiffModel } from "./diff-model.ts";
import { wordMarks } from "./word-marks.ts";

const letters = "abcdefghijklmnopqrstuvwxyz".split("");
const oldText = `${letters.join("\n")}\n`;
const newText = oldText.replace("c\n", "C\nCC\n").replace("z\n", "");
const hunks = ["@@ -2,3 +2,4 @@", " b", "-c", "+C", "+CC", " d", "@@ -25,2 +26,1 @@", " y", "-z", ""].join("\n");
const model = DiffModel.read({ hunks, oldText, newText });

/** "3c" is the third line, which holds c. A gap says how much it hides. */
const draw = (shown: DiffModel, layout: DiffLayout) =>
  shown.rows(layout, 0, shown.rowCount(layout)).map((row) => {
    if (row.kind === "gap") return `${row.count} ${row.opens.join("/")}`;
    const side = (lines: readonly string[], line: number | null) => (line === null ? "" : `${line + 1}${lines[line]}`);
    return `${row.change ? "*" : ""}${side(shown.oldLines, row.old)}|${side(shown.newLines, row.new)}`;
  });

test("shows a diff in one column and in two, with what it leaves out", () => {
  // A gap of one line would be as high as the line.
  expect(draw(model, "unified")).toEqual([
    "1a|1a",
    "2b|2b",
    "*3c|",
    "*|3C",
    "*|4CC",
    "4d|5d",
    "20 all",
    "25y|26y",
    "*26z|",
  ]);
  expect(draw(model, "split")).toEqual(["1a|1a", "2b|2b", "*3c|3C", "*|4CC", "4d|5d", "20 all", "25y|26y", "*26z|"]);
});

test("unfolds a gap from above, from below or at once", () => {
  const [old, now] = [`${"x\n".repeat(60)}y\n`, `${"x\n".repeat(60)}z\n`];
  const long = DiffModel.read({ hunks: "@@ -58,4 +58,4 @@\n x\n x\n x\n-y\n+z\n", oldText: old, newText: now });
  expect(draw(long, "unified")[0]).toBe("57 up/all");
  // Takes 20 lines from the lower end: 38 to 57 appear and 37 stay hidden.
  const up = long.unfold("unified", 0, "up");
  expect(draw(up, "unified").slice(0, 2)).toEqual(["37 up/all", "38x|38x"]);
  expect(draw(up.unfold("split", 0, "all"), "split")).toHaveLength(61);
  // Position 5 holds a line and not a gap, so the same model comes back.
  expect(up.unfold("unified", 5, "all")).toBe(up);
});

test("a diff without its texts has lines, and gaps that stay closed", () => {
  const bare = DiffModel.read({ hunks });
  // The missing first line stays a gap here, as there is no text to show it from.
  expect(draw(bare, "unified").slice(0, 3)).toEqual(["1 ", "2b|2b", "*3c|"]);
  expect(bare.unfold("unified", 0, "all")).toBe(bare);
});

test("numbers the lines on where a hunk says in words where it belongs", () => {
  // Without numbers a hunk has no known end, so "--- e" is read as a removed line holding "-- e",
  // while the two lines before the first hunk are passed over.
  const worded = DiffModel.read({ hunks: "--- a/x\n+++ b/x\n@@ def total\n a\n-b\n+c\n@@\n d\n--- e" });
  expect(draw(worded, "unified")).toEqual(["1a|1a", "*2b|", "*|2c", "0 ", "3d|3d", "*4-- e|"]);
});

test("finds the row of a line, or of what hides it", () => {
  const rowOf = (side: "old" | "new", line: number) => model.positionOf("unified", side, line - 1);
  expect([rowOf("new", 3), rowOf("new", 4), rowOf("old", 3), rowOf("new", 10), rowOf("old", 26)]).toEqual([
    3, 4, 2, 6, 8,
  ]);
  expect(model.positionOf("split", "new", 3)).toBe(3);
});

test("marks what changed in a line that has another version", () => {
  const [old, now] = [
    "  return { ...saved, lines: saved.lines };\n",
    "  const last = lines.at(-1);\n  return { ...saved, lines };\n",
  ];
  // The replacement puts a plus before the second new line too, as the hunk needs one on each.
  const edit = DiffModel.read({
    hunks: `@@ -1 +1,2 @@\n-${old}+${now.replace("\n  r", "\n+  r")}`,
    oldText: old,
    newText: now,
  });
  const marks = wordMarks(edit, edit.blocks[0]!);
  expect(old.slice(...marks.old.get(0)!)).toBe(": saved.lines");
  expect([...marks.new.keys()]).toEqual([1]);
});
