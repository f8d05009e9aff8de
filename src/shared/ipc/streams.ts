import { z } from "zod";
import { tarnEventSchema } from "#shared/events/tarn-event.ts";
import { uuidSchema } from "#shared/ids.ts";
import { MAX_FAILURE_MESSAGE, operation } from "./envelope.ts";

const MAX_CURSORS = 500;
const MAX_TERMINAL_DATA = 400_000;

/** How far a reader has applied a run's events; null says nothing. */
const streamCursorSchema = z.strictObject({ runId: uuidSchema, fromSeq: z.int().min(0).nullable() });

/** What a reader wants to follow. */
export const streamSpecSchema = z.discriminatedUnion("kind", [
  /** The events of a thread's live runs, and of the runs that the cursors name. */
  z.strictObject({
    kind: z.literal("thread"),
    threadId: uuidSchema,
    cursors: z.array(streamCursorSchema).max(MAX_CURSORS),
  }),
  z.strictObject({ kind: z.literal("threadActivity"), threadId: uuidSchema }),
  /** The activity of every thread. */
  z.strictObject({ kind: z.literal("directory") }),
  /** One run from its beginning to its end. */
  z.strictObject({ kind: z.literal("replay"), runId: uuidSchema }),
  /** The output of a terminal session, for its one reader. */
  z.strictObject({ kind: z.literal("terminal"), sessionId: uuidSchema }),
]);
export type StreamSpec = z.infer<typeof streamSpecSchema>;
export type StreamKind = StreamSpec["kind"];

/** Comes to the window together with its end of the stream's port. */
export const streamAnnouncementSchema = z.strictObject({ streamId: uuidSchema });
export type StreamAnnouncement = z.infer<typeof streamAnnouncementSchema>;

export const streams = {
  /** The port itself arrives on its own, announced under the id of the reply. */
  "streams.open": operation(streamSpecSchema, streamAnnouncementSchema),
};

/** Comes to the controller together with its end of the stream's port. */
export const streamOpenMessage = z.strictObject({
  stream: z.strictObject({ streamId: uuidSchema, spec: streamSpecSchema }),
});
export type StreamOpenMessage = z.infer<typeof streamOpenMessage>;

export const streamFailureKindSchema = z.enum(["unauthorized", "forbidden", "not-found", "invalid", "transient"]);
export type StreamFailureKind = z.infer<typeof streamFailureKindSchema>;

/** What travels on a stream's port. Nothing follows an end or an error. */
export const streamMessageSchema = z.discriminatedUnion("type", [
  z.strictObject({ type: z.literal("item"), payload: z.unknown() }),
  z.strictObject({ type: z.literal("end") }),
  z.strictObject({
    type: z.literal("error"),
    kind: streamFailureKindSchema,
    message: z.string().max(MAX_FAILURE_MESSAGE),
  }),
]);
export type StreamMessage = z.infer<typeof streamMessageSchema>;

/** One step in the reading of a thread's runs, which interleave. */
export const threadStreamItemSchema = z.discriminatedUnion("type", [
  /** The run's events after `fromSeq` follow. */
  z.object({ type: z.literal("open"), runId: uuidSchema, fromSeq: z.int().min(0) }),
  z.object({ type: z.literal("event"), runId: uuidSchema, seq: z.int(), event: tarnEventSchema }),
  /** The run has ended, and all of its events were sent. */
  z.object({ type: z.literal("done"), runId: uuidSchema }),
  /** Reading this run failed. The others go on. */
  z.object({ type: z.literal("failed"), runId: uuidSchema, message: z.string() }),
  /** The run's stored history starts after the reader's position. */
  z.object({ type: z.literal("compacted"), runId: uuidSchema }),
]);
export type ThreadStreamItem = z.infer<typeof threadStreamItemSchema>;

/** Every form that a reader has to accept; this controller writes none of the two that are added here. */
export const localThreadStreamItemSchema = z.union([
  threadStreamItemSchema,
  z.strictObject({ type: z.literal("event"), runId: uuidSchema, seq: z.null(), event: tarnEventSchema }),
  /** The reader should drop what it holds of the run. */
  z.strictObject({ type: z.literal("reset"), runId: uuidSchema, reason: z.enum(["source-changed", "resync"]) }),
]);
export type LocalThreadStreamItem = z.infer<typeof localThreadStreamItemSchema>;

/** "change" asks to look again at a thread, or at the directory; "activity" says what is going on. */
export const activityTickSchema = z.strictObject({
  at: z.number(),
  kind: z.enum(["activity", "change"]),
  threadId: uuidSchema.optional(),
  runId: uuidSchema.optional(),
  label: z.string().nullable().optional(),
  /** The label says why the run can't go on, until the next word of it. */
  holds: z.boolean().optional(),
});
export type ActivityTick = z.infer<typeof activityTickSchema>;

/** An event that is never stored has no number. */
export const replayEntrySchema = z.strictObject({ event: tarnEventSchema, seq: z.int().nullable() });
export type ReplayEntry = z.infer<typeof replayEntrySchema>;

export const terminalItemSchema = z.discriminatedUnion("type", [
  /** The session's output bytes in base64. */
  z.strictObject({ type: z.literal("data"), data: z.base64().max(MAX_TERMINAL_DATA) }),
  /** Without a code, the controller closed the session. */
  z.strictObject({ type: z.literal("exit"), code: z.int().nullable() }),
]);
export type TerminalItem = z.infer<typeof terminalItemSchema>;

/** The items of each kind of stream. Writer and reader both check against them. */
export const streamItemSchemas = {
  thread: localThreadStreamItemSchema,
  threadActivity: activityTickSchema,
  directory: activityTickSchema,
  replay: replayEntrySchema,
  terminal: terminalItemSchema,
} satisfies Record<StreamKind, z.ZodType>;
export type StreamItem<Kind extends StreamKind = StreamKind> = z.infer<(typeof streamItemSchemas)[Kind]>;

/** How a run's transcript is to be read: without one, by replaying the run's events. */
export const runTranscriptProbeSchema = z.object({
  transcript: z.unknown(),
  parked: z.boolean().optional(),
  live: z.boolean().optional(),
  compacted: z.boolean().optional(),
  resumeFromSeq: z.number().optional(),
});
export type RunTranscriptProbe = z.infer<typeof runTranscriptProbeSchema>;
