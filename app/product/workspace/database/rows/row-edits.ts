import { computed, type Ref, ref, watch } from "vue";
import { documentField } from "#lib/db-browser/adapters/document-field.ts";
import {
  DB_CELL_MAX_CHARS,
  type DbCell,
  type DbColumn,
  type DbEngineKind,
  type DbRow,
  type DbRowIdentity,
  type DbRowsResult,
  type DbRowValues,
  type DbTableDescription,
} from "#shared/db-browser/types.ts";
import { cellInputText, columnClass, parseCellInput, valuesEqual } from "./cell-values.ts";
import { useDocumentEdits } from "./document-edits.ts";
import { type CellTarget, type EditState, pageRowKeys } from "./edit-state.ts";

const NO_IDENTITY: DbRowIdentity = { kind: "none", columns: [] };

export type RowEdits = ReturnType<typeof useRowEdits>;
export type EditedCell = { readonly target: CellTarget; readonly column: string };

type RowEditsOptions = {
  description: Readonly<Ref<DbTableDescription | null>>;
  result: Readonly<Ref<DbRowsResult | null>>;
  /** The columns that are shown, in their order. */
  columns: Readonly<Ref<readonly string[]>>;
  /** Each change puts a new state in its place. */
  state: Ref<EditState>;
  /** The changes are on their way to the table. */
  locked: Readonly<Ref<boolean>>;
  engine?: Readonly<Ref<DbEngineKind | undefined>>;
};

