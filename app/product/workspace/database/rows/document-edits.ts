import type { Ref } from "vue";
import type { DbCell, DbRow, DbRowValues } from "#shared/db-browser/types.ts";
import { valuesEqual } from "./cell-values.ts";
import { flattenFields, parseDocumentText, unflattenFields } from "./documents.ts";
import type { CellTarget, EditState } from "./edit-state.ts";

type DocumentEditsOptions = {
  rowsByKey: Readonly<Ref<ReadonlyMap<string, DbRow>>>;
  editable: Readonly<Ref<boolean>>;
  state: Ref<EditState>;
  /** The field names the document, or is made up by the engine. */
  isFixed: (field: string) => boolean;
  /** The person begins to change a row, as it is now. */
  begin: (rowKey: string) => void;
  /** The value came without its end. */
  isCut: (value: DbCell | undefined) => boolean;
};

/** Whole documents, edited as JSON. What identifies one is never part of its text. */
export function useDocumentEdits({ rowsByKey, editable, state, isFixed, begin, isCut }: DocumentEditsOptions) {
  const change = (part: Partial<EditState>): void => {
    state.value = { ...state.value, ...part };
  };
  const withoutFixed = (values: DbRowValues): DbRowValues =>
    Object.fromEntries(Object.entries(values).filter(([name]) => !isFixed(name)));
  function valuesOf({ rowKey, draftId }: CellTarget): DbRowValues {
    const { drafts, replacements, dirty } = state.value;
    if (draftId !== undefined) return { ...drafts.find(({ id }) => id === draftId)?.values };
    const replacement = replacements.get(rowKey);
    return withoutFixed(replacement ?? { ...rowsByKey.value.get(rowKey), ...dirty.get(rowKey) });
  }
  function dropDocument(rowKey: string): void {
    const replacements = new Map(state.value.replacements);
    replacements.delete(rowKey);
    change({ replacements });
  }

  return {
    /** The text to begin with. */
    documentText(target: CellTarget): string {
      if (target.rowKey !== undefined) begin(target.rowKey);
      return JSON.stringify(unflattenFields(valuesOf(target)), null, 2);
    },
    /** Why a document can't be edited as a whole although its table can; null when it can. */
    documentReason({ rowKey }: CellTarget): string | null {
      const row = rowKey === undefined ? undefined : rowsByKey.value.get(rowKey);
      return row && Object.values(row).some(isCut)
        ? "A text of it is too long to be edited here: only its beginning was read, and the rest would be lost."
        : null;
    },
    /** Answers what is wrong with the text; null when its document is staged. */
    stageDocument(target: CellTarget, text: string): string | null {
      if (!editable.value) return null;
      const { document, error } = parseDocumentText(text);
      if (error !== undefined) return error;
      const before = valuesOf(target);
      const values = flattenFields(document, new Set(Object.keys(before)));
      const { drafts, replacements, dirty } = state.value;
      if (target.draftId !== undefined) {
        const { draftId } = target;
        change({ drafts: drafts.map((draft) => (draft.id === draftId ? { id: draftId, values } : draft)) });
        return null;
      }
      const { rowKey } = target;
      const replacement = withoutFixed(values);
      if (valuesEqual(replacement, before)) return null;
      // The text began with the cells that were changed before.
      const patches = new Map(dirty);
      patches.delete(rowKey);
      change({ replacements: new Map(replacements).set(rowKey, replacement), dirty: patches });
      return null;
    },
    isReplaced: (rowKey: string): boolean => state.value.replacements.has(rowKey),
    dropDocument,
    replacementFor: (rowKey: string | undefined, column: string): DbRowValues | undefined =>
      rowKey === undefined || isFixed(column) ? undefined : state.value.replacements.get(rowKey),
  };
}
