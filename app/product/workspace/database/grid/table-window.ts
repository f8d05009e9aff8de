import { useElementSize, useScroll } from "@vueuse/core";
import { computed, type MaybeRefOrGetter, type Ref, toValue } from "vue";

export const ROW_PX = 24;
/** Drawn beyond what is in view, so that a quick scroll meets no empty place. */
const SPARE_ROWS = 6;
const SPARE_PX = 240;
/** The window moves in steps: most scrolls change nothing. */
const ROW_STEP = 4;

/** A row or column that is drawn, and how many before it are not. */
export type Drawn = { readonly index: number; readonly gap: number };

/** Those from one to another, and with them the pinned ones. */
export function drawn(from: number, to: number, count: number, pinned: readonly (number | undefined)[]): Drawn[] {
  const wanted = new Set(pinned.filter((index) => index !== undefined && index >= 0 && index < count) as number[]);
  for (let index = Math.max(0, from); index < Math.min(to, count); index++) wanted.add(index);
  let next = 0;
  return [...wanted]
    .sort((a, b) => a - b)
    .map((index) => {
      const gap = index - next;
      next = index + 1;
      return { index, gap };
    });
}

type TableWindowOptions = {
  /** What the table scrolls in. */
  scroller: Readonly<Ref<HTMLElement | null>>;
  rowCount: MaybeRefOrGetter<number>;
  /** Of each column, in pixels. */
  widths: MaybeRefOrGetter<readonly number[]>;
  /** What stands above the first row and scrolls with it, in pixels. */
  above?: MaybeRefOrGetter<number>;
  /** The row and the column that hold the focus: they stay while the person scrolls elsewhere. */
  pinnedRow?: MaybeRefOrGetter<number | undefined>;
  pinnedColumn?: MaybeRefOrGetter<number | undefined>;
};

/**
 * Which cells of a large table are drawn: those in view, and the first and the last of each row, to which keys lead. What
 * is left out keeps its place as a row of its height, or a cell over its columns.
 */
export function useTableWindow(options: TableWindowOptions) {
  const { x, y } = useScroll(options.scroller);
  const { width, height } = useElementSize(options.scroller);
  const rowCount = computed(() => toValue(options.rowCount));

  const firstRow = computed(() => {
    const top = (y.value - (toValue(options.above) ?? 0)) / ROW_PX - SPARE_ROWS;
    // A shorter page can come while the person is at the end of a longer one.
    return Math.max(0, Math.floor(Math.min(top, rowCount.value - 1) / ROW_STEP) * ROW_STEP);
  });
  const rowsDrawn = computed(
    () => Math.ceil(Math.max(height.value, 600) / ROW_PX / ROW_STEP) * ROW_STEP + 2 * SPARE_ROWS + ROW_STEP,
  );
  const rows = computed(() =>
    drawn(firstRow.value, firstRow.value + rowsDrawn.value, rowCount.value, [toValue(options.pinnedRow)]),
  );

  const edges = computed(() => {
    let edge = 0;
    return toValue(options.widths).map((px) => (edge += px));
  });
  const columnAt = (px: number) => {
    const index = edges.value.findIndex((edge) => edge > px);
    return index < 0 ? edges.value.length : index;
  };
  const firstColumn = computed(() => columnAt(x.value - SPARE_PX));
  const lastColumn = computed(() => columnAt(x.value + Math.max(width.value, 800) + SPARE_PX));
  const columns = computed(() => {
    const count = edges.value.length;
    return drawn(firstColumn.value, lastColumn.value + 1, count, [0, count - 1, toValue(options.pinnedColumn)]);
  });

  return {
    rows,
    /** The rows after the last one drawn. */
    rowsLeft: computed(() => rowCount.value - 1 - (rows.value.at(-1)?.index ?? -1)),
    columns,
  };
}

const CHARACTER_PX = 7.25;
const PADDING_PX = 16;
const LEAST_PX = 56;
const MOST_PX = 304;

/** How wide a column is by its name and some of its texts. */
export function columnWidth(name: string, texts: Iterable<string>): number {
  let longest = name.length;
  for (const { length } of texts) longest = Math.max(longest, length);
  return Math.min(MOST_PX, Math.max(LEAST_PX, Math.ceil(longest * CHARACTER_PX) + PADDING_PX));
}