/** The person's changes to the rows of a table. Nothing is written before they are saved. */
export function useRowEdits({ description, result, columns, state, locked, engine }: RowEditsOptions) {
  const identity = computed(() => description.value?.identity ?? NO_IDENTITY);
  const editReason = computed(() =>
    locked.value ? "The changes are being saved." : readOnlyReason(description.value),
  );
  const editable = computed(() => editReason.value === null);
  const described = computed(() => {
    const known = new Map(description.value?.columns.map((column) => [column.name, column]));
    if (identity.value.kind !== "document-id") return known;
    // Of documents only some are looked at, or their first levels.
    for (const name of columns.value) if (!known.has(name)) known.set(name, columnOf(name, result.value?.rows ?? []));
    return known;
  });
  const rowKeys = computed(() => pageRowKeys(result.value?.rows ?? [], identity.value));
  const rowsByKey = computed(() => new Map(rowKeys.value.map((key, index) => [key, result.value!.rows[index]!])));

  const change = (part: Partial<EditState>): void => {
    state.value = { ...state.value, ...part };
  };
  const documents = useDocumentEdits({ rowsByKey, editable, state, isFixed, begin, isCut });

  /** While the person edits a value, the page may be read again. */
  let begun: { rowKey: string; row: DbRow | undefined } | null = null;
  function begin(rowKey: string): void {
    begun = { rowKey, row: rowsByKey.value.get(rowKey) };
  }

  /** It is no part of what a row stores, or names the row. */
  function isFixed(column: string): boolean {
    return (
      identity.value.columns.includes(column) || (description.value !== null && isDerived(description.value, column))
    );
  }
  const draftOf = (id: string) => state.value.drafts.find((draft) => draft.id === id);

  /** What the person staged for a cell; undefined where they did not touch it. */
  function stagedValue({ rowKey, draftId }: CellTarget, column: string): DbCell | undefined {
    if (draftId !== undefined) return draftOf(draftId)?.values[column];
    const replacement = documents.replacementFor(rowKey, column);
    // A field that is not in the new document is gone from it.
    if (replacement) return replacement[column] ?? null;
    return state.value.dirty.get(rowKey)?.[column];
  }
  const storedValue = ({ rowKey }: CellTarget, column: string): DbCell | undefined =>
    rowKey === undefined ? undefined : rowsByKey.value.get(rowKey)?.[column];

  function cellValue(target: CellTarget, column: string): DbCell | undefined {
    const staged = stagedValue(target, column);
    return staged === undefined ? storedValue(target, column) : staged;
  }
  function isCellDirty(target: CellTarget, column: string): boolean {
    const staged = stagedValue(target, column);
    if (staged === undefined || target.draftId !== undefined) return staged !== undefined;
    return !valuesEqual(staged, storedValue(target, column) ?? null);
  }

  /** The longest texts of a page come without their end. */
  function isCut(value: DbCell | undefined): boolean {
    return result.value?.truncatedCells === true && typeof value === "string" && value.length >= DB_CELL_MAX_CHARS - 1;
  }

  /** Why a cell cannot be edited where it stands; null when it can. */
  function cellReason(target: CellTarget, column: string): string | null {
    if (editReason.value !== null) return editReason.value;
    const about = described.value.get(column);
    if (!about || isDerived(description.value!, column)) return `${column} is not stored, so it can’t be edited.`;
    if (target.draftId !== undefined) return null;
    if (identity.value.columns.includes(column))
      return `${column} identifies the row, so it can’t be edited. Delete the row and add a new one instead.`;
    if (state.value.deletes.has(target.rowKey)) return "This row is to be deleted.";
    const value = cellValue(target, column);
    if (isCut(value)) return "This text is too long to be edited here: only its beginning was read.";
    const isText = columnClass(columnFor(about, value)) !== "json";
    if (isText && typeof value === "object" && value !== null)
      return "This value has parts. Edit the whole document instead.";
    return null;
  }
  const isCellEditable = (target: CellTarget, column: string): boolean => cellReason(target, column) === null;

  /** The column as it is edited, where the engine's type says less than the value. */
  function columnFor(column: DbColumn, value: DbCell | undefined): DbColumn {
    const { kind } = description.value!;
    // In documents a date has a time and a zone, which a field for dates would drop.
    const isMoment = columnClass(column) === "date" && ["collection", "index", "alias"].includes(kind);
    // What lies under a key is mostly a plain text.
    const isPlain = kind === "keyspace" && column.type === "json" && (typeof value !== "object" || value === null);
    if (isMoment || isPlain) return { ...column, type: "text" };
    // SQLite keeps whatever it was given, and apps count seconds.
    const isTime = ["datetime", "date", "time"].includes(columnClass(column));
    return isTime && typeof value === "number" ? { ...column, type: "number" } : column;
  }

  const editing = ref<EditedCell | null>(null);
  const editError = ref<string | null>(null);
  const editingColumn = computed(() => {
    const about = editing.value && described.value.get(editing.value.column);
    return about ? columnFor(about, cellValue(editing.value!.target, about.name)) : null;
  });
  // The row may have left the page, or the table the screen.
  watch([rowKeys, () => state.value.drafts, description], () => {
    const target = editing.value?.target;
    const isThere = target && (target.draftId ? draftOf(target.draftId) : rowsByKey.value.has(target.rowKey!));
    if (target && !isThere) cancelEdit();
  });

  function inputText(target: CellTarget, column: string): string {
    const about = described.value.get(column);
    const value = cellValue(target, column);
    return about ? cellInputText(columnFor(about, value), value) : "";
  }
  function startEdit(target: CellTarget, column: string): void {
    if (!isCellEditable(target, column)) return;
    editError.value = null;
    if (target.rowKey !== undefined) begin(target.rowKey);
    editing.value = { target, column };
  }
  function cancelEdit(): void {
    editError.value = null;
    editing.value = null;
  }
  /** Takes the text for the cell being edited, and goes on to the next one that can be edited, or the one before. */
  function commitEdit(text: string, move?: 1 | -1): void {
    const cell = editing.value;
    if (!cell || !editingColumn.value) return;
    const { target, column } = cell;
    const current = cellValue(target, column);
    const isText = columnClass(editingColumn.value) === "text";
    // A new row leaves out what was not entered, so that it takes the default.
    if (target.draftId !== undefined && text === "" && (current === undefined || !isText))
      leaveOut(target.draftId, column);
    else {
      const parsed = parseCellInput(editingColumn.value, text, current, engine?.value === "sqlite" ? " " : "T");
      if (parsed.error !== undefined) {
        editError.value = parsed.error;
        return;
      }
      stage(target, column, parsed.value);
    }
    cancelEdit();
    const next = move && neighbour(cell, move);
    if (next) startEdit(next.target, next.column);
  }

  function leaveOut(draftId: string, column: string): void {
    const drafts = state.value.drafts.map((draft) => {
      const { [column]: _, ...values } = draft.values;
      return draft.id === draftId ? { id: draftId, values } : draft;
    });
    change({ drafts });
  }
  function stage(target: CellTarget, column: string, value: DbCell): void {
    const { dirty, replacements, drafts } = state.value;
    if (target.draftId !== undefined) {
      const { draftId } = target;
      return change({
        drafts: drafts.map((draft) =>
          draft.id === draftId ? { id: draftId, values: { ...draft.values, [column]: value } } : draft,
        ),
      });
    }
    const { rowKey } = target;
    const replacement = replacements.get(rowKey);
    if (replacement)
      return change({ replacements: new Map(replacements).set(rowKey, { ...replacement, [column]: value }) });
    const patch: DbRowValues = { ...dirty.get(rowKey), [column]: value };
    if (valuesEqual(value, storedValue(target, column) ?? null)) delete patch[column];
    const next = new Map(dirty);
    if (Object.keys(patch).length > 0) next.set(rowKey, patch);
    else next.delete(rowKey);
    change({ dirty: next });
  }

  /** From the end of a row it goes on in the next one, new rows first. */
  function neighbour({ target, column }: EditedCell, move: 1 | -1): EditedCell | null {
    const targets: CellTarget[] = [
      ...state.value.drafts.map(({ id }) => ({ draftId: id })),
      ...rowKeys.value.map((rowKey) => ({ rowKey })),
    ];
    const width = columns.value.length;
    const row = targets.findIndex(({ rowKey, draftId }) => rowKey === target.rowKey && draftId === target.draftId);
    let place = row * width + columns.value.indexOf(column);
    for (place += move; place >= 0 && place < targets.length * width; place += move) {
      const cell = { target: targets[Math.floor(place / width)]!, column: columns.value[place % width]! };
      if (isCellEditable(cell.target, cell.column)) return cell;
    }
    return null;
  }

  const without = (keys: ReadonlySet<string>, key: string) => new Set([...keys].filter((other) => other !== key));

  return {
    identity,
    editable,
    /** Why the table can't be edited; null when it can. */
    editReason,
    /** Of the loaded rows, in their order. */
    rowKeys,
    rowsByKey,
    /** A row as it was when the person began the last edit. */
    rowAtBegin: (rowKey: string) => (begun?.rowKey === rowKey && begun.row) || rowsByKey.value.get(rowKey),
    drafts: computed(() => state.value.drafts),
    isCellDirty,
    cellValue,
    isCellEditable,
    cellReason,
    /** The value of a loaded row came without its end. */
    isCut,

    editing: computed(() => editing.value),
    isEditing({ rowKey, draftId }: CellTarget, column: string): boolean {
      const cell = editing.value;
      return cell?.column === column && cell.target.rowKey === rowKey && cell.target.draftId === draftId;
    },
    editingColumn,
    inputText,
    editError: computed(() => editError.value),
    startEdit,
    commitEdit,
    cancelEdit,

    /** Adds a new row above the others, and answers its id. */
    addDraft(): string {
      const id = crypto.randomUUID();
      change({ drafts: [...state.value.drafts, { id, values: {} }] });
      return id;
    },
    dropDraft: (id: string): void => change({ drafts: state.value.drafts.filter((draft) => draft.id !== id) }),
    isDeleted: (rowKey: string): boolean => state.value.deletes.has(rowKey),
    /** Saving deletes the row; until then it can be kept. */
    requestDelete(rowKey: string): void {
      if (editable.value) change({ deletes: new Set(state.value.deletes).add(rowKey) });
    },
    unmarkDelete: (rowKey: string): void => change({ deletes: without(state.value.deletes, rowKey) }),
    ...documents,
  };
}

/** A column as its values show it. */
function columnOf(name: string, rows: readonly DbRow[]): DbColumn {
  const types = rows.flatMap(({ [name]: value }) =>
    value === null || value === undefined ? [] : [Array.isArray(value) ? "array" : typeof value],
  );
  return documentField(name, [...new Set(types)].join("|"));
}

function readOnlyReason(description: DbTableDescription | null): string | null {
  if (!description) return "The table was not read yet.";
  const { identity, kind } = description;
  if (identity && identity.kind !== "none" && identity.columns.length > 0) return null;
  if (kind === "view") return "A view cannot be edited here.";
  if (kind === "materialized_view")
    return "A materialized view cannot be edited here — refresh it from its source instead.";
  return "This table has no primary key, so its rows cannot be addressed for editing.";
}

/** What an engine tells of a row without storing it. */
function isDerived({ kind }: DbTableDescription, column: string): boolean {
  if (kind === "keyspace") return column === "type" || column === "length";
  return (kind === "index" || kind === "alias") && column === "_score";
}
