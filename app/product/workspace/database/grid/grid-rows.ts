/*
 * Turns a page of raw rows and the drafts into what the table and the cards draw. Everything is
 * computed from the result, the shown columns, the column descriptions and the edits, so a change
 * in one of them flows through. A changed cell shows its edited value in place of the stored one.
 * The draft cards are derived from the draft rows, so both show the same staged values.
 */
import { computed, type MaybeRefOrGetter, toValue } from "vue";
import type { DbColumn, DbRow, DbRowsResult } from "#shared/db-browser/types.ts";
import { type CellDisplay, formatCell } from "../rows/cell-values.ts";
import { pageRowKeys } from "../rows/edit-state.ts";
import type { RowEdits } from "../rows/row-edits.ts";

export type DisplayCell = { readonly column: string; readonly dirty: boolean; readonly cell: CellDisplay };
export type DisplayRow = {
  readonly key: string;
  readonly raw: DbRow;
  /** Made when it is first asked for: of a large page only a part is drawn. */
  readonly cells: readonly DisplayCell[];
};
export type DraftCell = {
  readonly column: string;
  readonly staged: boolean;
  /**
   * Null as long as nothing is staged for the column; the placeholder stands in then.
   */
  readonly cell: CellDisplay | null;
  /** What the engine will put there. */
  readonly placeholder: string;
};
export type DraftDisplay = { readonly id: string; readonly cells: readonly DraftCell[] };
export type RowCard = {
  readonly key: string;
  /**
   * Undefined when no column is shown.
   */
  readonly lead: DisplayCell | undefined;
  readonly fields: readonly DisplayCell[];
};
export type DraftCard = { readonly id: string; readonly summary: string };

type GridRowsOptions = {
  result: MaybeRefOrGetter<Pick<DbRowsResult, "rows"> | null>;
  /** The names of those that are shown. */
  columns: MaybeRefOrGetter<readonly string[]>;
  edits: Pick<RowEdits, "identity" | "drafts" | "isCellDirty" | "cellValue">;
  descriptions: MaybeRefOrGetter<ReadonlyMap<string, DbColumn>>;
};

/**
 * Matches a default that begins with nextval( or is exactly auto_increment, in either case of
 * letters.
 */
const COUNTS_ON = /^nextval\(|^auto_increment$/i;

/**
 * The order decides. A default wins over everything else: nextval('hats_id_seq') gives "next",
 * while now() is shown as it is. Without one, a primary key called _id gives "next", and only then
 * does it matter whether NULL is allowed.
 */
function placeholderOf(column: DbColumn | undefined): string {
  if (!column) return "";
  const { name, default: expression, nullable, primaryKey } = column;
  if (expression !== null) return COUNTS_ON.test(expression) ? "next" : expression;
  if (primaryKey && name === "_id") return "next";
  return nullable ? "NULL" : "required";
}

/** A page of rows and the new ones as the table and the cards show them, with what was changed in place. */
export function useGridRows({ result, columns, edits, descriptions }: GridRowsOptions) {
  const rows = computed(() => toValue(result)?.rows ?? []);
  // Stands in the same order as the rows, which is why the index finds the key of a row below.
  const keys = computed(() => pageRowKeys(rows.value, edits.identity.value));

  const cellsOf = (key: string, raw: DbRow, names: readonly string[]) =>
    names.map((column): DisplayCell => {
      const target = { rowKey: key };
      const dirty = edits.isCellDirty(target, column);
      return { column, dirty, cell: formatCell(dirty ? edits.cellValue(target, column) : raw[column]) };
    });

  const displayRows = computed(() =>
    rows.value.map((raw, index): DisplayRow => {
      const key = keys.value[index]!;
      // One computed for each row: it does no work until its cells are read, and keeps them until
      // something they depend on changes.
      const cells = computed(() => cellsOf(key, raw, toValue(columns)));
      return {
        key,
        raw,
        get cells() {
          return cells.value;
        },
      };
    }),
  );
  const draftRows = computed(() =>
    edits.drafts.value.map(
      ({ id, values }): DraftDisplay => ({
        id,
        cells: toValue(columns).map((column) => {
          // Asks whether the column is present, not what it holds, so a staged null still counts
          // as staged.
          const staged = Object.hasOwn(values, column);
          return {
            column,
            staged,
            cell: staged ? formatCell(values[column]) : null,
            placeholder: placeholderOf(toValue(descriptions).get(column)),
          };
        }),
      }),
    ),
  );
  const cardRows = computed(() =>
    rows.value.map((raw, index): RowCard => {
      const key = keys.value[index]!;
      // A card has room for four columns at most: the first leads and up to three follow as
      // fields.
      const [lead, ...fields] = cellsOf(key, raw, toValue(columns).slice(0, 4));
      return { key, lead, fields };
    }),
  );
  const draftCards = computed(() =>
    draftRows.value.map(({ id, cells }): DraftCard => {
      // Unstaged cells are left out, so a draft with two values reads like "made=3 · note=new".
      const staged = cells.flatMap(({ column, cell }) => (cell ? [`${column}=${cell.text}`] : []));
      return { id, summary: staged.join(" · ") || "Tap to fill in" };
    }),
  );
  return { displayRows, draftRows, cardRows, draftCards };
}
