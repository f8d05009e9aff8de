import { z } from "zod";
import { countSchema } from "../amounts.ts";

export const workerPhaseSchema = z.enum([
  "queued",
  "working",
  "checkpoint",
  "pausing",
  "paused",
  "finishing",
  "cancelling",
  "done",
  "error",
  "cancelled",
]);
export type WorkerPhase = z.infer<typeof workerPhaseSchema>;

/** What a worker made as one of several candidates for the same task. */
export const workerCandidateEvidenceSchema = z.object({
  group: z.string(),
  /** The revision that the candidate was made from. */
  revision: z.string().optional(),
  status: z.enum(["running", "ready", "failed"]),
  changedFiles: z.array(z.string()).default([]),
  /** The size of the change in a line. */
  stat: z.string().default(""),
  report: z.string().default(""),
  selection: z.enum(["integrating", "selected", "needs-review"]).optional(),
  /** The candidate that was chosen in the group. */
  selectedCandidate: z.string().optional(),
});
export type WorkerCandidateEvidence = z.infer<typeof workerCandidateEvidenceSchema>;

const tokenCountSchema = z.number().min(0);
const MAX_INTEGRATED_FILES = 100;

/** The state of one sub-agent of a run. Of two snapshots the one with the higher revision holds. */
export const workerSnapshotSchema = z.object({
  workerId: z.string(),
  description: z.string(),
  model: z.string().optional(),
  phase: workerPhaseSchema,
  canMessage: z.boolean(),
  canPause: z.boolean(),
  canCancel: z.boolean(),
  /** Whether the person may control the worker directly. */
  humanControls: z.boolean(),
  pauseRequested: z.boolean().optional(),
  /** A point at which the worker reported, and may wait for a reply. */
  checkpoint: z.object({ sequence: z.int(), text: z.string(), awaitingReply: z.boolean() }).optional(),
  candidate: workerCandidateEvidenceSchema.optional(),
  revision: countSchema,
  updatedAt: z.number(),
  error: z.string().optional(),
  mode: z.enum(["explore", "implement"]).optional(),
  engine: z.string().optional(),
  family: z.enum(["claude-code", "codex", "api"]).optional(),
  /** The name of the worker's agent file, else its mode. */
  agent: z.string().optional(),
  /** The lead did not wait for it. */
  background: z.boolean().optional(),
  /** The lead's tool call that started it. */
  parentCallId: z.string().optional(),
  startedAt: z.number().optional(),
  endedAt: z.number().optional(),
  /** All tokens so far, as the worker reports them. */
  usage: z
    .object({
      inputTokens: tokenCountSchema,
      outputTokens: tokenCountSchema,
      cacheRead: tokenCountSchema.optional(),
      cacheCreate: tokenCountSchema.optional(),
    })
    .optional(),
  /** What it is doing now. */
  activity: z.string().max(200).optional(),
  /** "worktree": it writes in a checkout of its own; "in-place": in the workspace, one writer at a time. */
  isolation: z.enum(["worktree", "in-place"]).optional(),
  /** What became of the result when the worker finished. */
  integration: z
    .object({
      outcome: z.enum(["applied", "conflict", "not-applied", "no-changes"]),
      files: z.array(z.string()).max(MAX_INTEGRATED_FILES),
      /** How many files there are, also those that the list leaves out. */
      fileCount: countSchema,
      /** Where the worker's own version was saved when it was not applied. */
      patchPath: z.string().optional(),
    })
    .optional(),
});
export type WorkerSnapshot = z.infer<typeof workerSnapshotSchema>;

/** A piece of a worker's live text. The next one with the same part continues it. */
export const workerOutputSchema = z.object({
  workerId: z.string(),
  partId: z.string(),
  kind: z.enum(["text", "reasoning"]),
  text: z.string(),
  at: z.number(),
});
export type WorkerOutput = z.infer<typeof workerOutputSchema>;

/** The workers that the lead waits for. */
export const workersWaitingSchema = z.object({ waitingOn: z.array(z.string()) });
export type WorkersWaiting = z.infer<typeof workersWaitingSchema>;
