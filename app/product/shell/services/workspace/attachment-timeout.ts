import { inTime, unlessAborted } from "#shared/waiting.ts";

const REQUEST_TIMEOUT_MS = 15_000;

const giveUp = (): never => {
  throw new Error("Attachment request cancelled or timed out");
};

/** Runs a request for attachments, and gives it up when `signal` aborts or 15 seconds have passed. */
export async function withAttachmentTimeout<Result>(
  operation: (signal: AbortSignal) => Promise<Result>,
  signal?: AbortSignal,
): Promise<Result> {
  const over = new AbortController();
  const request = signal ? AbortSignal.any([over.signal, signal]) : over.signal;
  // A turn later, so that a request given up at once is never sent.
  const result = Promise.resolve().then(() => (request.aborted ? giveUp() : operation(request)));
  try {
    return await inTime(unlessAborted(result, request, giveUp), REQUEST_TIMEOUT_MS, giveUp);
  } finally {
    over.abort();
  }
}
