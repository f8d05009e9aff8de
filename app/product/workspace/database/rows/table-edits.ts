import { computed, type Ref, ref, watch } from "vue";
import { toast } from "#kit/toast.ts";
import { type DbRow, type DbRowOp, dbTableId } from "#shared/db-browser/types.ts";
import type { DatabaseBrowser, DatabasePlace } from "../service/database-browser.ts";
import type { DatabaseOperations } from "../service/database-browser-service.ts";
import { valuesEqual } from "./cell-values.ts";
import {
  buildMutationOps,
  dropAppliedEdits,
  dropEdit,
  type EditState,
  mutationSummary,
  NO_EDITS,
  rowAsBegun,
} from "./edit-state.ts";
import { useRowEdits } from "./row-edits.ts";
import { type SaveFailure, useSaveEdits } from "./save-edits.ts";
import { editCount, type StagedEdits } from "./staged-edits.ts";

type TableEditsOptions = {
  threadId: string;
  browser: DatabaseBrowser;
  staged: StagedEdits;
  mutate: DatabaseOperations["mutate"];
  columns: Readonly<Ref<readonly string[]>>;
};

/** The window was closed, or the answer got lost, while the changes were being saved. */
const UNSURE: SaveFailure = { message: "", saved: 0, isUnsure: true };

/** The changes to the table that is shown, from the first cell until they are saved or discarded. */
export function useTableEdits({ threadId, browser, staged, mutate, columns }: TableEditsOptions) {
  const place = computed((): DatabasePlace | null => {
    const [connection, table] = [browser.selectedConnection.value, browser.table.value];
    return connection && table && { connection, database: browser.chosenDatabase.value, table };
  });
  const stagedOf = (tableId: string | null) => staged.tables.value.get(tableId ?? "");
  const current = computed(() => stagedOf(browser.tableId.value));
  const { saving, failure, save: send } = useSaveEdits(mutate);
  const savedTable = ref<string | null>(null);

  const state = computed<EditState>({
    get: () => current.value ?? NO_EDITS,
    set: (next) => place.value && write(place.value, next, current.value?.isSent ?? false),
  });
  const edits = useRowEdits({
    description: browser.description,
    result: browser.rows,
    columns,
    state,
    locked: saving,
    engine: computed(() => browser.connection.value?.kind),
  });

  function write(at: DatabasePlace, next: EditState, isSent: boolean): void {
    const tableId = dbTableId(at.table);
    const isShown = tableId === browser.tableId.value;
    const before = stagedOf(tableId);
    if (editCount(next) === 0 && tableId === savedTable.value) failure.value = null;
    const { dirty, replacements, drafts, deletes } = next;
    const rows = new Map<string, DbRow>();
    for (const key of [...dirty.keys(), ...replacements.keys(), ...deletes]) {
      const row = rowAsBegun(key, isShown ? edits.rowAtBegin(key) : undefined, before);
      if (row) rows.set(key, row);
    }
    staged.write(at, { dirty, replacements, drafts, deletes, rows, isSent });
  }

  /** Of the rows on the page, and of those that were changed on another one. */
  const ops = computed((): DbRowOp[] => {
    const page = edits.rowsByKey.value;
    const elsewhere = [...(current.value?.rows ?? [])].flatMap(([key, row]) => (page.has(key) ? [] : [row]));
    return buildMutationOps(state.value, [...page.values(), ...elsewhere], edits.identity.value, current.value?.rows);
  });

  // What is in the table already is no change any more: somebody else made it too, or the answer to a save was lost.
  watch(edits.rowsByKey, (page) => {
    const dirty = new Map(state.value.dirty);
    let isLess = false;
    for (const [key, patch] of dirty) {
      const row = page.get(key);
      if (!row) continue;
      const left = Object.entries(patch).filter(([column, value]) => !valuesEqual(value, row[column] ?? null));
      if (left.length === Object.keys(patch).length) continue;
      isLess = true;
      if (left.length > 0) dirty.set(key, Object.fromEntries(left));
      else dirty.delete(key);
    }
    if (isLess) state.value = { ...state.value, dirty };
  });

  async function save(): Promise<void> {
    const at = place.value;
    if (!at || saving.value || ops.value.length === 0) return;
    const tableId = dbTableId(at.table);
    const identity = edits.identity.value;
    const stagedNow = () => stagedOf(tableId) ?? NO_EDITS;
    savedTable.value = tableId;
    write(at, stagedNow(), true);
    const result = await send(
      { threadId, connection: browser.connection.value!.ref, table: at.table, ops: ops.value },
      (sent, applied) => write(at, dropAppliedEdits(stagedNow(), sent, applied, identity), true),
    );
    const isUnsure = failure.value?.isUnsure === true;
    if (!isUnsure) write(at, stagedNow(), false);
    const isChanged = [result.updated, result.replaced, result.deleted, result.inserted].some(
      (list) => list.length > 0,
    );
    if (isChanged) toast.success(mutationSummary(result, tableId));
    // Also after a refusal: somebody else may have changed the rows, or the database has stopped.
    await browser.reload({ silent: true });
    // The rows have shown that all of it arrived.
    if (isUnsure && !stagedOf(tableId)) toast.success(`The changes are saved in ${tableId}`);
  }

  return {
    edits,
    count: computed(() => editCount(state.value)),
    ops,
    saving,
    /** Why the changes are still there. */
    failure: computed(() => {
      if (saving.value || !current.value) return null;
      return (savedTable.value === browser.tableId.value && failure.value) || (current.value.isSent ? UNSURE : null);
    }),
    save,
    discard(): void {
      if (place.value) write(place.value, NO_EDITS, false);
    },
    /** Takes back one of the changes. */
    discardOp(index: number): void {
      state.value = dropEdit(state.value, ops.value, index, edits.identity.value);
    },
  };
}
