/*
 * Describes projects as the controller sends them and turns them into the shapes for windows.
 * Records have to be parsed first, which fills in defaults, because the converters check nothing
 * themselves.
 */
import { z } from "zod";
import type { LocalProject, ProjectDetails } from "#ipc/projects.ts";
import { uuidSchema } from "#shared/ids.ts";

/** A project as the controller keeps it. */
export const workerProject = z.object({
  id: uuidSchema,
  name: z.string(),
  slug: z.string(),
  grant: z.object({
    kind: z.enum(["folder", "git", "git-remote"]),
    hostPath: z.string(),
    remoteHost: z.string().nullable(),
    includeUntracked: z.boolean().default(true),
  }),
  removedAt: z.string().nullable().default(null),
  isDefault: z.boolean().default(false),
});
export type WorkerProject = z.infer<typeof workerProject>;

/**
 * `folder` carries a message in every state but `available`, so `state` must be tested before
 * reading it.
 */
export const workerProjectDetails = workerProject.extend({
  createdAt: z.string(),
  threadCount: z.int().min(0),
  lastUsedAt: z.string().nullable(),
  liveRunCount: z.int().min(0),
  folder: z.discriminatedUnion("state", [
    z.object({ state: z.literal("available") }),
    z.object({ state: z.enum(["missing", "replaced", "restored", "unreadable"]), message: z.string() }),
  ]),
});

/**
 * Flattens the grant, and drops `removedAt`; filter out removed projects beforehand.
 */
export function toProject({ id, name, slug, grant, isDefault }: WorkerProject): LocalProject {
  return { id, name, slug, path: grant.hostPath, kind: grant.kind, remoteHost: grant.remoteHost, isDefault };
}

export function toProjectDetails(details: z.infer<typeof workerProjectDetails>, home: string): ProjectDetails {
  const { grant, createdAt, lastUsedAt, threadCount, liveRunCount, folder } = details;
  return {
    ...toProject(details),
    displayPath: displayPath(grant.hostPath, home),
    includeUntracked: grant.includeUntracked,
    untrackedApplicable: grant.kind !== "folder",
    addedAt: createdAt,
    lastUsedAt,
    threadCount,
    liveRunCount,
    folder,
  };
}

/** The path with the home folder shown as "~". */
export function displayPath(path: string, home: string): string {
  // An empty home would match every absolute path.
  if (home === "" || home === "/") return path;
  // The slash keeps siblings apart: with home `/home/me`, `/home/me/app` becomes `~/app`, while
  // `/home/meg` stays unchanged.
  return path === home || path.startsWith(`${home}/`) ? `~${path.slice(home.length)}` : path;
}
