import { z } from "zod";
import { uuidSchema } from "#shared/ids.ts";
import { noReply, noRequest, operation } from "./envelope.ts";

export const LOCAL_PROJECT_NAME_MAX = 120;

const count = z.int().min(0);
const projectName = z.string().trim().min(1).max(LOCAL_PROJECT_NAME_MAX);
const project = z.strictObject({ projectId: uuidSchema });
/** Null and absent both mean the branch that each repository has checked out. */
export const baseBranchSchema = z.string().trim().min(1).max(255).nullable().optional();

/**
 * A folder that the person chose. A window names it by the id alone, which main issues and keeps for a while: no path
 * from a window ever reaches the controller.
 */
export const folderSelectionSchema = z.strictObject({ selectionId: uuidSchema, path: z.string(), name: z.string() });
export type FolderSelection = z.infer<typeof folderSelectionSchema>;

/** A project as a window sees it. */
export const localProjectSchema = z.strictObject({
  id: uuidSchema,
  name: z.string(),
  slug: z.string(),
  path: z.string(),
  /** "git-remote" is a checkout whose `origin` names a host. */
  kind: z.enum(["folder", "git", "git-remote"]),
  remoteHost: z.string().nullable(),
  isDefault: z.boolean(),
});
export type LocalProject = z.infer<typeof localProjectSchema>;

export const chosenProjectSchema = localProjectSchema.extend({ includeUntracked: z.boolean() });
export type ChosenProject = z.infer<typeof chosenProjectSchema>;

export const envFileStatusSchema = z.enum(["untracked", "ignored"]);

const folderRepoSchema = z.strictObject({
  name: z.string(),
  /** Relative to the root; empty for the root itself. */
  dir: z.string(),
  kind: z.enum(["git", "folder"]),
  writable: z.boolean(),
  branch: z.string().nullable(),
  remoteHost: z.string().nullable(),
  trackedCount: count,
  untrackedCount: count,
  /** The first paths of the `untrackedCount`, sorted. */
  untracked: z.array(z.string()),
  untrackedTruncated: z.boolean(),
});
export type FolderRepo = z.infer<typeof folderRepoSchema>;

/** What a folder holds and what a thread's copy would take of it, shown before the person grants it. */
export const folderPreflightSchema = folderSelectionSchema.extend({
  layout: z.strictObject({
    /** The two "multi" layouts hold first-level repositories: in a git checkout, or in a plain folder. */
    kind: z.enum(["single", "multi-context", "multi-flat", "folder"]),
    repos: z.array(folderRepoSchema),
  }),
  /** Small local files that git does not track and a thread's copy gets all the same. */
  envFiles: z.array(z.strictObject({ path: z.string(), status: envFileStatusSchema, size: count })),
  envFilesTruncated: z.boolean(),
  projectId: uuidSchema.nullable(),
  /** Present when the folder is a project already, shown or removed: choosing it opens that one with its threads. */
  reopeningProject: z.strictObject({ id: uuidSchema, name: z.string(), includeUntracked: z.boolean() }).optional(),
});
export type FolderPreflight = z.infer<typeof folderPreflightSchema>;

const decimal = z.string().regex(/^\d+$/);

/** The preflight as the controller answers it to main, which keeps the folder's identity to itself. */
export const folderPreflightRawSchema = folderPreflightSchema.omit({ selectionId: true, path: true }).extend({
  root: z.string(),
  identity: z.strictObject({ device: decimal, inode: decimal }).optional(),
});
export type FolderPreflightRaw = z.infer<typeof folderPreflightRawSchema>;

export const projectDetailsSchema = localProjectSchema.extend({
  /** The path with the home folder shown as "~". */
  displayPath: z.string(),
  includeUntracked: z.boolean(),
  /** False for a plain folder, of which every file is copied. */
  untrackedApplicable: z.boolean(),
  addedAt: z.string(),
  lastUsedAt: z.string().nullable(),
  threadCount: count,
  liveRunCount: count,
  folder: z.discriminatedUnion("state", [
    z.strictObject({ state: z.literal("available") }),
    z.strictObject({
      /** "restored" is one that stands where that of a project from a backup stood, until the person says that it is it. */
      state: z.enum(["missing", "replaced", "restored", "unreadable"]),
      message: z.string().max(1_000),
    }),
  ]),
});
export type ProjectDetails = z.infer<typeof projectDetailsSchema>;

const appsYamlPath = z.string().max(1_024);
const appsYamlMessage = z.string().max(4_096);
/** The files in the folder that do not count, because another environment was made the project's default. */
const overruled = appsYamlPath.optional();

/** What a project's apps file declares, or why it declares nothing. */
export const projectAppsYamlSchema = z.discriminatedUnion("state", [
  z.strictObject({
    state: z.literal("found"),
    path: appsYamlPath,
    apps: z.array(z.strictObject({ name: z.string().max(200), port: z.int().min(1).max(65_535).nullable() })).max(200),
    services: z.array(z.string().max(200)).max(200),
    overruled,
  }),
  z.strictObject({ state: z.literal("none"), message: appsYamlMessage }),
  z.strictObject({
    state: z.enum(["invalid", "unreadable"]),
    path: appsYamlPath.nullable(),
    message: appsYamlMessage,
    overruled,
  }),
]);
export type ProjectAppsYaml = z.infer<typeof projectAppsYamlSchema>;

