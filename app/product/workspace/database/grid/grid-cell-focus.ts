/*
 * Gives the grid a single tab stop and moves the focus by keyboard. The cell focused last is
 * remembered; from it and the present rows, drafts and columns follows the active cell, which
 * alone gets tabindex 0. A key press either opens the editor, reports a cell that can't be
 * changed, or moves to a neighbour, whose focus event then makes it the active one. When an edit
 * ends, the focus returns to its cell.
 */
import { computed, type MaybeRefOrGetter, nextTick, type Ref, shallowRef, toValue, watch } from "vue";
import type { CellTarget } from "../rows/edit-state.ts";
import type { RowEdits } from "../rows/row-edits.ts";
import { gridCellId, isBesideGap, nextGridCell } from "./grid-cells.ts";

type GridCellFocusOptions = {
  columns: MaybeRefOrGetter<readonly string[]>;
  /** Of the page, in its order. */
  rowKeys: MaybeRefOrGetter<readonly string[]>;
  draftIds: MaybeRefOrGetter<readonly string[]>;
  container: Readonly<Ref<HTMLElement | null>>;
  edits: Pick<RowEdits, "editing" | "isCellEditable" | "startEdit">;
  /** Enter was pressed on a cell that can't be changed. */
  onReadOnlyActivate: (rowKey: string, column: string) => void;
};

export type GridCellFocus = ReturnType<typeof useGridCellFocus>;

const frame = () => new Promise((resolve) => requestAnimationFrame(resolve));

/** One cell of the table takes part in Tab; from there the arrows, Home and End lead through the others. */
export function useGridCellFocus(options: GridCellFocusOptions) {
  const { container, edits } = options;
  // May name a cell that has since gone, so readers take the active cell instead.
  const latest = shallowRef<{ target: CellTarget; column: string } | null>(null);
  const rowKeys = computed(() => new Set(toValue(options.rowKeys)));

  // The remembered cell counts only while its row or draft and its column are still there.
  // Otherwise the first column of the first draft takes over, or of the first row when there are
  // no drafts; with no columns or no rows at all it is null.
  const active = computed(() => {
    const columns = toValue(options.columns);
    const draftIds = toValue(options.draftIds);
    const { target, column } = latest.value ?? {};
    const isThere =
      target && (target.rowKey === undefined ? draftIds.includes(target.draftId) : rowKeys.value.has(target.rowKey));
    if (isThere && columns.includes(column!)) return latest.value;
    const [first] = columns;
    if (first === undefined) return null;
    const [draftId] = draftIds;
    if (draftId !== undefined) return { target: { draftId }, column: first };
    const [rowKey] = toValue(options.rowKeys);
    return rowKey === undefined ? null : { target: { rowKey }, column: first };
  });
  const activeId = computed(() => active.value && gridCellId(active.value.target, active.value.column));

  const elementOf = (id: string) =>
    container.value?.querySelector<HTMLElement>(`[data-grid-cell="${CSS.escape(id)}"]`) ?? null;

  async function move(cell: HTMLElement, key: string): Promise<void> {
    if (isBesideGap(cell)) {
      // The person scrolled away from it: what stands beside it is drawn once it is back in view.
      cell.scrollIntoView({ block: "nearest", inline: "nearest" });
      await frame();
      await frame();
    }
    // The neighbour is looked up again here, as the rows may have been drawn anew since the key
    // was pressed.
    nextGridCell(cell, key)?.focus();
  }

  function onCellKeydown(event: KeyboardEvent, target: CellTarget, column: string): void {
    // Keys typed in an editor inside the cell bubble up to here and must stay with it.
    // Combinations with Meta, Ctrl or Alt are left to the browser.
    if (event.target !== event.currentTarget || event.metaKey || event.ctrlKey || event.altKey) return;
    const cell = event.currentTarget as HTMLElement;
    if (event.key === "Enter" || event.key === "F2") {
      if (edits.isCellEditable(target, column)) edits.startEdit(target, column);
      else if (target.rowKey !== undefined) options.onReadOnlyActivate(target.rowKey, column);
      else return;
    } else if (nextGridCell(cell, event.key)) void move(cell, event.key);
    else return;
    // Reached only when the key was used, so that an arrow does not scroll as well; unused keys
    // keep their usual effect.
    event.preventDefault();
  }

  // Runs when an edit ends without another beginning. Vue calls it before it updates the page, so
  // the editor can still hold the focus at this point.
  watch(edits.editing, async (now, before) => {
    if (now || !before) return;
    const id = gridCellId(before.target, before.column);
    const focused = document.activeElement;
    // Someone who has already moved on to something else keeps the focus there.
    if (!elementOf(id)?.contains(focused) && !focused?.closest("[data-grid-cell-editor]")) return;
    await nextTick();
    elementOf(id)?.focus();
  });

  return {
    /** The cell that Tab leads to. */
    active,
    cellTabindex: (target: CellTarget, column: string): 0 | -1 =>
      gridCellId(target, column) === activeId.value ? 0 : -1,
    onCellFocus(target: CellTarget, column: string): void {
      latest.value = { target, column };
    },
    onCellKeydown,
  };
}
