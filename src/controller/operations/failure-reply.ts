/*
 * Turns a thrown error into the plain reply that goes back, judging by the error's class and by
 * the set of mutations.
 */
import { z } from "zod";
import type { ControllerOperation } from "#ipc/controller-operations.ts";
import { mutations } from "#ipc/controller-operations.ts";
import type { Acceptance } from "#ipc/envelope.ts";
import { MAX_FAILURE_MESSAGE, UnavailableOperation } from "#ipc/envelope.ts";
import { Refusal } from "#shared/refusal.ts";
import { sentenceOf } from "../base/sentence-of.ts";

export type FailureReply = { ok: false; error: string; acceptance?: Acceptance; unavailable?: true };

/** What main is told of a failed operation: a sentence, and for a mutation whether it surely changed nothing. */
export function failureReply(operation: ControllerOperation, error: unknown): FailureReply {
  const reply: FailureReply = {
    ok: false,
    error: sentenceOf(error, "The local operation failed.").slice(0, MAX_FAILURE_MESSAGE),
  };
  // An unavailable operation gets no acceptance, even if it is a mutation. For other errors, a
  // Refusal from uploadForumAttachment gives "rejected", while an unforeseen error gives
  // "unknown", since the change may already have been made.
  if (error instanceof UnavailableOperation) reply.unavailable = true;
  else if (mutations.has(operation)) reply.acceptance = changedNothing(error) ? "rejected" : "unknown";
  return reply;
}

function changedNothing(error: unknown): boolean {
  // The class alone decides, so a Refusal must be thrown before anything is changed.
  return error instanceof Refusal || error instanceof z.ZodError;
}
