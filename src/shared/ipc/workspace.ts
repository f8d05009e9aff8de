import { z } from "zod";
import { uuidSchema } from "#shared/ids.ts";
import {
  MAX_WORKSPACE_BASE64_CHARS,
  WORKSPACE_MEDIA_FILE_LIMIT,
  WORKSPACE_TEXT_FILE_LIMIT,
} from "#shared/workspace/file-limits.ts";
import { WORKSPACE_FILE_EXTENSION_MAX } from "#shared/workspace/file-previews.ts";
import {
  WORKSPACE_PATH_MAX,
  workspaceFolderPathSchema,
  workspaceMutationPathSchema,
  workspacePathSchema,
} from "#shared/workspace/paths.ts";
import { operation } from "./envelope.ts";

/** How many items a reply carries at most. Whoever makes the reply cuts its lists to these and says so in it. */
export const WORKSPACE_LIST_LIMITS = {
  folderEntries: 5_000,
  searchEntries: 200,
  textMatches: 200,
  /** The changes of a thread, and so the entries of an apply plan. */
  changes: 2_000,
  leftOut: 100,
  directoryChanges: 5_000,
  conflicted: 5_000,
} as const;

/** The length of a directory diff that names none. */
export const DIRECTORY_DIFF_MAX_CHARS = 400_000;

const count = z.int().min(0);
const path = z.string().max(WORKSPACE_PATH_MAX);
/** An absolute path of this machine, or one inside a folder that no copy was made of. */
const machinePath = z.string().max(4_096);
const message = z.string().max(500);
/** The SHA-256 of a file's bytes: equal versions mean equal bytes. */
const version = z.string().length(64);

/** A file, folder or link of the workspace. Links are never followed. */
export const fileEntrySchema = z.strictObject({
  path,
  name: z.string().max(255),
  kind: z.enum(["file", "dir", "symlink"]),
  size: count.optional(),
  /** The file of the workspace to which a link leads, in a folder's list. */
  target: path.optional(),
});
export type FileEntry = z.infer<typeof fileEntrySchema>;

export const changeStatusSchema = z.enum(["added", "modified", "deleted"]);
export type ChangeStatus = z.infer<typeof changeStatusSchema>;

export const fileChangeSchema = z.strictObject({ path, status: changeStatusSchema, size: count.optional() });
export type FileChange = z.infer<typeof fileChangeSchema>;

export const workspaceTextSearchResultSchema = z.discriminatedUnion("status", [
  z.strictObject({
    status: z.literal("ok"),
    matches: z
      .array(
        z.strictObject({
          path: z.string(),
          line: z.int().min(1),
          column: z.int().min(1),
          /** The line, or the part of it around the match. */
          excerpt: z.string(),
        }),
      )
      .max(WORKSPACE_LIST_LIMITS.textMatches),
    truncated: z.boolean(),
    engine: z.enum(["ripgrep", "fallback"]),
  }),
  z.strictObject({ status: z.enum(["not-materialized", "reviving"]) }),
]);
export type WorkspaceTextSearchResult = z.infer<typeof workspaceTextSearchResultSchema>;

export const directoryChangeSchema = z.strictObject({
  path: machinePath,
  status: changeStatusSchema,
  size: count.optional(),
  staged: z.boolean(),
});
export type DirectoryChange = z.infer<typeof directoryChangeSchema>;

const branch = z.string().max(1_024);

/** The folder of a thread that works in it, as its Git sees it. */
export const directoryThreadStatusSchema = z.strictObject({
  root: machinePath,
  /** Where the thread's tools start. */
  cwd: machinePath,
  /** Null when the folder is no Git repository. */
  git: z
    .strictObject({
      /** Null on a detached HEAD. */
      branch: branch.nullable(),
      /** Null before the first commit. */
      head: z.string().max(64).nullable(),
      upstream: z.strictObject({ name: branch, ahead: count, behind: count }).nullable(),
      files: z.array(directoryChangeSchema).max(WORKSPACE_LIST_LIMITS.directoryChanges),
      truncated: z.boolean(),
      conflicted: z.array(machinePath).max(WORKSPACE_LIST_LIMITS.conflicted),
    })
    .nullable(),
});
export type DirectoryThreadStatus = z.infer<typeof directoryThreadStatusSchema>;

