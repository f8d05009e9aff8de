/** Lines of both texts that belong together. Numbers of lines count from 0. */
export type DiffBlock = Unchanged<"same"> | Unchanged<"gap"> | DiffChange;
type Unchanged<Kind> = { readonly kind: Kind; readonly old: number; readonly new: number; readonly count: number };
export type DiffChange = {
  readonly kind: "change";
  readonly old: number;
  readonly oldCount: number;
  readonly new: number;
  readonly newCount: number;
};

export type DiffLayout = "split" | "unified";
export type UnfoldDirection = "up" | "down" | "all";

export type DiffRow =
  | {
      readonly kind: "gap";
      readonly count: number;
      /** Which ends of the gap border on shown lines. */
      readonly opens: readonly UnfoldDirection[];
    }
  | {
      readonly kind: "line";
      /** The change that it belongs to. */
      readonly change: DiffChange | null;
      /** The lines that stand here. In one column a changed row has one of them. */
      readonly old: number | null;
      readonly new: number | null;
    };

export type DiffTexts = {
  /** The file's unified diff. */
  readonly hunks: string;
  /** The whole texts, where they are known: then what the diff leaves out can be unfolded. */
  readonly oldText?: string | null | undefined;
  readonly newText?: string | null | undefined;
};

/** As many lines as one press unfolds. */
const UNFOLD = 20;

/**
 * What a diff shows, in blocks: a file of ten thousand changed lines is one of them. A model never changes; unfolding
 * gives another.
 */
export class DiffModel {
  readonly oldLines: readonly string[];
  readonly newLines: readonly string[];
  readonly blocks: readonly DiffBlock[];
  readonly #starts: Record<DiffLayout, number[]>;

  private constructor(oldLines: readonly string[], newLines: readonly string[], blocks: readonly DiffBlock[]) {
    this.oldLines = oldLines;
    this.newLines = newLines;
    this.blocks = blocks;
    this.#starts = { split: startsOf(blocks, "split"), unified: startsOf(blocks, "unified") };
  }

  static read({ hunks, oldText, newText }: DiffTexts): DiffModel {
    const isWhole = oldText !== undefined && newText !== undefined;
    const reader = new HunkReader(isWhole ? linesOf(oldText) : [], isWhole ? linesOf(newText) : []);
    reader.read(hunks);
    return new DiffModel(reader.oldLines, reader.newLines, reader.finish(isWhole));
  }

  rowCount(layout: DiffLayout): number {
    return this.#starts[layout].at(-1)!;
  }

