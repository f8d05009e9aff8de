import { z } from "zod";
import { type RunStatus, runStatusSchema } from "#ipc/runs.ts";
import { deliveredRepoSchema, type LocalThreadSummary, threadGoesOnSchema } from "#ipc/threads.ts";
import { uuidSchema } from "#shared/ids.ts";
import { attentionNeedSchema } from "#shared/product/conversation.ts";
import { workspacePlaceSchema } from "#shared/product/workspace-place.ts";
import type { WorkerProject } from "./project-records.ts";

export const workerRun = z.object({ id: uuidSchema, status: runStatusSchema });

/** A thread as the controller lists it. */
export const workerThread = z.object({
  id: uuidSchema,
  projectId: uuidSchema,
  title: z.string(),
  modeSetting: z.string().nullable(),
  createdAt: z.string(),
  updatedAt: z.string(),
  archivedAt: z.string().nullable(),
  latestRun: workerRun
    .extend({
      prompt: z.string(),
      error: z.string().nullable(),
      isMergedSince: z.boolean().optional(),
      attention: attentionNeedSchema.nullable(),
      attentionSummary: z.string().nullable().optional(),
      pendingAsk: z.enum(["question", "permission"]).nullable().default(null),
      pendingAskRunId: uuidSchema.nullable().default(null),
    })
    .nullable()
    .default(null),
  hasRecap: z.boolean().optional(),
  isUncommitted: z.boolean().optional(),
  isUnapplied: z.boolean().optional(),
  delivered: z.array(deliveredRepoSchema).optional(),
  liveRunCount: z.int().min(0).optional(),
  goesOn: threadGoesOnSchema.nullable().optional(),
  starredAt: z.string().nullable().optional(),
  pinnedAt: z.string().nullable().optional(),
  place: workspacePlaceSchema.optional(),
  startDir: z.string().optional(),
});
export type WorkerThread = z.infer<typeof workerThread>;

/** A thread as a window lists it. The projects include removed ones, after which their threads are still named. */
export function summarize(thread: WorkerThread, projects: ReadonlyMap<string, WorkerProject>): LocalThreadSummary {
  const { starredAt, pinnedAt, place, startDir, ...shown } = thread;
  const project = projects.get(thread.projectId);
  return {
    ...shown,
    projectName: project?.name ?? "Folder",
    projectSlug: project?.slug ?? "folder",
    isStarred: Boolean(starredAt),
    isPinned: Boolean(pinnedAt),
    ...(place && { place }),
    ...(startDir && { startDir }),
  };
}

/** A run's status as the window that submitted it reads it. A run that is over by now is for the thread to show. */
export function submissionStatus(status: RunStatus): "queued" | "streaming" | "preparing" {
  if (status === "queued") return "queued";
  return status === "running" ? "streaming" : "preparing";
}
