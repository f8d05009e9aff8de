import { computed, onScopeDispose, type Ref, shallowRef } from "vue";
import { z } from "zod";
import {
  type DbRow,
  type DbTableRef,
  dbConnectionSummarySchema,
  dbRowSchema,
  dbTableId,
  dbTableRefSchema,
} from "#shared/db-browser/types.ts";
import { unsentWords } from "../../../shell/services/unsent-words/unsent-words.ts";
import type { DatabasePlace } from "../service/database-browser.ts";
import type { EditState } from "./edit-state.ts";

const byRow = z.array(z.tuple([z.string(), dbRowSchema])).transform((entries) => new Map(entries));
const stagedTableSchema = z.object({
  table: dbTableRefSchema,
  dirty: byRow,
  replacements: byRow,
  drafts: z.array(z.object({ id: z.string(), values: dbRowSchema })),
  deletes: z.array(z.string()).transform((keys) => new Set(keys)),
  rows: byRow,
  isSent: z.boolean(),
});
const storedSchema = z.object({
  connection: dbConnectionSummarySchema,
  database: z.string().nullable(),
  tables: z.array(stagedTableSchema),
});

/** The changes to one table, with the rows as they were read, which may be on another page by now. */
export type StagedTable = EditState & {
  readonly table: DbTableRef;
  readonly rows: ReadonlyMap<string, DbRow>;
  /** They were sent to be saved, and no answer has come: they may be in the table. */
  readonly isSent: boolean;
};

export const editCount = ({ dirty, replacements, drafts, deletes }: EditState): number =>
  new Set([...dirty.keys(), ...replacements.keys(), ...deletes]).size + drafts.length;

export type StagedEdits = ReturnType<typeof useStagedEdits>;

/**
 * What the person changed in the databases of a thread and has not saved. It outlives the tool, the window and a crash.
 * All of it belongs to one connection: there is no other before it is saved or discarded.
 */
export function useStagedEdits(threadId: string) {
  const place = `tarn-local:database-edits:${threadId}`;
  const stored = read(unsentWords.take(place));
  const tablesOf = (edits: typeof stored) =>
    new Map(edits?.tables.map((staged) => [dbTableId(staged.table), staged] as const));
  const tables = shallowRef<ReadonlyMap<string, StagedTable>>(tablesOf(stored));
  const latest = stored?.tables.at(-1);

  // Another window went on from just these changes. What it saved must not be saved once more.
  const stopFollowing = unsentWords.follow((change) => {
    if (change.place === place) tables.value = tablesOf(read(unsentWords.take(place)));
  });
  onScopeDispose(stopFollowing);

  return {
    tables: tables as Readonly<Ref<ReadonlyMap<string, StagedTable>>>,
    hasEdits: computed(() => tables.value.size > 0),
    /** Where the person was when the changes were made. */
    start: stored && latest ? { connection: stored.connection, database: stored.database, table: latest.table } : null,
    write({ connection, database, table }: DatabasePlace, edits: Omit<StagedTable, "table">): void {
      const next = new Map(tables.value);
      next.delete(dbTableId(table));
      if (editCount(edits) > 0) next.set(dbTableId(table), { ...edits, table });
      tables.value = next;
      const isEmpty = next.size === 0;
      unsentWords.write(place, isEmpty ? null : wordsOf({ connection, database, tables: [...next.values()] }));
    },
  };
}

function read(words: string | null): z.infer<typeof storedSchema> | null {
  try {
    return storedSchema.safeParse(JSON.parse(words ?? "null")).data ?? null;
  } catch {
    return null;
  }
}

type Stored = Omit<DatabasePlace, "table"> & { readonly tables: readonly StagedTable[] };

function wordsOf(edits: Stored): string {
  const tables = edits.tables.map(({ dirty, replacements, deletes, rows, ...staged }) => ({
    ...staged,
    dirty: [...dirty],
    replacements: [...replacements],
    deletes: [...deletes],
    rows: [...rows],
  }));
  return JSON.stringify({ ...edits, tables });
}