export const directoryDiffReplySchema = z.discriminatedUnion("status", [
  z.strictObject({
    status: z.literal("ok"),
    patch: z.string(),
    /** The branch against its base, when nothing is uncommitted. */
    scope: z.discriminatedUnion("kind", [
      z.strictObject({ kind: z.literal("uncommitted") }),
      z.strictObject({ kind: z.literal("branch"), base: branch }),
    ]),
    truncated: z.boolean(),
  }),
  z.strictObject({ status: z.literal("none"), message: z.string().max(1_000) }),
]);
export type DirectoryDiffReply = z.infer<typeof directoryDiffReplySchema>;

/** Why a change of the copy stays in it, whether it is applied or committed. */
export const exclusionReasonSchema = z.enum([
  "tarn-scaffolding",
  "artifacts",
  "dependencies-or-git",
  "nested-repository",
  "ignored",
  "unportable-name",
  "symlink",
  "special-file",
  "folder-symlink",
  "folder-special-file",
]);
export type ExclusionReason = z.infer<typeof exclusionReasonSchema>;

/** What stands at a path. "blocked": a parent of it is no folder. */
const sideSchema = z.discriminatedUnion("state", [
  z.strictObject({ state: z.literal("file"), size: count, mode: z.int().min(0).max(0o777) }),
  z.strictObject({ state: z.enum(["absent", "directory", "blocked"]) }),
]);
export type ApplySide = z.infer<typeof sideSchema>;

export const applyActionSchema = z.enum(["create", "update", "delete"]);
export type ApplyAction = z.infer<typeof applyActionSchema>;

/** The SHA-256 of the copy's file; null for a deletion and for a file too large to hash. */
export const copyHashSchema = z
  .string()
  .regex(/^[0-9a-f]{64}$/)
  .nullable();

const change = { path, change: changeStatusSchema };

/** What applying the copy to its folder would do with one change. Only "clean" ones are ever written. */
export const applyPlanEntrySchema = z.discriminatedUnion("category", [
  z.strictObject({
    category: z.literal("clean"),
    ...change,
    action: applyActionSchema,
    copyHash: copyHashSchema,
  }),
  z.strictObject({ category: z.literal("already-applied"), ...change }),
  /** The folder changed too. */
  z.strictObject({
    category: z.literal("conflict"),
    ...change,
    reason: z.enum(["content", "mode", "folder-directory", "folder-blocked"]),
    hint: z.strictObject({
      base: sideSchema,
      folder: sideSchema,
      copy: sideSchema,
      /** Present when all three are texts. */
      lines: z.strictObject({ folderHunks: count, copyHunks: count, overlapping: z.boolean() }).optional(),
    }),
  }),
  z.strictObject({ category: z.literal("excluded"), ...change, reason: exclusionReasonSchema }),
  z.strictObject({ category: z.literal("folder-missing"), ...change }),
  z.strictObject({
    category: z.literal("unverified"),
    ...change,
    reason: z.enum(["too-large", "changing", "unreadable"]),
  }),
]);
export type ApplyPlanEntry = z.infer<typeof applyPlanEntrySchema>;

export const applyCountsSchema = z.strictObject({
  clean: count,
  alreadyApplied: count,
  conflict: count,
  excluded: count,
  folderMissing: count,
  unverified: count,
  total: count,
  /** Changes that were cut off the list. */
  unchecked: count,
  /** Files that the scan of the copy could not compare. */
  notCompared: count,
});
export type ApplyCounts = z.infer<typeof applyCountsSchema>;

export const workspaceApplyPlanSchema = z.discriminatedUnion("status", [
  z.strictObject({
    status: z.literal("ok"),
    folder: z.discriminatedUnion("state", [
      z.strictObject({ state: z.literal("available") }),
      z.strictObject({ state: z.enum(["missing", "replaced", "unreadable", "changing"]), message }),
    ]),
    /** A repository's HEAD moved since the copy was made. */
    headChanged: z.boolean(),
    entries: z.array(applyPlanEntrySchema).max(WORKSPACE_LIST_LIMITS.changes),
    counts: applyCountsSchema,
    truncated: z.boolean(),
  }),
  z.strictObject({ status: z.literal("not-materialized") }),
]);
export type WorkspaceApplyPlan = z.infer<typeof workspaceApplyPlanSchema>;

