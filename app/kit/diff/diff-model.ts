/** Lines of both texts that belong together. Numbers of lines count from 0. */
export type DiffBlock = Unchanged<"same"> | Unchanged<"gap"> | DiffChange;
type Unchanged<Kind> = {
  readonly kind: Kind;
  readonly old: number;
  readonly new: number;
  /** 0 for a gap of which nobody knows how long it is. */
  readonly count: number;
};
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
  readonly blocks: readonly DiffBlock[];
  readonly #sides: DiffSides;
  readonly #starts: Record<DiffLayout, number[]>;

  private constructor(sides: DiffSides, blocks: readonly DiffBlock[]) {
    this.#sides = sides;
    this.blocks = blocks;
    this.#starts = { split: startsOf(blocks, "split"), unified: startsOf(blocks, "unified") };
  }

  static read({ hunks, oldText, newText }: DiffTexts): DiffModel {
    const isWhole = oldText !== undefined && newText !== undefined;
    const sides = isWhole ? new WholeTexts(oldText, newText) : { old: [], new: [], isWhole };
    return new DiffModel(sides, readBlocks(hunks, sides));
  }

  get oldLines(): readonly string[] {
    return this.#sides.old;
  }
  get newLines(): readonly string[] {
    return this.#sides.new;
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
      return { kind: "gap", count: block.count, opens: this.#sides.isWhole ? [...opens, "all"] : [] };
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
      if (block.kind !== "gap" || first >= last || !this.#sides.isWhole) return [block];
      const part = (kind: "same" | "gap", start: number, stop: number): DiffBlock[] =>
        stop > start ? [{ kind, old: block.old + start - block.new, new: start, count: stop - start }] : [];
      return [...part("gap", block.new, first), ...part("same", first, last), ...part("gap", last, end)];
    });
    return blocks.length === this.blocks.length && blocks.every((block, index) => block === this.blocks[index])
      ? this
      : new DiffModel(this.#sides, joined(blocks));
  }

  /** The position at which a line of one side stands: its own, or that of the gap that hides it. */
  positionOf(layout: DiffLayout, side: Side, line: number): number {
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

type DiffSides = { readonly old: string[]; readonly new: string[]; readonly isWhole: boolean };
type Side = "old" | "new";

/** Both texts. They are cut into lines when the first of them is drawn. */
class WholeTexts implements DiffSides {
  readonly isWhole = true;
  readonly #texts: Record<Side, string | null>;
  readonly #lines: Partial<Record<Side, string[]>> = {};

  constructor(oldText: string | null, newText: string | null) {
    this.#texts = { old: oldText, new: newText };
  }
  get old(): string[] {
    return this.#linesOf("old");
  }
  get new(): string[] {
    return this.#linesOf("new");
  }
  #linesOf(side: Side): string[] {
    this.#lines[side] ??= linesOf(this.#texts[side]);
    return this.#lines[side];
  }
  count(side: Side): number {
    const text = this.#texts[side] ?? "";
    let count = text === "" || text.endsWith("\n") ? 0 : 1;
    for (let at = text.indexOf("\n"); at >= 0; at = text.indexOf("\n", at + 1)) count++;
    return count;
  }
}

function linesOf(text: string | null): string[] {
  if (!text) return [];
  const lines = text.split("\n");
  if (lines.at(-1) === "") lines.pop();
  return lines;
}

const HEADER = /^@@+ -(\d+)(?:,(\d+))? \+(\d+)(?:,(\d+))? @@/;

/** Reads what belongs together. Texts that are not known take their lines from the diff. */
function readBlocks(hunks: string, sides: DiffSides): DiffBlock[] {
  const blocks: DiffBlock[] = [];
  /** How far both texts were read, and where their hunk ends. */
  const [at, end] = [
    { old: 0, new: 0 },
    { old: 0, new: 0 },
  ];
  let same = 0;
  let removed = 0;
  let added = 0;

  function finish(): void {
    if (same > 0) blocks.push({ kind: "same", old: at.old - same, new: at.new - same, count: same });
    if (removed + added > 0) {
      blocks.push({ kind: "change", old: at.old - removed, oldCount: removed, new: at.new - added, newCount: added });
    }
    same = removed = added = 0;
  }
  function skipTo(old: number, now: number): void {
    finish();
    const count = Math.min(old - at.old, now - at.new);
    // One line takes no more room than the note that it is missing.
    const kind = count === 1 && sides.isWhole ? "same" : "gap";
    if (count > 0) blocks.push({ kind, old: at.old, new: at.new, count });
    Object.assign(at, { old, new: now });
  }

  for (let start = 0; start < hunks.length; ) {
    const next = hunks.indexOf("\n", start);
    const stop = next < 0 ? hunks.length : next;
    const sign = hunks[start];
    if (sign === "@" || (at.old >= end.old && at.new >= end.new)) {
      const header = sign === "@" ? HEADER.exec(hunks.slice(start, stop)) : null;
      if (sign === "@" && !header) {
        // Agents say in words where a hunk belongs. Its lines are numbered as if they followed the last one's.
        finish();
        if (blocks.length > 0) blocks.push({ kind: "gap", ...at, count: 0 });
        Object.assign(end, { old: Number.POSITIVE_INFINITY, new: Number.POSITIVE_INFINITY });
      } else if (header) {
        const [, oldStart, oldCount = "1", newStart, newCount = "1"] = header;
        // A side without lines is numbered by the line before it.
        skipTo(Number(oldStart) - (oldCount === "0" ? 0 : 1), Number(newStart) - (newCount === "0" ? 0 : 1));
        Object.assign(end, { old: at.old + Number(oldCount), new: at.new + Number(newCount) });
      }
    } else if (sign !== "\\") {
      if ((sign === "-" || sign === "+") !== removed + added > 0) finish();
      if (!sides.isWhole) {
        const text = hunks.slice(start + 1, stop);
        if (sign !== "+") sides.old[at.old] = text;
        if (sign !== "-") sides.new[at.new] = text;
      }
      if (sign !== "+") at.old++;
      if (sign !== "-") at.new++;
      if (sign === "-") removed++;
      else if (sign === "+") added++;
      else same++;
    }
    start = stop + 1;
  }
  finish();
  if (sides instanceof WholeTexts) skipTo(sides.count("old"), sides.count("new"));
  return joined(blocks);
}
