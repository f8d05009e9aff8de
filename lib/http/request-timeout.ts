import { timeLimit } from "#shared/time-limit.ts";

export const HTTP_READ_TIMEOUT_MS = 15_000;
export const HTTP_WRITE_TIMEOUT_MS = 30_000;

export type RequestTimeout = {
  timeoutMs?: number;
  /** Whether the request changes something, where its method does not tell. */
  write?: boolean;
};

export function isWrite({ method = "GET" }: RequestInit): boolean {
  return !["GET", "HEAD"].includes(method.toUpperCase());
}

/** The request with an end to its time, which also holds for reading the reply. The caller's own signal stays in force. */
export function withRequestTimeout(
  request: RequestInit,
  { write = isWrite(request), timeoutMs = write ? HTTP_WRITE_TIMEOUT_MS : HTTP_READ_TIMEOUT_MS }: RequestTimeout = {},
): RequestInit {
  const limit = timeLimit(timeoutMs);
  return { ...request, signal: request.signal ? AbortSignal.any([request.signal, limit]) : limit };
}
