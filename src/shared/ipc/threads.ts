import { z } from "zod";
import { uuidSchema } from "#shared/ids.ts";
import { attentionNeedSchema } from "#shared/product/conversation.ts";
import {
  localThreadSettingsSchema,
  localThreadSettingsTarget,
  localThreadSettingsView,
} from "#shared/product/delivery-settings.ts";
import { modelSelectionSchema } from "#shared/product/model-selection.ts";
import { runContextViewSchema } from "#shared/product/run-context.ts";
import { threadModeSettingSchema } from "#shared/product/thread-vocabulary.ts";
import { workspacePlaceSchema, workspaceStartDirSchema } from "#shared/product/workspace-place.ts";
import { pullRequestSchema } from "./delivery.ts";
import { noReply, operation } from "./envelope.ts";
import { baseBranchSchema } from "./projects.ts";
import { runIntentSchema, runSettingsSchema, runStatusSchema, sentAttachmentsSchema } from "./runs.ts";

export const starterProjectSchema = z.strictObject({ projectId: uuidSchema, baseBranch: baseBranchSchema });
export type StarterProject = z.infer<typeof starterProjectSchema>;

/** Whose commit a thread's copy starts from when the folder's branch and its remote have diverged. */
export const folderSourceChoiceSchema = z.enum(["folder", "origin"]);
export type FolderSourceChoice = z.infer<typeof folderSourceChoiceSchema>;

/** A thread made ahead of its first request, and the choices that its composer shows. */
export const sandboxStarterSchema = starterProjectSchema.extend({
  threadId: uuidSchema,
  modelSelection: modelSelectionSchema,
  modeSetting: threadModeSettingSchema,
  runSettings: runSettingsSchema.optional(),
  folderSource: folderSourceChoiceSchema.optional(),
});
export type SandboxStarter = z.infer<typeof sandboxStarterSchema>;

/** How far a thread's work in one repository has come. */
export const deliveredRepoSchema = z.strictObject({
  commitCount: z.int().min(0),
  filesChanged: z.int().min(0),
  additions: z.int().min(0),
  deletions: z.int().min(0),
  /** It was merged into the project without a pull request. */
  mergedToProject: z.boolean(),
  /** Commits came after what the pull request, or the merge, holds. */
  hasNewerCommits: z.boolean(),
  /** The open one, else the newest. */
  pullRequest: pullRequestSchema.pick({ status: true, number: true, url: true }).nullable(),
});
export type DeliveredRepo = z.infer<typeof deliveredRepoSchema>;

/**
 * What still happens in a thread by itself, its answer there or not: something works, a prompt waits to begin, or its
 * agent has itself woken later.
 */
export const threadGoesOnSchema = z.enum(["working", "queued", "later"]);
export type ThreadGoesOn = z.infer<typeof threadGoesOnSchema>;

/** A thread as lists show it. */
export const localThreadSummarySchema = z.strictObject({
  id: uuidSchema,
  projectId: uuidSchema,
  projectName: z.string(),
  projectSlug: z.string(),
  /** Empty while a thread that was made ahead has no request yet. */
  title: z.string(),
  modeSetting: z.string().nullable(),
  createdAt: z.string(),
  updatedAt: z.string(),
  archivedAt: z.string().nullable(),
  latestRun: z
    .strictObject({
      id: uuidSchema,
      status: runStatusSchema,
      prompt: z.string().nullable(),
      error: z.string().nullable(),
      /** The thread's work was merged after the run had failed. */
      isMergedSince: z.boolean().optional(),
      attention: attentionNeedSchema.nullable().optional(),
      /** What that is, in a few words. */
      attentionSummary: z.string().nullable().optional(),
      /** The run waits for an answer of the person. */
      pendingAsk: z.enum(["question", "permission"]).nullable().optional(),
      /** The run that asks, when a later prompt is queued behind it. */
      pendingAskRunId: uuidSchema.nullable().optional(),
    })
    .nullable(),
  hasRecap: z.boolean().optional(),
  /** Its copy held changes that no commit has, when somebody last looked. */
  isUncommitted: z.boolean().optional(),
  /** It held changes then that the person's folder, which has no repository, does not have yet. */
  isUnapplied: z.boolean().optional(),
  /** The repositories in which it has commits. */
  delivered: z.array(deliveredRepoSchema).optional(),
  /** The runs that archiving the thread would stop. */
  liveRunCount: z.int().min(0).optional(),
  /** Null when it is at rest. */
  goesOn: threadGoesOnSchema.nullable().optional(),
  isStarred: z.boolean().optional(),
  isPinned: z.boolean().optional(),
  place: workspacePlaceSchema.optional(),
  /** The folder under the project's folder where a directory thread works. */
  startDir: z.string().optional(),
});
export type LocalThreadSummary = z.infer<typeof localThreadSummarySchema>;

