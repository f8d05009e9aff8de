import type { PromptClassification } from "#lib/agent-runs/prompt-classifier/prompt-classification.ts";
import type { PriorMode } from "#lib/agent-runs/prompt-classifier/prompt-question.ts";
import type { Log } from "#lib/log.ts";
import { runModeSchema } from "#shared/product/conversation.ts";
import { inTime } from "#shared/waiting.ts";
import type { Database } from "../storage/database.ts";
import { askedOfRun } from "../storage/runs/asked-by-person.ts";
import type { Run } from "../storage/runs/run.ts";
import { IS_MAIN_RUN, LATEST_RUN } from "../storage/runs/run-kinds.ts";
import type { Runs } from "../storage/runs/runs.ts";
import { LACKS_TITLE } from "../storage/threads/thread-titles.ts";
import type { Threads } from "../storage/threads/threads.ts";
import type { ActivityHub } from "../streams/activity-hub.ts";
import type { LocalClassifier } from "./service.ts";

const MAX_RECOVERED = 20;
/** What the last controller left is among the latest runs, and each start would take longer if it read them all. */
const RECENT_RUNS = 1_000;
const RECOVERED_PROMPT_AGE_MS = 24 * 60 * 60 * 1_000;
const SETTLE_MS = 500;

type RunClassificationOptions = {
  classifier: Pick<LocalClassifier, "classifyPrompt" | "classifyResponse" | "closed">;
  database: Database;
  runs: Pick<Runs, "find" | "get" | "recordClassification" | "recordResponseClassification">;
  threads: Pick<Threads, "seedClassifiedTitle">;
  activity: Pick<ActivityHub, "change">;
  log: Log;
};

/**
 * Has the prompt that names a thread and the responses of its runs classified once, beside their work. Nobody waits for it
 * and nothing fails by it.
 */
export class RunClassification {
  readonly #options: RunClassificationOptions;
  readonly #tasks = new Set<Promise<unknown>>();
  readonly #responding = new Set<string>();

  constructor(options: RunClassificationOptions) {
    this.#options = options;
  }

  /**
   * Classifies the prompt of a run whose thread has no title of its own yet, also of a run that is stopped at once. Nothing
   * else reads what it costs to ask.
   */
  async prompt(run: Run): Promise<void> {
    if (run.classification !== null || this.#options.classifier.closed) return;
    await this.#track(`Could not store the classification of run ${run.id}.`, async () => {
      const { classifier } = this.#options;
      if (!this.#lacksTitle(run.threadId)) return;
      const classification = await classifier.classifyPrompt(run, this.#priorMode(run));
      // What no model had the time to answer is asked again after the next start.
      if (!classifier.closed) this.#keep(run, classification);
    });
  }

  #lacksTitle(threadId: string): boolean {
    const { sqlite } = this.#options.database;
    return sqlite.prepare(`SELECT 1 FROM threads WHERE id = ? AND ${LACKS_TITLE}`).get(threadId) !== undefined;
  }

