import { setTimeout as wait } from "node:timers/promises";

/** How long to wait before the second and the third attempt. */
export const HTTP_RETRY_DELAYS_MS = [250, 750];

const TRANSPORT_FAILURE = /ECONNRESET|EPIPE|fetch failed|socket|network/i;

export function isTransientHttpStatus(status: number): boolean {
  return status === 429 || status >= 500;
}

/** Whether what failed, an error or a status, may work a moment later. A time limit that was reached does not count. */
export function isTransientHttpError(error: unknown): boolean {
  const status = statusOf(error);
  if (status !== null) return isTransientHttpStatus(status);
  return error instanceof Error && TRANSPORT_FAILURE.test(error.message);
}

/**
 * Sends a request again that failed in passing, twice at most, and gives the last reply. Without `retryOnTransportThrow`
 * one whose connection failed is not sent again, since it may have arrived.
 */
export async function withHttpRetry(
  attempt: () => Promise<Response>,
  { retryOnTransportThrow = true }: { retryOnTransportThrow?: boolean } = {},
): Promise<Response> {
  for (const delayMs of HTTP_RETRY_DELAYS_MS) {
    try {
      const reply = await attempt();
      if (!isTransientHttpStatus(reply.status)) return reply;
      await discard(reply);
    } catch (error) {
      const mayRepeat = retryOnTransportThrow || statusOf(error) !== null;
      if (!mayRepeat || !isTransientHttpError(error)) throw error;
    }
    await wait(delayMs);
  }
  return attempt();
}

/** Frees the connection of a reply that nobody reads. */
export async function discard(reply: Response): Promise<void> {
  // One that broke off is free already.
  await reply.body?.cancel().catch(() => {});
}

function statusOf(error: unknown): number | null {
  const status = typeof error === "number" ? error : (error as { status?: unknown } | null)?.status;
  return typeof status === "number" ? status : null;
}