export const startReceiptSchema = z.strictObject({ threadId: uuidSchema, runId: uuidSchema });

/** What a run told about the thread's work so far. */
export const threadRecapSchema = z.strictObject({ id: uuidSchema, text: z.string().max(4_000), createdAt: z.string() });
export type ThreadRecap = z.infer<typeof threadRecapSchema>;

export const passageSearchSchema = z.strictObject({
  search: z.string().max(500),
  projectId: uuidSchema.optional(),
  showArchived: z.boolean().optional(),
});
export type PassageSearch = z.infer<typeof passageSearchSchema>;

/** Threads that one search in what was said finds. */
export const MAX_PASSAGES = 20;

/** Where in a thread something was said. */
export const threadPassageSchema = z.strictObject({
  threadId: uuidSchema,
  runId: uuidSchema,
  /** It stands in the run's prompt, else in what was answered. */
  isPrompt: z.boolean(),
  passage: z.array(z.strictObject({ text: z.string(), isFound: z.boolean() })),
});
export type ThreadPassage = z.infer<typeof threadPassageSchema>;

const titleSchema = z.string().max(120);
const thread = z.strictObject({ threadId: uuidSchema });
const mark = thread.extend({ value: z.boolean() });

export const threads = {
  "threads.starterReady": operation(starterProjectSchema, z.strictObject({ ready: z.boolean() })),
  "threads.createStarter": operation(
    sandboxStarterSchema,
    z.strictObject({ threadId: uuidSchema, replay: z.boolean() }),
  ),
  "threads.starterChoices": operation(thread, sandboxStarterSchema.nullable()),
  "threads.getSettings": operation(localThreadSettingsTarget, localThreadSettingsView),
  "threads.updateSettings": operation(
    thread.extend({ patch: localThreadSettingsSchema.partial() }),
    localThreadSettingsSchema,
  ),
  "threads.list": operation(z.strictObject({ projectId: uuidSchema.optional() }), z.array(localThreadSummarySchema)),
  /** The latest threads in which these words were said. */
  "threads.findPassages": operation(passageSearchSchema, z.array(threadPassageSchema).max(MAX_PASSAGES)),
  "threads.get": operation(thread, localThreadSummarySchema.nullable()),
  "threads.start": operation(
    z.strictObject({
      threadId: uuidSchema,
      projectId: uuidSchema,
      baseBranch: baseBranchSchema,
      folderSource: folderSourceChoiceSchema.optional(),
      intent: runIntentSchema,
      attachments: sentAttachmentsSchema,
      runSettings: runSettingsSchema.optional(),
      deliverySettings: localThreadSettingsSchema.optional(),
      place: workspacePlaceSchema.optional(),
      startDir: workspaceStartDirSchema.optional(),
    }),
    startReceiptSchema.extend({ replay: z.boolean() }),
  ),
  "threads.findStart": operation(thread, startReceiptSchema.nullable()),
  "threads.recaps": operation(thread, z.array(threadRecapSchema).max(50)),
  "threads.runContext": operation(thread, runContextViewSchema),
  "threads.rename": operation(thread.extend({ title: titleSchema }), z.strictObject({ title: z.string() })),
  "threads.fork": operation(
    z.strictObject({ sourceThreadId: uuidSchema, threadId: uuidSchema, title: titleSchema.optional() }),
    z.strictObject({ threadId: uuidSchema, title: z.string(), runs: z.int().min(0) }),
  ),
  "threads.dismissAttention": operation(thread.extend({ runId: uuidSchema }), noReply),
  "threads.setStarred": operation(mark, noReply),
  "threads.setPinned": operation(mark, noReply),
  "threads.setArchived": operation(mark, noReply),
};