  /** The rows from one position up to another. */
  rows(layout: DiffLayout, from: number, to: number): DiffRow[] {
    const rows: DiffRow[] = [];
    const starts = this.#starts[layout];
    for (let index = this.#blockAt(layout, from); index < this.blocks.length && starts[index]! < to; index++) {
      const first = Math.max(0, from - starts[index]!);
      const end = Math.min(starts[index + 1]!, to) - starts[index]!;
      for (let at = first; at < end; at++) rows.push(this.#row(layout, index, at));
    }
    return rows;
  }

  #row(layout: DiffLayout, index: number, at: number): DiffRow {
    const block = this.blocks[index]!;
    if (block.kind === "gap") {
      const atTop = index === 0;
      const atEnd = index === this.blocks.length - 1;
      const long = block.count > UNFOLD;
      const opens = [...(atTop || !long ? [] : ["down" as const]), ...(atEnd || !long ? [] : ["up" as const])];
      return { kind: "gap", count: block.count, opens: this.#isKnown(block) ? [...opens, "all"] : [] };
    }
    if (block.kind === "same") return { kind: "line", change: null, old: block.old + at, new: block.new + at };
    const { oldCount, newCount } = block;
    const newAt = layout === "split" ? at : at - oldCount;
    return {
      kind: "line",
      change: block,
      old: at < oldCount ? block.old + at : null,
      new: newAt >= 0 && newAt < newCount ? block.new + newAt : null,
    };
  }

  #isKnown = (gap: DiffBlock): boolean => this.newLines[gap.new] !== undefined;

  /** Shows lines that the diff leaves out, at a position where a gap stands. */
  unfold(layout: DiffLayout, position: number, direction: UnfoldDirection): DiffModel {
    const gap = this.blocks[this.#blockAt(layout, position)];
    if (gap?.kind !== "gap") return this;
    const end = gap.new + gap.count;
    if (direction === "all") return this.reveal(gap.new, end);
    return direction === "up" ? this.reveal(end - UNFOLD, end) : this.reveal(gap.new, gap.new + UNFOLD);
  }

  /** Shows those of the new text's lines from one up to another that the diff leaves out. */
  reveal(from: number, to: number): DiffModel {
    const blocks = this.blocks.flatMap((block): DiffBlock[] => {
      const end = block.new + (block.kind === "gap" ? block.count : 0);
      const [first, last] = [Math.max(block.new, from), Math.min(end, to)];
      if (block.kind !== "gap" || first >= last || !this.#isKnown(block)) return [block];
      const part = (kind: "same" | "gap", start: number, stop: number): DiffBlock[] =>
        stop > start ? [{ kind, old: block.old + start - block.new, new: start, count: stop - start }] : [];
      return [...part("gap", block.new, first), ...part("same", first, last), ...part("gap", last, end)];
    });
    return blocks.length === this.blocks.length && blocks.every((block, index) => block === this.blocks[index])
      ? this
      : new DiffModel(this.oldLines, this.newLines, joined(blocks));
  }

  /** The position at which a line of one side stands: its own, or that of the gap that hides it. */
  positionOf(layout: DiffLayout, side: "old" | "new", line: number): number {
    for (const [index, block] of this.blocks.entries()) {
      const count = block.kind !== "change" ? block.count : side === "old" ? block.oldCount : block.newCount;
      const at = Math.max(0, line - block[side]);
      if (at >= count) continue;
      const start = this.#starts[layout][index]!;
      // In one column the new lines of a change stand below the old ones.
      const lead = block.kind === "change" && side === "new" && layout === "unified" ? block.oldCount : 0;
      return block.kind === "gap" ? start : start + lead + at;
    }
    return Math.max(0, this.rowCount(layout) - 1);
  }

  #blockAt(layout: DiffLayout, position: number): number {
    const starts = this.#starts[layout];
    let low = 0;
    let high = this.blocks.length - 1;
    while (low < high) {
      const middle = Math.ceil((low + high) / 2);
      if (starts[middle]! <= position) low = middle;
      else high = middle - 1;
    }
    return Math.max(0, low);
  }
}

const rowsOf = (block: DiffBlock, layout: DiffLayout): number => {
  if (block.kind === "gap") return 1;
  if (block.kind === "same") return block.count;
  return layout === "split" ? Math.max(block.oldCount, block.newCount) : block.oldCount + block.newCount;
};

function startsOf(blocks: readonly DiffBlock[], layout: DiffLayout): number[] {
  let total = 0;
  return [0, ...blocks.map((block) => (total += rowsOf(block, layout)))];
}

/** Lines that follow each other are one block. */
function joined(blocks: readonly DiffBlock[]): DiffBlock[] {
  const result: DiffBlock[] = [];
  for (const block of blocks) {
    const last = result.at(-1);
    if (last?.kind === "same" && block.kind === "same") {
      result[result.length - 1] = { ...last, count: last.count + block.count };
    } else result.push(block);
  }
  return result;
}

function linesOf(text: string | null): string[] {
  if (!text) return [];
  const lines = text.split("\n");
  if (lines.at(-1) === "") lines.pop();
  return lines;
}

const HEADER = /^@@+ -(\d+)(?:,(\d+))? \+(\d+)(?:,(\d+))? @@/;

class HunkReader {
  readonly oldLines: string[];
  readonly newLines: string[];
  readonly #blocks: DiffBlock[] = [];
  #old = 0;
  #new = 0;

  constructor(oldLines: string[], newLines: string[]) {
    this.oldLines = oldLines;
    this.newLines = newLines;
  }

  read(hunks: string): void {
    let oldEnd = 0;
    let newEnd = 0;
    for (const line of hunks.split("\n")) {
      if (this.#old >= oldEnd && this.#new >= newEnd) {
        const [, oldStart, oldCount = "1", newStart, newCount = "1"] = HEADER.exec(line) ?? [];
        if (oldStart === undefined) continue;
        // A side without lines is numbered by the line before it.
        const old = Number(oldStart) - (oldCount === "0" ? 0 : 1);
        const now = Number(newStart) - (newCount === "0" ? 0 : 1);
        this.#skipTo(old, now);
        oldEnd = old + Number(oldCount);
        newEnd = now + Number(newCount);
      } else if (line.startsWith("-")) this.#changed(line.slice(1), null);
      else if (line.startsWith("+")) this.#changed(null, line.slice(1));
      else if (!line.startsWith("\\")) this.#same(line.slice(1));
    }
  }

  finish(isWhole: boolean): DiffBlock[] {
    if (isWhole) this.#skipTo(this.oldLines.length, this.newLines.length);
    return this.#blocks;
  }

  #skipTo(old: number, now: number): void {
    const count = Math.min(old - this.#old, now - this.#new);
    // One line takes no more room than the note that it is missing.
    const kind = count === 1 && this.newLines[this.#new] !== undefined ? "same" : "gap";
    if (count > 0) this.#blocks.push({ kind, old: this.#old, new: this.#new, count });
    this.#old = old;
    this.#new = now;
  }

  #same(text: string): void {
    this.oldLines[this.#old] ??= text;
    this.newLines[this.#new] ??= text;
    const last = this.#blocks.at(-1);
    if (last?.kind === "same") this.#blocks[this.#blocks.length - 1] = { ...last, count: last.count + 1 };
    else this.#blocks.push({ kind: "same", old: this.#old, new: this.#new, count: 1 });
    this.#old++;
    this.#new++;
  }

  #changed(removed: string | null, added: string | null): void {
    if (removed !== null) this.oldLines[this.#old] ??= removed;
    if (added !== null) this.newLines[this.#new] ??= added;
    const last = this.#blocks.at(-1);
    const change =
      last?.kind === "change"
        ? last
        : { kind: "change" as const, old: this.#old, oldCount: 0, new: this.#new, newCount: 0 };
    const grown = {
      ...change,
      oldCount: change.oldCount + (removed === null ? 0 : 1),
      newCount: change.newCount + (added === null ? 0 : 1),
    };
    if (change === last) this.#blocks[this.#blocks.length - 1] = grown;
    else this.#blocks.push(grown);
    if (removed !== null) this.#old++;
    else this.#new++;
  }
}
