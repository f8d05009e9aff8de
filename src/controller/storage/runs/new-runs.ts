import type { RunIntent } from "#ipc/runs.ts";
import type { RunKind } from "#shared/product/run-rules.ts";
import { canonicalJson, requestHash } from "../canonical-json.ts";
import type { Database } from "../database.ts";
import { IdempotencyConflict } from "../idempotency-conflict.ts";
import type { Run } from "./run.ts";
import { storedIntent } from "./run.ts";
import type { RunFinder } from "./run-finder.ts";
import type { ShellEnvs } from "./shell-envs.ts";
import type { InsertAttachmentRows, StagedAttachment } from "./staged-attachment.ts";

/** A run, and whether the request only repeated the one that had made it. */
export type AcceptedRun = { run: Run; replay: boolean };

/** What a run is for, and which ended one it repeats. */
export type RunPurpose = { kind: RunKind; replaces?: string };

type NewRun = RunPurpose & {
  id: string;
  threadId: string;
  requestHash: string;
  intent: RunIntent;
  status: "queued" | "preparing" | "running";
  /** In place of what the intent says, which may leave the mode to the thread. */
  mode?: string;
  modeSource?: string;
  parentRunId?: string;
  botSlug?: string;
  contextualFollowupOfRunId?: string | null;
};

type NewRunsOptions = {
  database: Database;
  finder: RunFinder;
  shellEnvs: ShellEnvs;
  insertAttachmentRows: InsertAttachmentRows;
};

/** Writes runs of every kind, each once for the request that made it. Callers hold the transaction. */
export class NewRuns {
  readonly #options: NewRunsOptions;

  constructor(options: NewRunsOptions) {
    this.#options = options;
  }

  /** Writes a new run with its files, submitted now. */
  add(run: NewRun, attachments: readonly StagedAttachment[] = []): Run {
    const { database, finder, insertAttachmentRows, shellEnvs } = this.#options;
    const { id, intent, status } = run;
    const now = this.#now(run.threadId);
    const row = {
      id,
      thread_id: run.threadId,
      request_hash: run.requestHash,
      intent_json: canonicalJson(storedIntent(intent)),
      status,
      engine_id: intent.engineId ?? null,
      model: intent.model ?? null,
      mode: run.mode ?? intent.mode ?? null,
      // A bot's mode is part of its task, and nothing classifies it.
      mode_source: run.botSlug ? "user_picked" : (intent.modeSource ?? run.modeSource ?? null),
      prompt: intent.prompt,
      queue_intent: intent.queueIntent ?? null,
      submitted_at: now,
      started_at: status === "running" ? now : null,
      parent_run_id: run.parentRunId ?? null,
      purpose: run.kind,
      replaces: run.replaces ?? null,
      bot_slug: run.botSlug ?? null,
      contextual_followup_of_run_id: run.contextualFollowupOfRunId ?? null,
    };
    const columns = Object.keys(row);
    const values = columns.map((column) => `:${column}`);
    database.sqlite.prepare(`INSERT INTO runs (${columns.join(", ")}) VALUES (${values.join(", ")})`).run(row);
    // A bot's hidden thread in which the person goes on is theirs. The bot's own run is marked as such only after this.
    if (!run.parentRunId && !run.botSlug)
      database.sqlite
        .prepare("UPDATE threads SET agent_slug = NULL WHERE id = ? AND agent_slug IS NOT NULL")
        .run(run.threadId);
    insertAttachmentRows(database, id, attachments);
    shellEnvs.rememberShellEnv(id, intent.shellEnv);
    return finder.get(id);
  }

  /** Runs are told apart by their times, so a clock that was set back stands still until it is right again. */
  #now(threadId: string): string {
    const newest = this.#options.database.sqlite
      .prepare(
        `SELECT max(submitted_at, ifnull(started_at, '')) AS at FROM runs
         WHERE thread_id = ? ORDER BY submitted_at DESC, rowid DESC LIMIT 1`,
      )
      .get(threadId);
    return laterOf(new Date().toISOString(), newest ? (newest["at"] as string) : "");
  }

  /** The run that this very request made before, or null when its id is new. */
  findRepeated(runId: string, hash: string, intent: RunIntent): Run | null {
    const { database, finder, shellEnvs } = this.#options;
    const stored = database.sqlite.prepare("SELECT request_hash AS hash FROM runs WHERE id = ?").get(runId);
    if (!stored) return null;
    if (stored["hash"] !== hash) throw new IdempotencyConflict("This run id already belongs to a different request.");
    shellEnvs.rememberShellEnv(runId, intent.shellEnv);
    return finder.get(runId);
  }

  assertThread(threadId: string): { archivedAt: string | null } {
    const { sqlite } = this.#options.database;
    const thread = sqlite.prepare("SELECT archived_at AS archivedAt FROM threads WHERE id = ?").get(threadId);
    if (!thread) throw new Error("Thread not found.");
    return thread as { archivedAt: string | null };
  }

  assertThreadTakesPrompts(threadId: string): void {
    if (this.assertThread(threadId).archivedAt) throw new Error("This thread is archived. Restore it to continue.");
  }
}

export const laterOf = (one: string, other: string): string => (one > other ? one : other);

/** The request's hash, which covers the files as they were sent. */
export function hashWithFiles(request: object, attachments: readonly StagedAttachment[]): string {
  const digests = attachments.map(({ digest }) => digest);
  return requestHash(digests.length > 0 ? { ...request, attachments: digests } : request);
}
