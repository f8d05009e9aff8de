import { access } from "node:fs/promises";
import { join } from "node:path";
import { liesInWorkspace, workspaceAttachmentRelativePath } from "#lib/agent-engines/history/attachment-text.ts";
import type { HistoryRun } from "#lib/agent-runs/history/select-runs.ts";

/**
 * The files of earlier prompts of which a run is told, but that its workspace lacks: the prompt's own run never began, or
 * the workspace is a new one.
 */
export async function missingFiles(
  root: string,
  prior: readonly Pick<HistoryRun, "id" | "attachments" | "injected">[],
): Promise<{ path: string; url: string }[]> {
  const prompts = prior.flatMap(({ id, attachments = [], injected = [] }) => [{ runId: id, attachments }, ...injected]);
  const files = prompts.flatMap(({ runId, attachments }) =>
    attachments
      .map((file, index) => ({ file, path: workspaceAttachmentRelativePath(runId, index, file.filename) }))
      .filter(({ file }) => liesInWorkspace(file))
      .map(({ file, path }) => ({ path, url: file.url })),
  );
  const isMissing = await Promise.all(
    files.map(({ path }) =>
      access(join(root, path)).then(
        () => false,
        () => true,
      ),
    ),
  );
  return files.filter((_, at) => isMissing[at]);
}
