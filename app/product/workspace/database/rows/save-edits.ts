/*
 * Sends row operations to the table in consecutive batches of at most DB_MUTATE_MAX_OPS, and stops
 * at the first batch that is not applied in full. Each answer adds to one shared result and is
 * reported through onApplied before the next batch goes out, so the caller can drop what is
 * already in the table. A refusal, a partial answer and a thrown error all end up in failure,
 * while save still returns what was applied.
 */
import { ref, shallowRef } from "vue";
import {
  DB_MUTATE_MAX_OPS,
  type DbBrowserProblem,
  type DbConnectionRef,
  type DbMutateResult,
  type DbRowOp,
  type DbTableRef,
} from "#shared/db-browser/types.ts";
import { OperationFailure } from "../../../shell/base/call-operation.ts";
import { failureMessage } from "../../../shell/base/status/failure-message.ts";
import type { DatabaseOperations } from "../service/database-browser-service.ts";
import { problemText } from "../service/state-text.ts";

/** Why changes are still there after they were to be saved. */
export type SaveFailure = {
  readonly message: string;
  /** How many were saved before. */
  readonly saved: number;
  /** No answer came: the changes may be in the table. */
  readonly isUnsure: boolean;
};

type Request = {
  readonly threadId: string;
  readonly connection: DbConnectionRef;
  readonly table: DbTableRef;
  readonly ops: readonly DbRowOp[];
};

export type SaveResult = {
  [List in "updated" | "replaced" | "deleted" | "inserted"]: NonNullable<DbMutateResult[List]>;
};
/** The first of these operations are in the table now. */
type OnApplied = (ops: readonly DbRowOp[], count: number) => void;

/** Sends changes to be saved, as many at once as may be. */
export function useSaveEdits(mutate: DatabaseOperations["mutate"]) {
  const saving = ref(false);
  const failure = shallowRef<SaveFailure | null>(null);

  async function sendAll(request: Request, result: SaveResult, onApplied: OnApplied): Promise<SaveFailure | null> {
    const { ops, ...place } = request;
    for (let at = 0; at < ops.length; at += DB_MUTATE_MAX_OPS) {
      const part = ops.slice(at, at + DB_MUTATE_MAX_OPS);
      const answer = await mutate({ ...place, ops: part });
      // Every batch before this one was applied in full, or the loop would have ended, so the
      // offset is also the number saved.
      if (answer.status !== "ok" && answer.status !== "partial")
        return { message: reasonOf(answer), saved: at, isUnsure: false };
      const { updated, deleted, inserted, replaced = [] } = answer.result;
      result.updated.push(...updated);
      result.deleted.push(...deleted);
      result.inserted.push(...inserted);
      result.replaced.push(...replaced);
      // For a partial answer failedOp counts the operations before the failing one. With a limit
      // of 100, a failedOp of 3 in the second batch makes saved 103.
      const applied = answer.status === "ok" ? part.length : answer.failedOp;
      onApplied(part, applied);
      if (answer.status === "partial") return { message: answer.message, saved: at + applied, isUnsure: false };
    }
    return null;
  }

  return {
    saving,
    failure,
    /** Answers what is in the table now. */
    async save(request: Request, onApplied: OnApplied): Promise<SaveResult> {
      // It is filled in place, so if a later batch throws, what the earlier ones changed is still
      // counted and returned.
      const result: SaveResult = { updated: [], replaced: [], deleted: [], inserted: [] };
      saving.value = true;
      failure.value = null;
      try {
        failure.value = await sendAll(request, result, onApplied);
      } catch (error) {
        // Only a failure marked as rejected shows that the batch was not taken; after any other
        // error it may have reached the table.
        const isUnsure = !(error instanceof OperationFailure) || error.acceptance !== "rejected";
        const message = failureMessage(error, "The changes could not be saved.");
        failure.value = { message, saved: Object.values(result).flat().length, isUnsure };
      } finally {
        saving.value = false;
      }
      return result;
    },
  };
}

const reasonOf = (refusal: DbBrowserProblem | { status: "read-only"; reason: string }): string =>
  refusal.status === "read-only" ? refusal.reason : problemText(refusal);
