import type { RunIntent } from "#ipc/runs.ts";
import { decideRunMode } from "#lib/agent-runs/mode-resolution.ts";
import type { ThreadRunSettings } from "#shared/product/run-settings.ts";
import { parseThreadRunSettings } from "#shared/product/run-settings.ts";
import type { Connection } from "../connection.ts";
import type { Database } from "../database.ts";
import type { AcceptedRun, NewRuns, RunPurpose } from "./new-runs.ts";
import { hashWithFiles } from "./new-runs.ts";
import { storedIntent } from "./run.ts";
import type { RunFinder } from "./run-finder.ts";
import type { StagedAttachment } from "./staged-attachment.ts";

/** The artifact in which a run keeps the run settings that its thread had when it took the prompt. */
const RUN_SETTINGS = "run.settings";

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

  /**
   * Accepts a main run, or finds the one that the same request made before. The caller has checked the intent. The run
   * keeps what the thread is set to now: while it waits, the person may choose otherwise for their next prompt.
   */
  insert(
    runId: string,
    threadId: string,
    intent: RunIntent,
    attachments: readonly StagedAttachment[] = [],
    purpose: RunPurpose = { kind: "prompt" },
  ): AcceptedRun {
    const newRuns = this.#newRuns;
    const hash = hashWithFiles({ threadId, intent: storedIntent(intent) }, attachments);
    const earlier = newRuns.findRepeated(runId, hash, intent);
    if (earlier) return { run: earlier, replay: true };
    newRuns.assertThreadTakesPrompts(threadId);

    const status = this.#finder.hasActive(threadId) ? "queued" : "preparing";
    const thread = this.#sqlite
      .prepare("SELECT mode_setting, run_settings_json FROM threads WHERE id = ?")
      .get(threadId)!;
    const decided = decideRunMode(intent.mode, thread["mode_setting"] as string | null);
    const asked = { id: runId, threadId, requestHash: hash, intent, status } as const;
    const run = newRuns.add({ ...asked, ...decided, ...purpose }, attachments);
    this.#sqlite.prepare("UPDATE threads SET updated_at = ? WHERE id = ?").run(run.submittedAt, threadId);
    this.#sqlite
      .prepare("INSERT INTO run_artifacts (run_id, kind, payload_json, updated_at) VALUES (?, ?, ?, ?)")
      .run(runId, RUN_SETTINGS, thread["run_settings_json"] ?? "null", run.submittedAt);
    return { run, replay: false };
  }

  /** The run settings that the prompt was accepted with. Undefined for a run that an earlier version accepted. */
  runSettingsOf(runId: string): ThreadRunSettings | null | undefined {
    const kept = this.#sqlite
      .prepare("SELECT payload_json FROM run_artifacts WHERE run_id = ? AND kind = ?")
      .get(runId, RUN_SETTINGS);
    return kept && parseThreadRunSettings(JSON.parse(kept["payload_json"] as string));
  }

  /** `insert` for a prompt that the system wrote. */
  insertAutomation(runId: string, threadId: string, intent: RunIntent, purpose: RunPurpose): AcceptedRun {
    const accepted = this.insert(runId, threadId, intent, [], purpose);
    if (accepted.replay) return accepted;
    this.#sqlite.prepare("UPDATE runs SET prompt_origin = 'automation' WHERE id = ?").run(runId);
    return { run: this.#finder.get(runId), replay: false };
  }
}
