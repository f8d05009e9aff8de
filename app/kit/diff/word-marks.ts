/*
 * Pairs the old lines of a change with new ones and tells, by offsets, which stretch of each
 * differs. The result is kept per block object, so a block is compared once. A comparison walks
 * the old lines in order and gives each the new line most like it among those still open.
 */
import type { DiffBlock, DiffChange, DiffModel } from "./diff-model.ts";

/** Where two versions of a line differ, as offsets. */
type Mark = readonly [from: number, to: number];
export type LineMarks = { readonly old: ReadonlyMap<number, Mark>; readonly new: ReadonlyMap<number, Mark> };

/** Larger changes are new text, not edited lines. */
const MOST_PAIRS = 400;
const ALIKE = 0.5;

const marksOf = new WeakMap<DiffBlock, LineMarks>();
const NONE: LineMarks = { old: new Map(), new: new Map() };

/** Which characters changed in the lines of a change that are versions of each other. */
export function wordMarks(model: DiffModel, block: DiffBlock): LineMarks {
  if (block.kind !== "change" || block.oldCount * block.newCount > MOST_PAIRS) return NONE;
  let marks = marksOf.get(block);
  if (!marks) {
    marks = compare(model, block);
    marksOf.set(block, marks);
  }
  return marks;
}

function compare(model: DiffModel, change: DiffChange): LineMarks {
  const marks = { old: new Map<number, Mark>(), new: new Map<number, Mark>() };
  let next = change.new;
  for (let old = change.old; old < change.old + change.oldCount; old++) {
    let best = { line: -1, likeness: ALIKE, marks: null as ReturnType<typeof difference> | null };
    for (let line = next; line < change.new + change.newCount; line++) {
      const found = difference(model.oldLines[old]!, model.newLines[line]!);
      if (found.likeness > best.likeness) best = { line, likeness: found.likeness, marks: found };
    }
    if (!best.marks) continue;
    marks.old.set(old, best.marks.old);
    marks.new.set(best.line, best.marks.new);
    next = best.line + 1;
  }
  return marks;
}

/**
 * For "foo(1)" and "foo(2)" the head is 4 and the tail 1, so both marks are [4, 5] and the
 * likeness is 5 / 6.
 */
function difference(old: string, now: string): { old: Mark; new: Mark; likeness: number } {
  const indent = Math.min(old.search(/\S|$/), now.search(/\S|$/));
  const shorter = Math.min(old.length, now.length);
  let head = 0;
  while (head < shorter && old[head] === now[head]) head++;
  let tail = 0;
  // The tail may not run into the head: "aa" against "aaa" has head 2 and tail 0, which marks [2,
  // 2] and [2, 3].
  while (tail < shorter - head && old.at(-1 - tail) === now.at(-1 - tail)) tail++;
  return {
    old: [head, old.length - tail],
    new: [head, now.length - tail],
    // Indentation makes no two lines alike.
    likeness: (head + tail - Math.min(indent, head)) / Math.max(1, Math.max(old.length, now.length) - indent),
  };
}
