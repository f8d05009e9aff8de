import { z } from "zod";
import { countSchema, dollarsSchema } from "../amounts.ts";

/** The tools that every engine's own tools are named after; any other is a "Fallback" with its `originalName`. */
export const toolNameSchema = z.enum([
  "Bash",
  "BashOutput",
  "BashKill",
  "Edit",
  "MultiEdit",
  "ApplyPatch",
  "Write",
  "Read",
  "Glob",
  "Grep",
  "WebFetch",
  "WebSearch",
  "Task",
  "Fallback",
]);
export type ToolName = z.infer<typeof toolNameSchema>;

/** A second call with the same id updates the first. */
export const toolCallSchema = z.object({
  id: z.string(),
  name: toolNameSchema,
  /** The engine's own name of the tool. */
  originalName: z.string().optional(),
  args: z.record(z.string(), z.unknown()),
  startedAt: z.int(),
  /** Of a "Task": where its sub-agent stands before it works. */
  executionState: z.enum(["preparing", "queued", "running"]).optional(),
  /** Of a "Task": when its sub-agent began, after its arguments were written. */
  executionStartedAt: z.int().optional(),
  /** The "Task" call whose sub-agent made this call. */
  parentCallId: z.string().optional(),
  /** Of a "Task": the sub-agent's model. */
  model: z.string().optional(),
  costUsd: dollarsSchema.optional(),
  /** Where the tool ran. */
  runtime: z.enum(["env", "sandbox"]).optional(),
});
export type ToolCall = z.infer<typeof toolCallSchema>;

export const toolResultSchema = z.object({
  /** The call's id. */
  id: z.string(),
  guideConsultation: z.boolean().optional(),
  /** Set once a background "Task" has truly ended, not when it was accepted. */
  backgroundJobId: z.string().optional(),
  ok: z.boolean(),
  result: z.unknown().optional(),
  error: z.string().optional(),
  elapsedMs: countSchema,
  parentCallId: z.string().optional(),
});
export type ToolResult = z.infer<typeof toolResultSchema>;

/** Output of a command that still runs. Its result carries the whole of it. */
export const toolOutputSchema = z.object({ id: z.string(), chunk: z.string(), stream: z.enum(["stdout", "stderr"]) });

export const LIVE_FRAME_URL_MAX = 2_048;

/** What a browser tool shows while it drives a page. */
export const toolFrameSchema = z.object({
  id: z.string(),
  /** A JPEG picture in base64. */
  jpeg: z.string(),
  url: z.string().max(LIVE_FRAME_URL_MAX).optional(),
});

/** Media that a tool cannot put on its own result. */
export const toolMediaSchema = z.looseObject({
  recordingB64: z.string().optional(),
  recordingFormat: z.string().optional(),
  recordingDurationMs: z.number().optional(),
  recordingTruncated: z.boolean().optional(),
  /** The recording has a spoken voice-over. */
  recordingNarrated: z.boolean().optional(),
  recordingKey: z.string().optional(),
  segment: z.string().optional(),
});
export type ToolMedia = z.infer<typeof toolMediaSchema>;
