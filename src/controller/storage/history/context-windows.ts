/*
 * Stores a context window that a run reports, and writes its archive and handoff as history
 * entries in the same transaction, so that a search can find them. The input is parsed first, then
 * the engine is checked, then an earlier window of the same id is looked for. Only a window that
 * is new needs a run that is still running.
 */
import { contextHandoffSchema } from "#lib/agent-engines/history/context-handoff.ts";
import { historyText } from "#lib/agent-engines/history/history-entries.ts";
import { API_ENGINE_PREFIX } from "#shared/engines/public-engine-id.ts";
import type { Database } from "../database.ts";
import { contextWindowWriteSchema, type HistoryScope } from "./history-records.ts";
import { writeHistoryEntry } from "./thread-history.ts";

/** Keeps the fresh context windows that runs begin, with what they leave behind. */
export class ContextWindows {
  readonly #database: Database;

  constructor(database: Database) {
    this.#database = database;
  }

  /** Keeps a window once. The same one again, as after a lost answer, changes nothing, also when its run has ended. */
  save(scope: HistoryScope, input: unknown): { id: string } {
    const write = contextWindowWriteSchema.parse(input);
    const { id, handoff, toolCallId } = write;
    const { sqlite } = this.#database;
    return this.#database.transaction(() => {
      const run = sqlite
        .prepare("SELECT engine_id AS engineId, status FROM runs WHERE id = ? AND thread_id = ?")
        .get(scope.runId, scope.threadId) as { engineId: string | null; status: string } | undefined;
      if (!run?.engineId?.startsWith(API_ENGINE_PREFIX))
        throw new Error("Fresh context is supported only on API models.");
      const stored = sqlite
        .prepare(
          "SELECT run_id AS runId, tool_call_id AS toolCallId, handoff_json AS handoff FROM thread_context_windows WHERE id = ?",
        )
        .get(id) as { runId: string; toolCallId: string; handoff: string } | undefined;
      // Has to come before the status check: a repeat for a run that has ended would otherwise
      // throw instead of getting its id back.
      if (stored) {
        // The stored handoff goes through the schema again, so that both sides are serialized in
        // the same shape. One that no longer parses becomes undefined and counts as different.
        // Archive and token counts are not compared.
        const isSame =
          stored.runId === scope.runId &&
          stored.toolCallId === toolCallId &&
          JSON.stringify(contextHandoffSchema.safeParse(JSON.parse(stored.handoff)).data) === JSON.stringify(handoff);
        if (!isSame) throw new Error("Context window identity already used.");
        return { id };
      }
      if (run.status !== "running") throw new Error("This run is no longer active.");

      const now = new Date().toISOString();
      // The prefix keeps equal keys of different windows apart: "a:0" of window W is stored as
      // "window:W:a:0".
      for (const entry of write.archive)
        writeHistoryEntry(this.#database, scope, { ...entry, key: `window:${id}:${entry.key}` }, now);
      sqlite
        .prepare(
          `INSERT INTO thread_context_windows
             (id, run_id, thread_id, tool_call_id, batch_tool_call_ids_json, handoff_json, from_tokens, to_tokens, created_at)
           VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
        )
        .run(
          id,
          scope.runId,
          scope.threadId,
          toolCallId,
          JSON.stringify(write.batchToolCallIds),
          JSON.stringify(handoff),
          write.fromTokens,
          write.toTokens,
          now,
        );
      const { goal, constraints, decisions, unfinished, sources } = handoff;
      // As a note, the handoff can be found by its own words too.
      const note = historyText({ goal, constraints, decisions, unfinished, sources });
      writeHistoryEntry(this.#database, scope, { key: `handoff:${id}`, role: "note", text: note }, now);
      return { id };
    });
  }
}
