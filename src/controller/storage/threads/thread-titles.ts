import { titleFromPrompt } from "#shared/product/thread-title.ts";
import type { Connection } from "../connection.ts";
import type { Database } from "../database.ts";
import { IS_MAIN_RUN } from "../runs/run-kinds.ts";
import type { StarterChoices } from "./starter-choices.ts";
import type { Thread } from "./thread.ts";
import { changeThread } from "./thread.ts";
import { onOneLine } from "./titles.ts";

/** The condition on a row of `threads` that its title is still provisional. */
export const LACKS_TITLE = "title_source IS NULL AND starter_kind IS NULL";

/**
 * Who may name a thread. A provisional title gives way to the classifier's, that one to the working agent's, and each to
 * the person's, which only the person changes.
 */
export class ThreadTitles {
  readonly #sqlite: Connection;
  readonly #choices: StarterChoices;

  constructor({ database, choices }: { database: Database; choices: StarterChoices }) {
    this.#sqlite = database.sqlite;
    this.#choices = choices;
  }

  /** Names the thread as the person wants. A blank title gives it back the one that it would have without them. */
  rename(threadId: string, title: string): Thread {
    const given = onOneLine(title);
    if (given) return this.#setTitle(threadId, given, "user");
    const firstPrompt = this.#firstPrompt(threadId);
    if (firstPrompt === null && this.#choices.starterChoices(threadId)) return this.#setTitle(threadId, "", null);
    return this.#setTitle(threadId, titleFromPrompt(firstPrompt ?? ""), "classifier");
  }

  /** Names a thread that was made without a title after its first prompt. */
  nameUntitled(threadId: string, prompt: string): void {
    this.#sqlite
      .prepare("UPDATE threads SET title = ? WHERE id = ? AND title = '' AND title_source IS NULL")
      .run(titleFromPrompt(prompt), threadId);
  }

  /** Takes the classifier's title for a thread whose title is still provisional. */
  seedClassifiedTitle(threadId: string, title: string): boolean {
    const { changes } = this.#sqlite
      .prepare(
        `UPDATE threads SET title = ?, title_source = 'classifier', updated_at = ?
         WHERE id = ? AND ${LACKS_TITLE}`,
      )
      .run(title, new Date().toISOString(), threadId);
    return changes === 1;
  }

  /**
   * Takes a better title from the agent that works in the thread. It has to know the title that it replaces, its run
   * has to be the thread's newest main run, and the person must not have named the thread.
   */
  refineTitle({
    runId,
    threadId,
    title,
    expectedTitle,
  }: {
    runId: string;
    threadId: string;
    title: string;
    expectedTitle: string;
  }): boolean {
    if (title === expectedTitle) return false;
    const { changes } = this.#sqlite
      .prepare(
        `UPDATE threads SET title = :title, updated_at = :now
         WHERE id = :threadId AND title_source = 'classifier' AND title = :expectedTitle AND (:runId, 'running') = (
           SELECT id, status FROM runs WHERE thread_id = :threadId AND ${IS_MAIN_RUN}
           ORDER BY submitted_at DESC, rowid DESC LIMIT 1
         )`,
      )
      .run({ runId, threadId, title, expectedTitle, now: new Date().toISOString() });
    return changes === 1;
  }

  #setTitle(threadId: string, title: string, source: Thread["titleSource"]): Thread {
    const now = new Date().toISOString();
    return changeThread(this.#sqlite, threadId, "title = ?, title_source = ?, updated_at = ?", title, source, now);
  }

  #firstPrompt(threadId: string): string | null {
    const run = this.#sqlite
      .prepare(`SELECT prompt FROM runs WHERE thread_id = ? AND ${IS_MAIN_RUN} ORDER BY submitted_at, rowid LIMIT 1`)
      .get(threadId);
    return run ? (run["prompt"] as string) : null;
  }
}