  #keep({ id, threadId }: Run, classification: PromptClassification): void {
    const { activity, runs, threads } = this.#options;
    runs.recordClassification(id, classification);
    if (threads.seedClassifiedTitle(threadId, classification.title)) activity.change(threadId);
  }

  #priorMode({ id, threadId }: Run): PriorMode | undefined {
    const { sqlite } = this.#options.database;
    const earlier = sqlite
      .prepare(
        `SELECT mode FROM runs WHERE thread_id = :threadId AND ${IS_MAIN_RUN} AND mode IS NOT NULL
           AND (submitted_at, rowid) < (SELECT submitted_at, rowid FROM runs WHERE id = :id)
         ORDER BY submitted_at DESC, rowid DESC LIMIT 1`,
      )
      .get({ threadId, id });
    const mode = earlier?.["mode"];
    return mode === "asking" || mode === "implementing" ? mode : undefined;
  }

  /** Classifies the response of a run that is done. */
  async respond(runId: string, finalMessage: string | undefined): Promise<void> {
    const { activity, classifier, runs } = this.#options;
    if (!finalMessage?.trim() || this.#responding.has(runId) || classifier.closed) return;
    this.#responding.add(runId);
    await this.#track(`Could not classify the response of run ${runId}.`, async () => {
      try {
        const run = runs.find(runId);
        if (run?.status !== "done" || run.responseClassification !== null) return;
        const verdict = await classifier.classifyResponse(run, {
          response: finalMessage,
          userPrompt: askedOfRun(this.#options.database, run),
          mode: runModeSchema.safeParse(run.mode).data ?? "implementing",
          openPullRequests: this.#openPullRequests(run.threadId),
        });
        if (!classifier.closed && runs.recordResponseClassification(runId, verdict))
          activity.change(run.threadId, runId);
      } finally {
        this.#responding.delete(runId);
      }
    });
  }

  /** An answer that waits for a decision on one of them asks for no more once that was merged or closed. */
  #openPullRequests(threadId: string): { url: string }[] {
    return this.#options.database.sqlite
      .prepare("SELECT pr_url AS url FROM thread_prs WHERE thread_id = ? AND status = 'open' ORDER BY rowid")
      .all(threadId) as { url: string }[];
  }

  /**
   * Catches up on what the last controller had no time for: responses that still matter, and prompts of the last day.
   * One after another, for each may start a program.
   */
  async recover(finalMessage: (runId: string) => string | undefined): Promise<void> {
    const { classifier, log, runs } = this.#options;
    const attempt = async (what: string, runId: string, step: () => Promise<void>) => {
      try {
        if (!classifier.closed) await step();
      } catch (error) {
        log(`Could not recover the ${what} classification of run ${runId}.`, error);
      }
    };
    const [responses, prompts] = [this.#unclassifiedResponses(), this.#unclassifiedPrompts()];
    for (const id of responses) await attempt("response", id, () => this.respond(id, finalMessage(id)));
    for (const id of prompts) await attempt("prompt", id, () => this.prompt(runs.get(id)));
  }

  /** Only a thread's latest run says what the thread wants of the person. */
  #unclassifiedResponses(): string[] {
    return this.#ids(
      `status = 'done' AND response_classification_json IS NULL AND parent_run_id IS NULL AND bot_slug IS NULL
         AND id = (SELECT id FROM runs AS latest WHERE thread_id = runs.thread_id AND ${IS_MAIN_RUN} ${LATEST_RUN})
       ORDER BY ended_at DESC, rowid DESC`,
    );
  }

  #unclassifiedPrompts(): string[] {
    const oldest = new Date(Date.now() - RECOVERED_PROMPT_AGE_MS).toISOString();
    return this.#ids(
      `classification_json IS NULL AND engine_dispatch_key IS NOT NULL AND parent_run_id IS NULL AND bot_slug IS NULL
         AND thread_id IN (SELECT id FROM threads WHERE ${LACKS_TITLE}) AND submitted_at >= ? ORDER BY submitted_at DESC, rowid DESC`,
      oldest,
    );
  }

  #ids(condition: string, ...values: string[]): string[] {
    return this.#options.database.sqlite
      .prepare(`SELECT id FROM runs
         WHERE rowid > (SELECT max(rowid) FROM runs) - ${RECENT_RUNS} AND ${condition} LIMIT ${MAX_RECOVERED}`)
      .all(...values)
      .map(({ id }) => id as string);
  }

  /** Never fails. */
  async #track(failure: string, work: () => Promise<void>): Promise<void> {
    const task = work().catch((error) => this.#options.log(failure, error));
    this.#tasks.add(task);
    await task;
    this.#tasks.delete(task);
  }

  /** Waits a while for what is still to be stored. */
  async settle(timeoutMs: number = SETTLE_MS): Promise<void> {
    await inTime(Promise.allSettled(this.#tasks), timeoutMs, () => {});
  }
}
