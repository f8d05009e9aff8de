import { computed, type MaybeRefOrGetter, type Ref, ref, shallowRef, toValue, watch } from "vue";
import {
  DB_CONSOLE_MAX_CHARS,
  type DbConnectionSummary,
  type DbConsoleMode,
  type DbConsoleResult,
  dbConnectionId,
} from "#shared/db-browser/types.ts";
import { OperationFailure } from "../../../shell/base/call-operation.ts";
import type { DatabaseOperations } from "../service/database-browser-service.ts";
import { type LoadState, useLoader } from "../service/loader.ts";
import { type StatementHistory, statementHistory } from "./statement-history.ts";

type DatabaseConsoleOptions = {
  threadId: MaybeRefOrGetter<string>;
  service: { readonly dbBrowser: Pick<DatabaseOperations, "query"> };
  /** With the database that was chosen on its server. */
  connection: Readonly<Ref<DbConnectionSummary | null>>;
  /** A write was done for real. */
  onCommitted: () => void;
};

type ConsoleState = Exclude<LoadState, { status: "loading" }> | { readonly status: "running" };
type Affected = Extract<DbConsoleResult, { kind: "affected" }>;

export type DatabaseConsole = ReturnType<typeof useDatabaseConsole>;

/**
 * Statements in the engine's own language, one at a time. Each is only tried at first: a read has then run, and a write
 * says what it would touch and waits until the person confirms it.
 */
export function useDatabaseConsole({ threadId, service, connection, onCommitted }: DatabaseConsoleOptions) {
  const text = ref("");
  const result = shallowRef<DbConsoleResult | null>(null);
  const ranText = ref("");
  const history = shallowRef<readonly string[]>([]);
  /** A write was sent for real, and its answer got lost. */
  const mayHaveRun = ref(false);
  /** The result is the answer to a statement that was run for real. */
  const isDone = ref(false);
  let asked: { text: string; mode: DbConsoleMode } | null = null;

  const loader = useLoader({
    request: () =>
      asked && connection.value && { threadId: toValue(threadId), connection: connection.value.ref, ...asked },
    async send(request) {
      try {
        return await service.dbBrowser.query(request);
      } catch (error) {
        const surelyNot = error instanceof OperationFailure && error.acceptance === "rejected";
        mayHaveRun.value = request.mode === "run" && !surelyNot;
        throw error;
      }
    },
    store(answer) {
      const isPending = answer.result.kind === "affected" && !answer.result.committed;
      // Whoever has gone on writing is not asked to confirm what is no longer there.
      if (isPending && text.value.trim() !== asked!.text) return clearResult();
      result.value = answer.result;
      ranText.value = asked!.text;
      isDone.value = asked!.mode === "run";
      if (isDone.value) onCommitted();
    },
    clear() {
      result.value = null;
      ranText.value = "";
    },
    failed: "The statement could not be run.",
  });

  const state = computed(
    (): ConsoleState => (loader.state.value.status === "loading" ? { status: "running" } : loader.state.value),
  );
  const running = computed(() => ["running", "reviving"].includes(state.value.status));
  const tooLong = computed(() => text.value.length > DB_CONSOLE_MAX_CHARS);
  const canRun = computed(
    () => text.value.trim() !== "" && !tooLong.value && !running.value && connection.value !== null,
  );
  const affected = (committed: boolean): Affected | null =>
    result.value?.kind === "affected" && result.value.committed === committed ? result.value : null;
  const pendingWrite = computed(() => affected(false));
  /** The write is being done: its statement must stay in view until it has ended. */
  const committing = computed(() => state.value.status === "running" && pendingWrite.value !== null);
  /** What was typed and never run is nowhere else. */
  const hasUnrun = computed(() => text.value.trim() !== "" && !history.value.includes(text.value.trim()));

  function send(statement: string, mode: DbConsoleMode): void {
    asked = { text: statement, mode };
    mayHaveRun.value = false;
    void loader.load();
  }
  function run(mode: DbConsoleMode = "dryRun"): void {
    const statement = text.value.trim();
    if (!connection.value || !statement || tooLong.value) return;
    if (mode === "dryRun") {
      result.value = null;
      history.value = stored!.add(statement);
    }
    send(statement, mode);
  }

  function clearResult(): void {
    asked = null;
    mayHaveRun.value = false;
    void loader.load();
  }
  function setText(next: string): void {
    if (next === text.value || committing.value) return;
    if (pendingWrite.value) clearResult();
    text.value = next;
  }

  let stored: StatementHistory | null = null;
  watch(
    [() => toValue(threadId), () => connection.value && dbConnectionId(connection.value.ref)],
    ([thread], [before]) => {
      clearResult();
      if (before !== undefined && thread !== before) text.value = "";
      stored = connection.value && statementHistory(thread, connection.value.ref);
      history.value = stored?.read() ?? [];
    },
    { immediate: true, flush: "sync" },
  );

  return {
    text: computed(() => text.value),
    state,
    result: computed(() => result.value),
    ranText: computed(() => ranText.value),
    history: computed(() => history.value),
    running,
    tooLong,
    canRun,
    pendingWrite,
    committing,
    hasUnrun,
    isDone: computed(() => isDone.value),
    committedWrite: computed(() => affected(true)),
    mayHaveRun: computed(() => mayHaveRun.value),
    run,
    commitPendingWrite(): void {
      if (pendingWrite.value && !running.value) send(ranText.value, "run");
    },
    cancelPendingWrite(): void {
      if (pendingWrite.value && !committing.value) clearResult();
    },
    clearResult,
    setText,
    /** Puts a statement into the editor. */
    loadStatement: setText,
    clearHistory(): void {
      stored?.clear();
      history.value = [];
    },
  };
}