export const workspacePreviewReplySchema = z.discriminatedUnion("kind", [
  z.strictObject({
    kind: z.literal("ok"),
    base64: z.string().max(Math.ceil(WORKSPACE_MEDIA_FILE_LIMIT / 3) * 4),
    mime: z.string().max(100),
  }),
  z.strictObject({ kind: z.literal("not-found") }),
]);
export type WorkspacePreviewReply = z.infer<typeof workspacePreviewReplySchema>;

export const workspaceWriteInputSchema = z.strictObject({
  filePath: workspaceMutationPathSchema,
  /** Bounded loosely here: the limit counts bytes, and a text over it is answered, not refused. */
  content: z.string().max(2 * WORKSPACE_TEXT_FILE_LIMIT),
  /** The version that the editor loaded. */
  expectedVersion: version,
});
export type WorkspaceWriteInput = z.infer<typeof workspaceWriteInputSchema>;

export const workspaceWriteResultSchema = z.discriminatedUnion("kind", [
  z.strictObject({ kind: z.literal("ok"), size: count, version }),
  /** The file changed since it was loaded and was left alone: this is what it holds now. */
  z.strictObject({ kind: z.literal("conflict"), content: z.string(), size: count, version }),
  z.strictObject({ kind: z.literal("not-found") }),
  z.strictObject({ kind: z.literal("too-large"), size: count, limit: count }),
]);
export type WorkspaceWriteResult = z.infer<typeof workspaceWriteResultSchema>;

const entryChange = z.strictObject({
  action: z.enum(["create-file", "create-folder", "delete"]),
  path: workspaceMutationPathSchema,
});
const entryMove = z.strictObject({
  action: z.literal("rename"),
  path: workspaceMutationPathSchema,
  destination: workspaceMutationPathSchema,
});
export type WorkspaceEntryInput = z.infer<typeof entryChange> | z.infer<typeof entryMove>;

const mutationResults = [
  z.strictObject({ kind: z.enum(["ok", "exists", "not-found", "reviving"]) }),
  z.strictObject({ kind: z.enum(["unsupported", "unavailable"]), message }),
] as const;

export const workspaceEntryResultSchema = z.discriminatedUnion("kind", mutationResults);
export type WorkspaceEntryResult = z.infer<typeof workspaceEntryResultSchema>;

export const workspaceUploadInputSchema = z.strictObject({
  filePath: workspaceMutationPathSchema,
  base64: z.string().max(MAX_WORKSPACE_BASE64_CHARS),
});
export type WorkspaceUploadInput = z.infer<typeof workspaceUploadInputSchema>;

export const workspaceUploadResultSchema = z.discriminatedUnion("kind", [
  ...mutationResults,
  z.strictObject({ kind: z.literal("too-large"), limit: z.int().min(1) }),
]);
export type WorkspaceUploadResult = z.infer<typeof workspaceUploadResultSchema>;

export const workspaceListingSchema = z.discriminatedUnion("status", [
  z.strictObject({
    status: z.literal("ok"),
    entries: z.array(fileEntrySchema).max(WORKSPACE_LIST_LIMITS.folderEntries),
    truncated: z.boolean(),
  }),
  z.strictObject({ status: z.enum(["not-materialized", "not-found"]) }),
]);
export type WorkspaceListing = z.infer<typeof workspaceListingSchema>;

const ext = z.string().max(WORKSPACE_FILE_EXTENSION_MAX);

export const workspaceReadReplySchema = z.discriminatedUnion("kind", [
  z.strictObject({ kind: z.literal("text"), content: z.string(), size: count, ext, version }),
  z.strictObject({ kind: z.literal("binary"), size: count, ext, version }),
  z.strictObject({ kind: z.literal("too-large"), size: count, limit: count, ext }),
  z.strictObject({ kind: z.enum(["not-found", "not-materialized"]) }),
]);
export type WorkspaceReadReply = z.infer<typeof workspaceReadReplySchema>;

