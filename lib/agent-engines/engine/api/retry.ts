import { APICallError, StreamProviderError } from "ai";
import { ProviderHeadersTimeout } from "#lib/ai-models/model-fetch.ts";

const FIRST_WAIT_MS = 1_000;
const LONGEST_WAIT_MS = 60_000;
/** Together some five minutes: providers recover from being overloaded, and hours of work hang on it. */
const MAX_ATTEMPTS = 11;
/** A provider that asks for more patience than this is out of reach for the run. */
const MAX_ASKED_WAIT_MS = 10 * 60_000;

/** How long to wait before a request is sent again that failed this often, or null when that is no use. */
export function retryDelay(error: unknown, failures: number): number | null {
  if (failures >= MAX_ATTEMPTS || !mayPass(error)) return null;
  const asked = askedDelay(error);
  if (asked === null) return Math.min(FIRST_WAIT_MS * 2 ** (failures - 1), LONGEST_WAIT_MS);
  return asked <= MAX_ASKED_WAIT_MS ? asked : null;
}

function mayPass(error: unknown): boolean {
  if (error instanceof ProviderHeadersTimeout) return true;
  if (StreamProviderError.isInstance(error)) return error.isRetryable;
  // An account without money answers as if it were asked too often.
  return APICallError.isInstance(error) && error.isRetryable && !error.responseBody?.includes("insufficient_quota");
}

/** What the provider itself asks for. */
function askedDelay(error: unknown): number | null {
  const headers = APICallError.isInstance(error) ? new Headers(error.responseHeaders) : new Headers();
  const ms = Number(headers.get("retry-after-ms") ?? Number.NaN);
  if (ms >= 0) return ms;
  const after = headers.get("retry-after");
  if (after === null) return null;
  const delay = Number.isNaN(Number(after)) ? Date.parse(after) - Date.now() : Number(after) * 1_000;
  return delay >= 0 ? delay : null;
}
