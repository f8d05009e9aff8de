import type { RunAttachments } from "../storage/attachments.ts";
import type { StagedAttachment } from "../storage/runs/staged-attachment.ts";

/**
 * Writes the files of a prompt, then stores the run that they belong to. They go again unless `store` makes a new run of
 * them: a refusal leaves nothing behind, and a repeated request's run has its files already.
 */
export async function withAttachments<Stored extends { replay: boolean }>(
  attachments: Pick<RunAttachments, "stage" | "discard">,
  runId: string,
  raw: unknown,
  store: (staged: StagedAttachment[]) => Stored,
): Promise<Stored> {
  const staged = await attachments.stage(runId, raw);
  let isKept = false;
  try {
    const stored = store(staged);
    isKept = !stored.replay;
    return stored;
  } finally {
    // What cannot be removed now goes at the next start; the outcome stands either way.
    if (!isKept) await attachments.discard(runId, staged).catch(() => {});
  }
}
