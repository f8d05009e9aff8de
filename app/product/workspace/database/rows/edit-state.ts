import type { DbMutateResult, DbRow, DbRowIdentity, DbRowKey, DbRowOp, DbRowValues } from "#shared/db-browser/types.ts";

/** A row that is in no table yet. Columns that are left out take the engine's default. */
export type DraftRow = { readonly id: string; readonly values: DbRowValues };

/** What the person changed in a table and has not saved. Rows go by their row keys. */
export type EditState = {
  /** Changed cells. */
  readonly dirty: ReadonlyMap<string, DbRowValues>;
  /** Documents that take the place of a whole row. */
  readonly replacements: ReadonlyMap<string, DbRowValues>;
  readonly drafts: readonly DraftRow[];
  readonly deletes: ReadonlySet<string>;
};

/** A cell of a loaded row, or one of a new row. */
export type CellTarget =
  { readonly rowKey: string; readonly draftId?: undefined } | { readonly draftId: string; readonly rowKey?: undefined };

export const NO_EDITS: EditState = { dirty: new Map(), replacements: new Map(), drafts: [], deletes: new Set() };

const keyObject = (row: DbRow, { columns }: DbRowIdentity): DbRowKey =>
  Object.fromEntries(columns.map((column) => [column, row[column] ?? null]));

export const rowKey = (row: DbRow, { columns }: DbRowIdentity): string =>
  JSON.stringify(columns.map((column) => row[column] ?? null));

const isAddressable = ({ kind, columns }: DbRowIdentity) => kind !== "none" && columns.length > 0;

/** Rows that nothing identifies go by their place on the page. */
export const pageRowKeys = (rows: readonly DbRow[], identity: DbRowIdentity): string[] =>
  rows.map((row, index) => (isAddressable(identity) ? rowKey(row, identity) : `#${index}`));

/**
 * A row as it was when the person began to change it. Of a row that was read again since, only what they had not touched
 * is newer.
 */
export function rowAsBegun(
  key: string,
  now: DbRow | undefined,
  staged: (EditState & { readonly rows: ReadonlyMap<string, DbRow> }) | undefined,
): DbRow | undefined {
  const old = staged?.rows.get(key);
  if (!old || !now || staged?.replacements.has(key)) return old ?? now;
  const touched = staged?.dirty.get(key) ?? {};
  const entries = (row: DbRow, isOld: boolean) =>
    Object.entries(row).filter(([column]) => Object.hasOwn(touched, column) === isOld);
  return Object.fromEntries([...entries(now, false), ...entries(old, true)]);
}

/**
 * What saving asks for: changes in the order of the rows, then deletions, then new rows. `begun` has the rows as they were
 * before the changes.
 */
export function buildMutationOps(
  edits: EditState,
  rows: readonly DbRow[],
  identity: DbRowIdentity,
  begun: ReadonlyMap<string, DbRow> = new Map(),
): DbRowOp[] {
  const changes: DbRowOp[] = [];
  const deletions: DbRowOp[] = [];
  for (const row of isAddressable(identity) ? rows : []) {
    const id = rowKey(row, identity);
    const key = keyObject(row, identity);
    const values = edits.replacements.get(id);
    const patch = edits.dirty.get(id);
    const old = begun.get(id);
    const before = old && { before: values ? old : pick(old, Object.keys(patch ?? {})) };
    if (edits.deletes.has(id)) deletions.push({ op: "delete", key });
    else if (values) changes.push({ op: "replace", key, values: { ...values }, ...before });
    else if (patch && Object.keys(patch).length > 0)
      changes.push({ op: "update", key, patch: { ...patch }, ...before });
  }
  const inserts = edits.drafts.map(({ values }): DbRowOp => ({ op: "insert", values: { ...values } }));
  return [...changes, ...deletions, ...inserts];
}

const pick = (row: DbRow, columns: readonly string[]): DbRow =>
  Object.fromEntries(columns.flatMap((column) => (Object.hasOwn(row, column) ? [[column, row[column]!]] : [])));

/** The edits that are left once the first operations of a save were applied. */
export function dropAppliedEdits(
  edits: EditState,
  ops: readonly DbRowOp[],
  applied: number,
  identity: DbRowIdentity,
): EditState {
  const dirty = new Map(edits.dirty);
  const replacements = new Map(edits.replacements);
  const deletes = new Set(edits.deletes);
  let inserted = 0;
  for (const op of ops.slice(0, Math.max(0, applied))) {
    if (op.op === "insert") inserted++;
    else if (op.op === "update") dirty.delete(rowKey(op.key, identity));
    else if (op.op === "replace") replacements.delete(rowKey(op.key, identity));
    else deletes.delete(rowKey(op.key, identity));
  }
  const drafts = edits.drafts.slice(inserted).map(({ id, values }) => ({ id, values: { ...values } }));
  return { dirty, replacements, drafts, deletes };
}

/** The edits without the one that an operation stands for. */
export function dropEdit(edits: EditState, ops: readonly DbRowOp[], index: number, identity: DbRowIdentity): EditState {
  const op = ops[index]!;
  if (op.op !== "insert") return dropAppliedEdits(edits, [op], 1, identity);
  const draft = index - ops.findIndex(({ op }) => op === "insert");
  return { ...edits, drafts: edits.drafts.toSpliced(draft, 1) };
}

export function mutationSummary(result: Omit<DbMutateResult, "elapsedMs">, target: string): string {
  const { updated, replaced = [], deleted, inserted } = result;
  const parts = Object.entries({ updated, replaced, deleted, inserted }).flatMap(([what, { length }]) =>
    length > 0 ? [`${what} ${length}`] : [],
  );
  if (parts.length === 0) return `No changes in ${target}`;
  const text = parts.join(", ");
  return `${text[0]!.toUpperCase()}${text.slice(1)} in ${target}`;
}
