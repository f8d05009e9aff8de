import { z } from "zod";
import { uuidSchema } from "#shared/ids.ts";
import { previewBrowserClientResultSchema, previewPromptContextSchema } from "#shared/preview-browser.ts";
import { queueIntentSchema } from "#shared/product/conversation.ts";
import { modelSpeedSchema, reasoningLevelSchema } from "#shared/product/model-effort.ts";
import { attachmentContentSchema, promptAttachmentsSchema } from "#shared/product/prompt-attachments.ts";
import { threadRunSettingsSchema } from "#shared/product/run-settings.ts";
import { shellEnvSchema } from "#shared/product/shell-env.ts";
import { threadModeSettingSchema } from "#shared/product/thread-vocabulary.ts";
import {
  workerControlInputSchema,
  workerControlReceiptSchema,
  workerControlSchema,
} from "#shared/worker-management/worker-controls.ts";
import { noReply, operation } from "./envelope.ts";

/** The first three are live, the last three final. */
export const runStatusSchema = z.enum(["queued", "preparing", "running", "done", "error", "cancelled"]);
export type RunStatus = z.infer<typeof runStatusSchema>;

/** The longest prompt that a run takes. */
export const PROMPT_MAX = 200_000;
const promptSchema = z.string().min(1).max(PROMPT_MAX);
const engineIdSchema = z.string().min(1).max(200);

/** What a prompt asks of a run; what it leaves out is the thread's own choice. */
export const runIntentSchema = z.strictObject({
  prompt: promptSchema,
  engineId: engineIdSchema.optional(),
  model: z.string().min(1).max(200).optional(),
  mode: z.string().min(1).max(64).optional(),
  modeSource: z.string().min(1).max(64).optional(),
  queueIntent: queueIntentSchema.optional(),
  reasoningLevel: reasoningLevelSchema.optional(),
  speed: modelSpeedSchema.optional(),
  /** The live preview beside the prompt; the agent's preview commands go only to that window's preview. */
  previewContext: previewPromptContextSchema.optional(),
  /** A terminal's environment, for a thread that works in the person's folder. */
  shellEnv: shellEnvSchema.optional(),
});
export type RunIntent = z.infer<typeof runIntentSchema>;

/** Absent keeps the thread's run settings, null clears them. */
export const runSettingsSchema = threadRunSettingsSchema.nullable();

/** A prompt without files leaves its attachments out. */
export const sentAttachmentsSchema = promptAttachmentsSchema.min(1).optional();

const tokenSchema = z.string().min(1);

/** The answer to the question or permission request that the token names. */
export const runAnswerSchema = z.discriminatedUnion("decision", [
  z.strictObject({
    token: tokenSchema,
    decision: z.enum(["approve", "deny"]),
    /** The run also approves every later request of the same tool. */
    always: z.boolean().optional(),
  }),
  z.strictObject({ token: tokenSchema, decision: z.literal("answer"), text: z.string().max(100_000) }),
]);
export type RunAnswer = z.infer<typeof runAnswerSchema>;

const okReply = z.strictObject({ ok: z.boolean() });
const run = z.strictObject({ runId: uuidSchema });
/** The run of a prompt that waits in its thread's queue. */
const queuedPrompt = z.strictObject({ queryId: uuidSchema });
const heldPrompt = queuedPrompt.extend({ holdToken: uuidSchema });

export const runs = {
  "runs.workerControl": operation(
    z.strictObject({ queryId: uuidSchema, control: workerControlInputSchema }),
    z.strictObject({ id: uuidSchema, receipt: workerControlReceiptSchema.nullable() }),
  ),
  "runs.workerControls": operation(
    z.strictObject({ queryId: uuidSchema }),
    z.array(z.object({ control: workerControlSchema, receipt: workerControlReceiptSchema.nullable() })),
  ),
  "runs.submit": operation(
    z.strictObject({
      threadId: uuidSchema,
      runId: uuidSchema,
      intent: runIntentSchema,
      attachments: sentAttachmentsSchema,
      runSettings: runSettingsSchema.optional(),
    }),
    z.strictObject({ runId: uuidSchema, status: z.enum(["preparing", "streaming", "queued"]) }),
  ),
  "runs.cancel": operation(run, okReply),
  /** Sends what the system itself had asked for again, after it failed or was stopped. */
  "runs.repeat": operation(run, z.strictObject({ runId: uuidSchema })),
  "runs.contextualAsk": operation(
    z.strictObject({
      threadId: uuidSchema,
      runId: uuidSchema,
      prompt: promptSchema,
      engineId: engineIdSchema.optional(),
      attachments: sentAttachmentsSchema,
      /** The newest answer of the side conversation that the question follows up. */
      contextualFollowupOfRunId: uuidSchema.optional(),
    }),
    z.strictObject({ runId: uuidSchema, status: z.enum(["preparing", "streaming"]) }),
  ),
  "runs.acceptSteeringNow": operation(queuedPrompt, okReply),
  "runs.backgroundWaiting": operation(
    run,
    z.strictObject({
      ok: z.boolean(),
      /** How many jobs went to the background; null until the engine reports it. */
      moved: z.int().min(0).nullable(),
    }),
  ),
  "runs.holdQueuedPrompt": operation(
    queuedPrompt,
    z.strictObject({ holdToken: uuidSchema, prompt: z.string(), queueIntent: queueIntentSchema }),
  ),
  "runs.renewQueuedPromptHold": operation(heldPrompt, okReply),
  "runs.releaseQueuedPrompt": operation(heldPrompt, okReply),
  "runs.updateQueuedPrompt": operation(heldPrompt.extend({ prompt: promptSchema }), okReply),
  "runs.deleteQueuedPrompt": operation(heldPrompt, okReply),
  "runs.moveQueuedPrompt": operation(queuedPrompt.extend({ queueIntent: queueIntentSchema }), okReply),
  "runs.answer": operation(run.extend({ answer: runAnswerSchema }), noReply),
  "runs.attachment": operation(run.extend({ attachmentId: uuidSchema }), attachmentContentSchema),
  "runs.setMode": operation(z.strictObject({ threadId: uuidSchema, mode: threadModeSettingSchema }), noReply),
  "runs.previewBrowserAck": operation(z.strictObject({ queryId: uuidSchema, token: uuidSchema }), noReply),
  "runs.previewBrowserResult": operation(
    z.strictObject({
      queryId: uuidSchema,
      token: uuidSchema,
      result: previewBrowserClientResultSchema,
      /** A JPEG picture. */
      screenshotBase64: z.string().max(12_000_000).optional(),
    }),
    noReply,
  ),
};
