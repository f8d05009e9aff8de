import { z } from "zod";
import { countSchema, dollarsSchema } from "../amounts.ts";
import { uuidSchema } from "../ids.ts";
import { previewBrowserRequestSchema } from "../preview-browser.ts";
import { workerControlReceiptSchema, workerMessageReceiptSchema } from "../worker-management/worker-controls.ts";
import {
  workerOutputSchema,
  workerSnapshotSchema,
  workersWaitingSchema,
} from "../worker-management/worker-snapshot.ts";
import { permissionAskSchema, questionAnswerSchema, questionAskSchema } from "./asks.ts";
import { compactionSchema, compactionStartSchema } from "./compaction.ts";
import {
  advisorNoteSchema,
  advisorUnavailableSchema,
  injectedPromptSchema,
  messagePartDeltaSchema,
  messagePartSchema,
  reviewGuidanceSchema,
  transcriptRetractionSchema,
} from "./messages.ts";
import {
  fileChangeSchema,
  rateLimitSchema,
  setupStepSchema,
  stageEventSchema,
  statusEventSchema,
  todoItemSchema,
} from "./progress.ts";
import { runErrorSchema, runResultSchema, tokenUsageSchema, usageAccountingSchema } from "./run-result.ts";
import { toolCallSchema, toolFrameSchema, toolMediaSchema, toolOutputSchema, toolResultSchema } from "./tools.ts";

function event<Kind extends string, Data extends z.ZodType>(kind: Kind, data: Data) {
  return z.object({ kind: z.literal(kind), data });
}

/** Everything that can happen in a run. Fields that a record does not name are dropped. */
export const tarnEventSchema = z.discriminatedUnion("kind", [
  event("status", statusEventSchema),
  event("session", z.object({ sessionId: z.string() })),
  event("rate-limit", rateLimitSchema),

  event("message.part", messagePartSchema),
  event("message.part.delta", messagePartDeltaSchema),
  event("transcript.retract", transcriptRetractionSchema),

  event("tool.call", toolCallSchema),
  event("tool.result", toolResultSchema),
  event("tool.output", toolOutputSchema),
  event("tool.frame", toolFrameSchema),
  event("tool.media", z.object({ id: z.string(), result: toolMediaSchema })),

  event(
    "browser.command",
    previewBrowserRequestSchema.extend({
      /** Names the command in its acknowledgement, its answer and its cancellation. */
      token: uuidSchema,
      /** The window's preview client that is to run it. */
      clientId: uuidSchema.optional(),
      /** The preview has to be open already. */
      requireOpen: z.boolean().optional(),
      /** When the command is void, in milliseconds since the epoch. */
      expiresAt: z.number().optional(),
    }),
  ),
  event("browser.cancel", z.object({ token: uuidSchema })),

  event("file.change", fileChangeSchema),
  /** What the run changed, measured at its end. It replaces the single reports. */
  event("file.changes", z.object({ files: z.array(fileChangeSchema) })),

  event("permission.ask", permissionAskSchema),
  event("question.ask", questionAskSchema),
  event("question.answered", questionAnswerSchema),

  event("prompt.injected", injectedPromptSchema),
  event("review.guidance", reviewGuidanceSchema),
  event("advisor.note", advisorNoteSchema),
  event("advisor.unavailable", advisorUnavailableSchema),

  event("summarization.start", compactionStartSchema),
  event("summarization.end", compactionSchema),

  /** The whole list, of the lead or of the sub-agent that the parent call started. */
  event("todo.updated", z.object({ items: z.array(todoItemSchema), parentCallId: z.string().optional() })),
  event("stage", stageEventSchema),
  event("setup.step", setupStepSchema),

  event(
    "usage",
    tokenUsageSchema.extend({
      usageAccounting: usageAccountingSchema.optional(),
      billableCost: dollarsSchema.optional(),
      costBasis: z.string().optional(),
      costBreakdown: z.record(z.string(), dollarsSchema).optional(),
      cost: dollarsSchema.optional(),
      elapsedMs: countSchema.optional(),
      /** The size of the latest prompt. */
      contextTokens: countSchema.optional(),
    }),
  ),
  event("done", z.object({ result: runResultSchema })),
  event("error", runErrorSchema),

  event("worker.state", workerSnapshotSchema),
  event("worker.message", workerMessageReceiptSchema),
  event("worker.control", workerControlReceiptSchema),
  event("worker.output", workerOutputSchema),
  event("workers.waiting", workersWaitingSchema),
]);
export type TarnEvent = z.infer<typeof tarnEventSchema>;
export type TarnEventKind = TarnEvent["kind"];
export type TarnEventData<Kind extends TarnEventKind> = Extract<TarnEvent, { kind: Kind }>["data"];

/** An event with its place in its run. */
export const runEventSchema = z.intersection(
  tarnEventSchema,
  z.object({
    /** Stored events count from 1 without gaps; others carry the number of the last stored one. */
    seq: countSchema,
    /** When the run bus accepted the event, in milliseconds since the epoch. */
    ts: z.int(),
  }),
);
export type RunEvent = z.infer<typeof runEventSchema>;

/** Kinds that matter only while a run is live: a replay of stored history leaves them out. */
export const TRANSIENT_EVENT_KINDS: ReadonlySet<TarnEventKind> = new Set([
  "tool.output",
  "tool.frame",
  "browser.command",
  "browser.cancel",
]);

/** Kinds that are handed to live listeners and never stored. */
export const EPHEMERAL_EVENT_KINDS: ReadonlySet<TarnEventKind> = new Set(["tool.output", "tool.frame"]);
