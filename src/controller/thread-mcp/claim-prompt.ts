import { isEmbeddableImageMediaType, type ModelAttachment } from "#lib/agent-engines/history/attachment-text.ts";
import type { Log } from "#lib/log.ts";
import type { RunAttachments } from "../storage/attachments.ts";
import type { Run } from "../storage/runs/run.ts";
import type { Runs } from "../storage/runs/runs.ts";

export type SteeringPrompt = { runId: string; prompt: string; attachments?: ModelAttachment[] };
export type ClaimPrompt = (run: Run, supportsImages: boolean) => Promise<SteeringPrompt | null>;

type ClaimPromptOptions = {
  runs: Pick<Runs, "claimCurrentWork" | "currentWorkHead">;
  attachments: Pick<RunAttachments, "forRun">;
  changed(threadId: string, runId: string): void;
  log: Log;
};

/** Gives a working run the prompt that the person sent it meanwhile. One that it can't have runs as its own turn. */
export function claimSteeringPrompt({ runs, attachments, changed, log }: ClaimPromptOptions): ClaimPrompt {
  return async ({ id, threadId }, supportsImages) => {
    try {
      const head = runs.currentWorkHead(id, supportsImages);
      if (!head) return null;
      const { runId, prompt, hasAttachments } = head;
      // Before the claim, which could not be taken back when they can't be read.
      const files = hasAttachments ? await attachments.forRun(runId) : [];
      // A picture that could not be turned into one that models read is told of in a turn of its own.
      if (!files.every(({ mediaType }) => isEmbeddableImageMediaType(mediaType))) return null;
      if (!runs.claimCurrentWork(id, runId, supportsImages)) return null;
      changed(threadId, runId);
      return { runId, prompt, ...(files.length > 0 && { attachments: files }) };
    } catch (error) {
      log(`Could not claim a steering prompt for run ${id}; it stays queued and runs as its own turn.`, error);
      return null;
    }
  };
}
