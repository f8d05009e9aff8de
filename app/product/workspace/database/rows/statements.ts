/*
 * Turns the pending row operations into the statements that saving them would run. One computed
 * value holds either the texts or the reason for a refusal, and is worked out again when the
 * connection, table, description or operations change. The atomic and language values depend on
 * the kind of engine instead.
 */
import { computed, type Ref } from "vue";
import type { Language } from "#kit/code/languages.ts";
import { changeStatements } from "#lib/db-browser/change-statements.ts";
import {
  DB_MUTATE_MAX_OPS,
  type DbConnectionSummary,
  type DbRowOp,
  type DbTableDescription,
  type DbTableRef,
} from "#shared/db-browser/types.ts";
import { failureMessage } from "../../../shell/base/status/failure-message.ts";
import { isSqlEngine } from "../catalog/engine-words.ts";

type StatementsOptions = {
  connection: Readonly<Ref<DbConnectionSummary | null>>;
  table: Readonly<Ref<DbTableRef | null>>;
  description: Readonly<Ref<DbTableDescription | null>>;
  ops: Readonly<Ref<readonly DbRowOp[]>>;
};

/** What saving the changes will run, to be read before. */
export function useStatements({ connection, table, description, ops }: StatementsOptions) {
  const written = computed((): { texts: readonly string[]; refusal: string | null } => {
    const kind = connection.value?.kind;
    // Having nothing to write is no refusal, so both stay empty until there is a described table
    // and at least one change.
    if (!kind || !table.value || !description.value || ops.value.length === 0) return { texts: [], refusal: null };
    try {
      return { texts: changeStatements(kind, table.value, ops.value, description.value), refusal: null };
    } catch (error) {
      // An error thrown while the statements are built becomes a text to show, and no partial list
      // is left beside it.
      return { texts: [], refusal: failureMessage(error, "These changes can’t be saved.") };
    }
  });
  return {
    texts: computed(() => written.value.texts),
    /** Why the engine's adapter would not take the changes. */
    refusal: computed(() => written.value.refusal),
    /** All of them are saved, or none. */
    atomic: computed(() => isSqlEngine(connection.value?.kind ?? "postgres") && ops.value.length <= DB_MUTATE_MAX_OPS),
    language: computed((): Language | undefined => {
      const kind = connection.value?.kind;
      if (kind === "mongodb") return "javascript";
      // Without a connection, or with an engine that is neither MongoDB nor SQL, there is no
      // language.
      return kind && isSqlEngine(kind) ? "sql" : undefined;
    }),
  };
}
