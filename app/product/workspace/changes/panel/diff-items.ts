import type { DiffLayout, DiffModel, DiffRow } from "#kit/diff/diff-model.ts";
import type { StackItem, StackPlace } from "#kit/stack/virtual-stack.ts";
import type { FileNotice } from "../file-notice.ts";
import type { DiffFileEntry } from "../model/diff-file-entry.ts";
import { followLine } from "./follow-lines.ts";

export const HEAD = 32;
export const LINE = 20;
export const GAP = 24;
const NOTICE = 64;
/** So many rows are drawn or left out together. */
const CHUNK = 100;

/** How a file stands among the diffs. */
export type DrawnFile = {
  readonly file: DiffFileEntry;
  readonly folded: boolean;
  readonly notice: FileNotice | undefined;
  /** Null while the file is on its way. */
  readonly model: DiffModel | null;
};

export type RowsItem = StackItem & {
  readonly kind: "rows";
  readonly drawn: DrawnFile;
  readonly model: DiffModel;
  readonly layout: DiffLayout;
  readonly from: number;
  readonly to: number;
};
export type DiffItem =
  RowsItem | (StackItem & { readonly kind: "head" | "notice" | "loading"; readonly drawn: DrawnFile });

export type DiffMeasures = {
  layout: DiffLayout;
  /** How many characters fit in a line before it is wrapped; null when lines are as long as they are. */
  columns: number | null;
  /** The real heights of what was drawn, where they could only be guessed. */
  measured: ReadonlyMap<string, number>;
};

/** What stands below each other for one file. */
export function itemsOf(drawn: DrawnFile, measures: DiffMeasures): DiffItem[] {
  const { key } = drawn.file;
  const head: DiffItem = { kind: "head", key, height: HEAD, drawn };
  if (drawn.folded) return [head];
  if (drawn.notice) return [head, { kind: "notice", key: `${key}#notice`, height: NOTICE, drawn }];
  if (!drawn.model) return [head, { kind: "loading", key: `${key}#loading`, height: guessedHeight(drawn.file), drawn }];
  return [head, ...chunksOf(drawn, drawn.model, measures)];
}

function chunksOf(drawn: DrawnFile, model: DiffModel, { layout, columns, measured }: DiffMeasures): RowsItem[] {
  const count = model.rowCount(layout);
  return heightsOf(model, layout, columns).map((guessed, index) => {
    const key = `${drawn.file.key}#${index}`;
    const height = measured.get(key) ?? guessed;
    const [from, to] = [index * CHUNK, Math.min(count, (index + 1) * CHUNK)];
    return { kind: "rows", key, height, drawn, model, layout, from, to };
  });
}

/** The last heights of each model: the list is laid out with every file that comes in. */
const known = new WeakMap<DiffModel, { layout: DiffLayout; columns: number | null; heights: number[] }>();
function heightsOf(model: DiffModel, layout: DiffLayout, columns: number | null): number[] {
  const before = known.get(model);
  if (before?.layout === layout && before.columns === columns) return before.heights;
  const count = model.rowCount(layout);
  const heights = Array.from({ length: Math.ceil(count / CHUNK) }, (_, index) =>
    heightOf(model, layout, columns, index * CHUNK, Math.min(count, (index + 1) * CHUNK)),
  );
  known.set(model, { layout, columns, heights });
  return heights;
}

function heightOf(model: DiffModel, layout: DiffLayout, columns: number | null, from: number, to: number): number {
  let height = 0;
  for (const row of model.rows(layout, from, to)) {
    if (row.kind === "gap") height += GAP;
    else if (columns === null) height += LINE;
    else {
      const length = (line: string | undefined) => line?.length ?? 0;
      const longest = Math.max(length(model.oldLines[row.old ?? -1]), length(model.newLines[row.new ?? -1]));
      height += LINE * Math.max(1, Math.ceil(longest / columns));
    }
  }
  return height;
}

/** Nobody knows yet how long the diff is. */
const guessedHeight = ({ status }: DiffFileEntry): number => (status === "modified" ? 12 : 24) * LINE;

/** Finds the line that stands at a place when its file has another diff, or is laid out otherwise. */
export function followDiffPlace(
  { item, offset }: StackPlace<DiffItem>,
  modelOf: (fileKey: string) => DiffModel | null | undefined,
  layout: DiffLayout,
): { key: string; offset: number } | null {
  if (item.kind !== "rows") return { key: item.key, offset };
  const { model, drawn } = item;
  const now = modelOf(drawn.file.key);
  if (!now || (now === model && layout === item.layout)) return { key: item.key, offset };

  const rows = model.rows(item.layout, item.from, item.to);
  const tops = topsOf(rows);
  const index = tops.findLastIndex((top) => top <= offset);
  const row = rows.slice(index).find((row) => row.kind === "line");
  if (row?.kind !== "line") return { key: item.key, offset };
  const side = row.new === null ? "old" : "new";
  const lines = side === "old" ? "oldLines" : "newLines";
  const line = followLine(model[lines], now[lines], row[side]!);
  const place = placeOfRow(drawn.file.key, now, layout, now.positionOf(layout, side, line));
  return { ...place, offset: place.offset + offset - tops[index]! };
}

/** Where a row of a file stands. */
export function placeOfRow(
  fileKey: string,
  model: DiffModel,
  layout: DiffLayout,
  position: number,
): { key: string; offset: number } {
  const chunk = Math.floor(position / CHUNK);
  const above = model.rows(layout, chunk * CHUNK, position + 1);
  return { key: `${fileKey}#${chunk}`, offset: topsOf(above).at(-1) ?? 0 };
}

function topsOf(rows: readonly DiffRow[]): number[] {
  let total = 0;
  return rows.map(({ kind }) => {
    const top = total;
    total += kind === "gap" ? GAP : LINE;
    return top;
  });
}
