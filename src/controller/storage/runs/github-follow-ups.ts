import type { RunIntent } from "#ipc/runs.ts";
import type { Connection } from "../connection.ts";
import type { Database } from "../database.ts";
import { changeIntent, IS_FREE } from "./prompt-queue.ts";
import type { PromptRuns } from "./prompt-runs.ts";
import type { Run } from "./run.ts";
import type { RunFinder } from "./run-finder.ts";
import { IS_MAIN_RUN } from "./run-kinds.ts";
import { selectRuns } from "./run-rows.ts";

/** What a pull request follow-up asks for, and the GitHub event behind it. */
export type GithubFollowUp = { prompt: string; githubContext: unknown };

type GithubFollowUpsOptions = { database: Database; finder: RunFinder; prompts: PromptRuns };

/** The prompts that answer what happens to a thread's pull requests. */
export class GithubFollowUps {
  readonly #options: GithubFollowUpsOptions;
  readonly #sqlite: Connection;

  constructor(options: GithubFollowUpsOptions) {
    this.#options = options;
    this.#sqlite = options.database.sqlite;
  }

  /** Accepts the prompt for an event. The caller holds the transaction and gives a fresh id. */
  insertGithubFollowUp(runId: string, threadId: string, intent: RunIntent, githubContext: unknown): Run {
    const { finder, prompts } = this.#options;
    prompts.insertAutomation(runId, threadId, intent, { kind: "github-answer" });
    this.saveGithubContext(runId, githubContext);
    return finder.get(runId);
  }

  /**
   * Lets new pull request activity join the thread's newest follow-up that still waits, and gives that run. Null when
   * there is none or `fold` declines.
   */
  foldIntoQueuedGithubFollowUp(
    threadId: string,
    fold: (waiting: GithubFollowUp) => GithubFollowUp | null,
  ): string | null {
    return this.#options.database.transaction(() => {
      const waiting = this.queuedGithubFollowUp(threadId);
      const folded = waiting && fold({ prompt: waiting.intent.prompt, githubContext: waiting.githubContext });
      if (!folded) return null;
      changeIntent(this.#sqlite, waiting, { prompt: folded.prompt });
      this.saveGithubContext(waiting.id, folded.githubContext);
      return waiting.id;
    });
  }

  /** The thread's newest follow-up that still waits, and that the person does not edit. */
  queuedGithubFollowUp(threadId: string): Run | undefined {
    return selectRuns(
      this.#sqlite,
      `thread_id = ? AND status = 'queued' AND ${IS_MAIN_RUN} AND prompt_origin = 'automation'
         AND github_context_json IS NOT NULL AND mode = 'implementing' AND ${IS_FREE}`,
      threadId,
      new Date().toISOString(),
    ).at(-1);
  }

  saveGithubContext(runId: string, githubContext: unknown): void {
    this.#sqlite
      .prepare("UPDATE runs SET github_context_json = ? WHERE id = ?")
      .run(JSON.stringify(githubContext), runId);
  }
}
