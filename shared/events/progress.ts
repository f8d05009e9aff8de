import { z } from "zod";
import { countSchema } from "../amounts.ts";

export const commitProgressSchema = z.object({
  phase: z.enum(["scanning", "staging", "message", "committing", "persisting"]),
  repo: z.string().optional(),
  repoIndex: z.int().min(1).optional(),
  repoCount: countSchema.optional(),
  commitSubject: z.string().optional(),
});
export type CommitProgress = z.infer<typeof commitProgressSchema>;

/** What the run is busy with, in a few words. */
export const statusEventSchema = z.object({
  label: z.string(),
  note: z.string().optional(),
  /** How long the activity has gone on. */
  elapsedMs: countSchema.optional(),
  commitProgress: commitProgressSchema.optional(),
});
export type StatusEvent = z.infer<typeof statusEventSchema>;

/** The provider throttled the run. */
export const rateLimitSchema = z.object({
  /** When it will be tried again, in milliseconds since the epoch. */
  retryAt: z.int(),
  attempt: z.int(),
  message: z.string(),
});
export type RateLimit = z.infer<typeof rateLimitSchema>;

export const fileChangeSchema = z.object({
  path: z.string(),
  kind: z.enum(["create", "modify", "delete"]),
  additions: countSchema.default(0),
  deletions: countSchema.default(0),
});
export type FileChange = z.infer<typeof fileChangeSchema>;

export const todoItemSchema = z.object({
  id: z.string(),
  text: z.string(),
  status: z.enum(["pending", "in_progress", "done"]),
});
export type TodoItem = z.infer<typeof todoItemSchema>;

export const stageEventSchema = z.object({
  stage: z.enum(["lint", "test", "commit", "push", "pr"]),
  status: z.enum(["started", "succeeded", "failed", "skipped"]),
  details: z.string().optional(),
});
export type StageEvent = z.infer<typeof stageEventSchema>;

/** A step of preparing the run. It reports again under its id as it moves on. */
export const setupStepSchema = z.object({
  id: z.string(),
  /** The step that it nests under. */
  parentId: z.string().optional(),
  label: z.string(),
  category: z.string(),
  status: z.enum(["running", "done", "error", "skipped"]),
  startedAt: z.int(),
  elapsedMs: countSchema.optional(),
  note: z.string().optional(),
  error: z.string().optional(),
});
export type SetupStep = z.infer<typeof setupStepSchema>;
