/*
 * Defines what a window may ask about a stored conversation and what it gets back. Each entry
 * pairs a request schema with a reply schema through `operation`. Ids are checked on the way in,
 * and lists and texts are bounded where a limit is given.
 */
import { z } from "zod";
import { uuidSchema } from "#shared/ids.ts";
import { productConversationSchema } from "#shared/product/conversation.ts";
import { MAX_FAILURE_MESSAGE, operation } from "./envelope.ts";
import { runTranscriptProbeSchema } from "./streams.ts";

/**
 * A thread that cannot be loaded is a valid reply with `ok: false`, so callers must branch on `ok`
 * before they touch `snapshot`.
 */
export const conversationLoadReplySchema = z.discriminatedUnion("ok", [
  z.strictObject({ ok: z.literal(true), snapshot: productConversationSchema }),
  z.strictObject({
    ok: z.literal(false),
    error: z.strictObject({
      kind: z.enum(["not-found", "forbidden", "network", "error"]),
      message: z.string().max(MAX_FAILURE_MESSAGE),
    }),
  }),
]);
export type ConversationLoadReply = z.infer<typeof conversationLoadReplySchema>;

export const conversation = {
  "conversation.load": operation(z.strictObject({ threadId: uuidSchema }), conversationLoadReplySchema),
  /** How each run's transcript is to be read; runs that are not the thread's are left out. */
  "conversation.transcripts": operation(
    z.strictObject({ threadId: uuidSchema, runIds: z.array(uuidSchema).max(200) }),
    z.record(uuidSchema, runTranscriptProbeSchema),
  ),
  "conversation.toolResult": operation(
    z.strictObject({ runId: uuidSchema, toolCallId: z.string().min(1).max(500) }),
    z.strictObject({ result: z.unknown() }),
  ),
};
