import type { RunIntent } from "#ipc/runs.ts";
import type { Connection } from "../connection.ts";
import type { Database } from "../database.ts";
import type { AcceptedRun, NewRuns } from "./new-runs.ts";
import { hashWithFiles } from "./new-runs.ts";
import { storedIntent } from "./run.ts";
import type { RunFinder } from "./run-finder.ts";
import type { StagedAttachment } from "./staged-attachment.ts";

/** Accepts the prompts of a thread: the person's, and those that the system writes. Callers hold the transaction. */
export class PromptRuns {
  readonly #sqlite: Connection;
  readonly #finder: RunFinder;
  readonly #newRuns: NewRuns;

  constructor({ database, finder, newRuns }: { database: Database; finder: RunFinder; newRuns: NewRuns }) {
    this.#sqlite = database.sqlite;
    this.#finder = finder;
    this.#newRuns = newRuns;
  }

  /** Accepts a main run, or finds the one that the same request made before. The caller has checked the intent. */
  insert(
    runId: string,
    threadId: string,
    intent: RunIntent,
    attachments: readonly StagedAttachment[] = [],
  ): AcceptedRun {
    const newRuns = this.#newRuns;
    const hash = hashWithFiles({ threadId, intent: storedIntent(intent) }, attachments);
    const earlier = newRuns.findRepeated(runId, hash, intent);
    if (earlier) return { run: earlier, replay: true };
    newRuns.assertThreadTakesPrompts(threadId);

    const status = this.#finder.hasActive(threadId) ? "queued" : "preparing";
    const run = newRuns.add({ id: runId, threadId, requestHash: hash, intent, status }, attachments);
    this.#sqlite.prepare("UPDATE threads SET updated_at = ? WHERE id = ?").run(run.submittedAt, threadId);
    return { run, replay: false };
  }

  /** `insert` for a prompt that the system wrote. */
  insertAutomation(runId: string, threadId: string, intent: RunIntent): AcceptedRun {
    const accepted = this.insert(runId, threadId, intent);
    if (accepted.replay) return accepted;
    this.#sqlite.prepare("UPDATE runs SET prompt_origin = 'automation' WHERE id = ?").run(runId);
    return { run: this.#finder.get(runId), replay: false };
  }
}
