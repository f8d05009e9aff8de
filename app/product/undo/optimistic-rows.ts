import { onScopeDispose, type Ref, watch } from "vue";

/** How long a stored change still wins over lists that were read before it. */
const SETTLE_MS = 3_000;

export type Placement<Row> = { row: Row; index: number };
type Patch<Row> = { fields: Partial<Row>; restore: Placement<Row> | null; timer?: ReturnType<typeof setTimeout> };

/**
 * Shows changes of listed rows before they are stored. A change is laid over its row again each time the list is
 * replaced, so that an answer read earlier does not undo it on screen.
 */
export function useOptimisticRows<Row extends { id: string }>(rows: Ref<readonly Row[]>) {
  const patches = new Map<string, Patch<Row>>();
  watch(rows, apply, { flush: "sync" });
  onScopeDispose(() => {
    for (const id of patches.keys()) drop(id);
  });

  function apply(): void {
    const list = [...rows.value];
    let changed = false;
    for (const [id, { fields, restore }] of patches) {
      const index = list.findIndex((row) => row.id === id);
      const row = list[index];
      if (row && carries(row, fields)) continue;
      if (row) list[index] = { ...row, ...fields };
      else if (restore) list.splice(Math.min(restore.index, list.length), 0, { ...restore.row, ...fields });
      else continue;
      changed = true;
    }
    if (changed) rows.value = list;
  }

  function drop(id: string): void {
    clearTimeout(patches.get(id)?.timer);
    patches.delete(id);
  }

  function placement(id: string): Placement<Row> | null {
    const index = rows.value.findIndex((row) => row.id === id);
    const row = rows.value[index];
    return row ? { row, index } : null;
  }

  return {
    /** Where the row stands in the list. */
    placement,

    /** Changes a row on screen; with `restore`, one that has left the list comes back to its place. */
    patch(id: string, fields: Partial<Row>, { restore = null }: { restore?: Placement<Row> | null } = {}) {
      const patch: Patch<Row> = { fields, restore };
      const isLatest = () => patches.get(id) === patch;
      drop(id);
      patches.set(id, patch);
      apply();
      return {
        /** The change is stored. */
        confirm(): void {
          if (isLatest()) patch.timer = setTimeout(() => drop(id), SETTLE_MS);
        },
        /** It was refused: the row gets these fields back, unless there is a newer change. */
        rollback(before: Partial<Row>): void {
          if (!isLatest()) return;
          drop(id);
          rows.value = rows.value.map((row) => (row.id === id && !carries(row, before) ? { ...row, ...before } : row));
        },
      };
    },
  };
}

function carries<Row>(row: Row, fields: Partial<Row>): boolean {
  return Object.entries(fields).every(([name, value]) => Object.is(row[name as keyof Row], value));
}