export const projectBranchesSchema = z.strictObject({
  repos: z.array(
    z.strictObject({
      /** The repository's folder, "." for the root. */
      repoId: z.string(),
      fullName: z.string(),
      defaultBranch: z.string().nullable(),
      branches: z.array(z.string()),
      /** Why its branches could not be listed. */
      error: z.string().nullable(),
    }),
  ),
  /** The branches that most repositories share come first. */
  branches: z.array(z.strictObject({ name: z.string(), repoCount: count })),
  suggested: z.string().nullable(),
});
export type ProjectBranches = z.infer<typeof projectBranchesSchema>;

const syncRepo = { dir: z.string().max(1_024), name: z.string().max(1_024) };
const syncBranch = z.string().max(255);
const syncUpstream = z.string().max(512);

/** Where a repository stands against its remote, on the branch that a new thread's copy would take. */
export const folderSyncRepoSchema = z.strictObject({
  ...syncRepo,
  branch: syncBranch.nullable(),
  checkedOut: z.boolean(),
  upstream: syncUpstream.nullable(),
  ahead: count,
  behind: count,
  state: z.enum(["up-to-date", "behind", "diverged", "ahead", "finished", "local-only", "detached"]),
  finished: z
    .strictObject({ reason: z.enum(["merged", "deleted"]), defaultBranch: syncBranch, behind: count })
    .nullable(),
  /** The folder's own changes, which come along with a branch that is behind or diverged. */
  uncommitted: z.strictObject({ count: z.int().min(1), paths: z.array(z.string().max(1_024)).max(20) }).nullable(),
});
export type FolderSyncRepo = z.infer<typeof folderSyncRepoSchema>;

export const folderSyncSchema = z.strictObject({
  repos: z.array(folderSyncRepoSchema),
  /** Why the last fetch failed; the repositories then show what was fetched before. */
  fetchError: z.string().max(2_000).nullable(),
});
export type FolderSync = z.infer<typeof folderSyncSchema>;

export const folderPullSchema = z.strictObject({
  repos: z.array(
    z.discriminatedUnion("status", [
      z.strictObject({
        status: z.literal("pulled"),
        ...syncRepo,
        branch: syncBranch,
        upstream: syncUpstream,
        count,
        sha: z.string().max(64),
      }),
      z.strictObject({ status: z.enum(["up-to-date", "skipped"]), ...syncRepo }),
      z.strictObject({ status: z.literal("refused"), ...syncRepo, message: z.string().max(4_096) }),
    ]),
  ),
});
export type FolderPull = z.infer<typeof folderPullSchema>;

export const MAX_COMMAND_FILES = 200;

/** A prompt that a repository keeps as a file, for an agent to follow. */
export const commandFileSchema = z.strictObject({
  /** By which the person calls it, with ":" after each folder. */
  name: z.string().max(1_024),
  description: z.string().max(300),
  /** Within the repository. */
  path: z.string().max(1_024),
  repository: z.string().max(1_024),
});
export type CommandFile = z.infer<typeof commandFileSchema>;

export const projects = {
  "projects.pick": operation(noRequest, folderSelectionSchema.nullable()),
  "projects.choose": operation(
    z.strictObject({ selectionId: uuidSchema, includeUntracked: z.boolean(), name: projectName.optional() }),
    chosenProjectSchema,
  ),
  "projects.inspect": operation(z.union([z.strictObject({ selectionId: uuidSchema }), project]), folderPreflightSchema),
  /** Null means the folder that stands where that of a restored project stood. */
  "projects.reconnect": operation(project.extend({ selectionId: uuidSchema.nullable() }), localProjectSchema),
  "projects.branches": operation(project, projectBranchesSchema),
  "projects.syncStatus": operation(
    project.extend({ baseBranch: baseBranchSchema, fetch: z.boolean().optional() }),
    folderSyncSchema,
  ),
  "projects.pull": operation(project.extend({ baseBranch: baseBranchSchema }), folderPullSchema),
  "projects.list": operation(noRequest, z.array(localProjectSchema)),
  "projects.details": operation(noRequest, z.strictObject({ projects: z.array(projectDetailsSchema) })),
  "projects.appsYaml": operation(project, projectAppsYamlSchema),
  "projects.useAppsYaml": operation(project, projectAppsYamlSchema),
  /** Of a thread: those in its copy, or in the project's folder while it has none. */
  "projects.commands": operation(
    z.union([project, z.strictObject({ threadId: uuidSchema })]),
    z.array(commandFileSchema).max(MAX_COMMAND_FILES),
  ),
  "projects.rename": operation(project.extend({ name: projectName }), localProjectSchema),
  "projects.setDefault": operation(project, localProjectSchema),
  "projects.setIncludeUntracked": operation(
    project.extend({ includeUntracked: z.boolean() }),
    z.strictObject({ includeUntracked: z.boolean() }),
  ),
  "projects.remove": operation(project, z.strictObject({ removed: z.boolean(), threadCount: count })),
  "projects.reveal": operation(project, noReply),
};
