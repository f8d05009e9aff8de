/*
 * Turns whatever an operation threw into the code and message for a window, and tells for a
 * mutation whether it may have taken effect.
 */
import { type Failure, MAX_FAILURE_MESSAGE, UnavailableOperation } from "#ipc/envelope.ts";
import type { OperationName } from "#ipc/operations.ts";
import { Refusal } from "#shared/refusal.ts";
import { WorkerRequestError } from "../controller-client/worker-request-error.ts";
import { MUTATIONS } from "./mutations.ts";

/** What a window is told of an operation that failed. */
export function toFailure(name: OperationName, error: unknown): Failure {
  const sentence = (error instanceof Error && error.message) || "The local operation failed.";
  const message = sentence.slice(0, MAX_FAILURE_MESSAGE);
  if (error instanceof UnavailableOperation) return { code: "unavailable", message };
  // Only a rejected acceptance counts here: a request cut off with `unknown`, or a read that timed
  // out without any, is reported as `failed`.
  const changedNothing =
    error instanceof Refusal || (error instanceof WorkerRequestError && error.acceptance === "rejected");
  return {
    code: changedNothing ? "rejected" : "failed",
    message,
    ...(MUTATIONS.has(name) && { acceptance: changedNothing ? "rejected" : "unknown" }),
  };
}
