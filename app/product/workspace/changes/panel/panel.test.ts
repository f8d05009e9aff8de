/*
 * Checks the list of changed files and the place a reader keeps in a diff, without a browser.
 * Headings are compared as plain texts, lines are followed through short strings, and the last
 * test leads a scroll place through real models built from a unified diff.
 */
import { expect, test } from "vitest";
import { DiffModel } from "#kit/diff/diff-model.ts";
import { buildChangedFileRows } from "../model/changed-file-rows.ts";
import { placeholderEntry } from "../model/diff-file-entry.ts";
import { buildUnifiedDiff } from "../model/unified-diff.ts";
import { followDiffPlace, HEAD, itemsOf } from "./diff-items.ts";
import { withHeadings } from "./file-headings.ts";
import { followLine } from "./follow-lines.ts";

test("the folders that hold files are headings, each with its whole path", () => {
  const paths = ["src/cart/a.ts", "src/cart/lib/b.ts", "src/c.ts", "d.ts"];
  const entries = paths.map((path) => placeholderEntry({ path, status: "added" }));
  // The same folded paths go to both steps: the first builds the tree's rows, the second turns
  // them into headings.
  const listed = (...folded: string[]) =>
    withHeadings(buildChangedFileRows(entries, new Set(folded)), new Set(folded)).map((row) =>
      row.kind === "heading" ? `[${row.path}]` : row.label,
    );
  expect(listed()).toEqual(["[src/cart/lib]", "b.ts", "[src/cart]", "a.ts", "[src]", "c.ts", "[]", "d.ts"]);
  // A folded folder keeps its heading and loses its files. The empty path stands for the top, so
  // `d.ts` is gone while `[]` stays.
  expect(listed("src/cart", "")).toEqual(["[src/cart]", "[src]", "c.ts", "[]"]);
});

test.each([
  ["abcdef", "XXabcdef", 3, 5],
  ["abcdef", "abcdefXX", 3, 3],
  ["abcdef", "abef", 4, 2],
  // It was rewritten, or went elsewhere within the edit.
  ["abcdef", "abXYef", 2, 2],
  ["abcdef", "abdcef", 3, 2],
  ["abc", "", 1, 0],
])("%s becomes %s: line %i is line %i", (before, now, line, found) => {
  expect(followLine(before.split(""), now.split(""), line)).toBe(found);
});

test("who reads a file goes on at the same line after it was changed", () => {
  const lines = Array.from({ length: 900 }, (_, line) => `line ${line}`);
  const text = (all: string[]) => `${all.join("\n")}\n`;
  const modelOf = (now: string[]) =>
    DiffModel.read({ hunks: buildUnifiedDiff({ path: "a" }, null, text(now)), oldText: null, newText: text(now) });
  const measures = { layout: "unified" as const, columns: null, measured: new Map() };
  const draw = (model: DiffModel) =>
    itemsOf(
      { file: placeholderEntry({ path: "a", status: "added" }), folded: false, notice: undefined, model },
      measures,
    );

  const before = draw(modelOf(lines));
  // 900 lines make nine chunks of 100 rows, each row 20 high.
  expect(before.map(({ height }) => height)).toEqual([HEAD, ...Array(9).fill(2_000)]);
  // Item 0 is the head, so item 5 is chunk 4 with the rows from 400. An offset of 27 is 7 into row
  // 401.
  const place = { item: before[5]!, offset: 27 };
  const now = modelOf(["new", "lines", ...lines]);
  // Two lines above move row 401 to 403: still chunk 4, three rows down, 3 × 20 + 7 = 67.
  expect(followDiffPlace(place, () => now, "unified")).toEqual({ key: "uncommitted:a#4", offset: 67 });
  const moved = modelOf([...Array(150).fill("new"), ...lines]);
  // With 150 lines above it is row 551, so chunk 5 and 51 × 20 + 7 = 1,027.
  expect(followDiffPlace(place, () => moved, "unified")).toEqual({ key: "uncommitted:a#5", offset: 1_027 });
});
