import { APICallError, StreamProviderError } from "ai";
import { NetworkLoginPage, ProviderHeadersTimeout, ProviderSilence } from "#lib/ai-models/model-fetch.ts";

const FIRST_WAIT_MS = 1_000;
const LONGEST_WAIT_MS = 60_000;
/** Together some five minutes: providers recover from being overloaded, and hours of work hang on it. */
const MAX_ATTEMPTS = 11;
/** An hour without a network, as on a train or before the person has signed in at a hotel's, costs no run either. */
const MAX_ATTEMPTS_TO_REACH = 64;
const THIS_MACHINE = /^https?:\/\/(localhost|127\.|\[::1\])/;
/** A provider that asks for more patience than this is out of reach for the run. */
const MAX_ASKED_WAIT_MS = 10 * 60_000;

/** How long to wait before a request is sent again that failed this often, or null when that is no use. */
export function retryDelay(error: unknown, failures: number): number | null {
  const most = isUnreachable(error) ? MAX_ATTEMPTS_TO_REACH : MAX_ATTEMPTS;
  if (failures >= most || !mayPass(error)) return null;
  const asked = askedDelay(error);
  if (asked === null) return Math.min(FIRST_WAIT_MS * 2 ** (failures - 1), LONGEST_WAIT_MS);
  return asked <= MAX_ASKED_WAIT_MS ? asked : null;
}

/** Whether the network keeps the request from a provider, or its answer from here. */
export function isUnreachable(error: unknown): boolean {
  if (error instanceof NetworkLoginPage) return true;
  if (!APICallError.isInstance(error) || THIS_MACHINE.test(error.url)) return false;
  return error.statusCode === undefined || error.cause instanceof ProviderSilence;
}

function mayPass(error: unknown): boolean {
  if (error instanceof NetworkLoginPage || error instanceof ProviderHeadersTimeout) return true;
  if (StreamProviderError.isInstance(error)) return error.isRetryable;
  if (!APICallError.isInstance(error)) return false;
  // An account without money answers as if it were asked too often.
  return (
    error.cause instanceof ProviderSilence || (error.isRetryable && !error.responseBody?.includes("insufficient_quota"))
  );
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
