import { z } from "zod";

export const CHANNEL_PREFIX = "tarn-local:";
/** Main announces the ports of streams here; no operation name lacks a dot, so it meets no operation's channel. */
export const STREAM_PORT_CHANNEL = `${CHANNEL_PREFIX}stream`;

export function channelOf(operation: string): string {
  return CHANNEL_PREFIX + operation;
}

export type OperationEntry<Request extends z.ZodType = z.ZodType, Reply extends z.ZodType = z.ZodType> = {
  request: Request;
  reply: Reply;
};

/** The entry of one operation: what may be asked, and what may be answered. */
export function operation<Request extends z.ZodType, Reply extends z.ZodType>(
  request: Request,
  reply: Reply,
): OperationEntry<Request, Reply> {
  return { request, reply };
}

/** The request of an operation that takes nothing. */
export const noRequest = z.strictObject({});
/** The reply of an operation that answers nothing. */
export const noReply = z.null();

export const MAX_FAILURE_MESSAGE = 4_096;

export const acceptanceSchema = z.enum(["rejected", "unknown"]);
/** Whether a change that failed surely did not happen, or may have happened. */
export type Acceptance = z.infer<typeof acceptanceSchema>;

export const failureSchema = z.strictObject({
  code: z.enum(["unavailable", "rejected", "failed"]),
  message: z.string().max(MAX_FAILURE_MESSAGE),
  acceptance: acceptanceSchema.optional(),
});
export type Failure = z.infer<typeof failureSchema>;

export type ReplyEnvelope<Value = unknown> = { ok: true; value: Value } | { ok: false; error: Failure };

const failed = z.strictObject({ ok: z.literal(false), error: failureSchema });

function makeEnvelope<Reply extends z.ZodType>(reply: Reply) {
  return z.discriminatedUnion("ok", [z.strictObject({ ok: z.literal(true), value: reply }), failed]);
}

/** Making a schema takes hundreds of times as long as checking a small answer with it, so each is made once. */
const envelopes = new WeakMap<z.ZodType, unknown>();

/** What may come back from an operation with this reply: its value, or a failure. */
export function replyEnvelope<Reply extends z.ZodType>(reply: Reply) {
  const made = envelopes.get(reply) ?? makeEnvelope(reply);
  envelopes.set(reply, made);
  return made as ReturnType<typeof makeEnvelope<Reply>>;
}

/** This build does not offer the operation, or a service that it needs. */
export class UnavailableOperation extends Error {
  override name = "UnavailableOperation";

  constructor(message = "This is not available in Tarnwick yet.") {
    super(message);
  }
}
