const REQUEST_TIMEOUT_MS = 15_000;

/** Runs a request for attachments, and gives it up when `signal` aborts or 15 seconds have passed. */
export async function withAttachmentTimeout<Result>(
  operation: (signal: AbortSignal) => Promise<Result>,
  signal?: AbortSignal,
): Promise<Result> {
  const request = new AbortController();
  const givenUp = Promise.withResolvers<never>();
  const giveUp = () => {
    // Before the abort, so that the operation's own error about it comes second.
    givenUp.reject(new Error("Attachment request cancelled or timed out"));
    request.abort();
  };
  const timer = setTimeout(giveUp, REQUEST_TIMEOUT_MS);
  signal?.addEventListener("abort", giveUp);
  if (signal?.aborted) giveUp();
  // A turn later, so that a request given up at once is never sent.
  const result = Promise.resolve().then(() => (request.signal.aborted ? givenUp.promise : operation(request.signal)));
  try {
    return await Promise.race([givenUp.promise, result]);
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener("abort", giveUp);
  }
}