export const workspaceSearchReplySchema = z.discriminatedUnion("status", [
  z.strictObject({
    status: z.literal("ok"),
    entries: z.array(fileEntrySchema).max(WORKSPACE_LIST_LIMITS.searchEntries),
    truncated: z.boolean(),
    /** Not every entry was looked at. */
    scanLimitHit: z.boolean(),
  }),
  z.strictObject({ status: z.literal("not-materialized") }),
]);
export type WorkspaceSearchReply = z.infer<typeof workspaceSearchReplySchema>;

export const workspaceChangesReplySchema = z.discriminatedUnion("status", [
  z.strictObject({
    status: z.literal("ok"),
    files: z.array(fileChangeSchema).max(WORKSPACE_LIST_LIMITS.changes),
    counts: z.strictObject({ added: count, modified: count, deleted: count, total: count }),
    truncated: z.boolean(),
    /** Files too large to hash, taken as unchanged because their size is. */
    unverified: count,
    /** New files and folders that don't count, though the project's own ignore rules would take them in. */
    leftOut: z.array(path).max(WORKSPACE_LIST_LIMITS.leftOut).optional(),
    /** Names this state for who asks again. Absent where only a new list tells whether it still holds. */
    revision: z.string().optional(),
  }),
  z.strictObject({ status: z.literal("not-materialized") }),
  z.strictObject({ status: z.literal("unchanged") }),
]);
export type WorkspaceChangesReply = z.infer<typeof workspaceChangesReplySchema>;

export const workspaceFileDiffSchema = z.discriminatedUnion("kind", [
  z.strictObject({
    kind: z.literal("text"),
    status: changeStatusSchema,
    path: z.string(),
    oldContent: z.string().nullable(),
    newContent: z.string().nullable(),
    /** Present when the bytes are equal: what changed is the permission bits, or file or link. */
    change: z.enum(["mode", "type"]).optional(),
  }),
  z.strictObject({ kind: z.enum(["binary", "too-large"]), status: changeStatusSchema, path: z.string() }),
  z.strictObject({ kind: z.enum(["not-found", "not-materialized"]) }),
]);
export type WorkspaceFileDiff = z.infer<typeof workspaceFileDiffSchema>;

const thread = z.strictObject({ threadId: uuidSchema });
const file = thread.extend({ filePath: workspacePathSchema });

export const workspace = {
  "workspace.directoryStatus": operation(thread, directoryThreadStatusSchema),
  "workspace.directoryDiff": operation(
    thread.extend({ path: workspacePathSchema.optional(), maxChars: z.int().min(1_000).max(2_000_000).optional() }),
    directoryDiffReplySchema,
  ),
  "workspace.previewFile": operation(file, workspacePreviewReplySchema),
  "workspace.writeFile": operation(thread.extend(workspaceWriteInputSchema.shape), workspaceWriteResultSchema),
  "workspace.entryOperation": operation(
    z.discriminatedUnion("action", [thread.extend(entryChange.shape), thread.extend(entryMove.shape)]),
    workspaceEntryResultSchema,
  ),
  "workspace.uploadFile": operation(thread.extend(workspaceUploadInputSchema.shape), workspaceUploadResultSchema),
  "workspace.searchText": operation(
    thread.extend({ query: z.string().trim().min(1).max(500) }),
    workspaceTextSearchResultSchema,
  ),
  "workspace.listDir": operation(
    thread.extend({ dirPath: workspaceFolderPathSchema.default("") }),
    workspaceListingSchema,
  ),
  "workspace.readFile": operation(file, workspaceReadReplySchema),
  "workspace.search": operation(
    thread.extend({ query: z.string().trim().min(1).max(200), filesOnly: z.boolean().default(false) }),
    workspaceSearchReplySchema,
  ),
  "workspace.changes": operation(
    /** Whoever asks again and again names the revision that it knows, or "" without one. */
    thread.extend({ unless: z.string().optional() }),
    workspaceChangesReplySchema,
  ),
  "workspace.diffFile": operation(thread.extend({ path: workspacePathSchema }), workspaceFileDiffSchema),
  "workspace.applyPlan": operation(thread, workspaceApplyPlanSchema),
};
