import type { Log } from "#lib/log.ts";
import type { QueueIntent } from "#shared/product/conversation.ts";
import type { RunAttachments } from "../../storage/attachments.ts";
import { NOT_THERE_TO_DELETE, QueuedPromptRefused } from "../../storage/runs/prompt-queue.ts";
import type { Runs } from "../../storage/runs/runs.ts";

type QueuedPromptsOptions = {
  runs: Runs;
  attachments: Pick<RunAttachments, "discard">;
  /** Whoever shows the thread should look again. */
  changed(threadId: string): void;
  /** Starts what the thread can go on with. */
  kick(threadId: string): void;
  /** Stops a run, in whatever state it is. */
  cancel(runId: string): Promise<unknown>;
  /** Tells the run at work that it can take prompts now. */
  signalWaiting(threadId: string): void;
  log: Log;
};

/** What the person does with prompts that wait. One that they hold to edit does not start meanwhile. */
export class QueuedPrompts {
  readonly #options: QueuedPromptsOptions;

  constructor(options: QueuedPromptsOptions) {
    this.#options = options;
  }

  hold(runId: string): { holdToken: string; prompt: string; queueIntent: QueueIntent } {
    const { changed, runs } = this.#options;
    const held = runs.holdQueuedPrompt(runId);
    changed(runs.get(runId).threadId);
    return held;
  }

  renew(runId: string, holdToken: string): { ok: boolean } {
    return this.#options.runs.renewQueuedPromptHold(runId, holdToken);
  }

  release(runId: string, holdToken: string): { ok: boolean } {
    const threadId = this.#options.runs.releaseQueuedPrompt(runId, holdToken);
    if (threadId) this.#goOn(threadId);
    return { ok: threadId !== null };
  }

  /** Saves an edited prompt and ends its hold. */
  update(runId: string, holdToken: string, prompt: string): { ok: true } {
    return this.#goOn(this.#options.runs.updateQueuedPrompt(runId, holdToken, prompt));
  }

  move(runId: string, queueIntent: QueueIntent): { ok: true } {
    return this.#goOn(this.#options.runs.moveQueuedPrompt(runId, queueIntent));
  }

  /** Deletes a held prompt with its files. What the system itself had asked for is cancelled, so that whoever did hears of it. */
  async remove(runId: string, holdToken: string): Promise<{ ok: true }> {
    const { attachments, cancel, log, runs } = this.#options;
    if (runs.find(runId)?.promptOrigin === "automation") {
      if (!runs.releaseQueuedPrompt(runId, holdToken)) throw new QueuedPromptRefused(NOT_THERE_TO_DELETE);
      await cancel(runId);
      return { ok: true };
    }
    const { threadId, attachmentIds } = runs.deleteQueuedPrompt(runId, holdToken);
    this.#goOn(threadId);
    try {
      await attachments.discard(
        runId,
        attachmentIds.map((id) => ({ id })),
      );
    } catch (error) {
      log(`Could not remove the files of deleted prompt ${runId}.`, error);
    }
    return { ok: true };
  }

  #goOn(threadId: string): { ok: true } {
    const { changed, kick, signalWaiting } = this.#options;
    changed(threadId);
    kick(threadId);
    signalWaiting(threadId);
    return { ok: true };
  }
}
