import { cutText } from "#shared/cut-text.ts";

const MAX_FAILURE = 1_000;

/** What a failed listing of a server's tools is told as. */
export function listingFailure(server: string, error: unknown): string {
  const reason = (error instanceof Error && error.message) || "the server did not answer.";
  return cutText(`Could not list ${server}'s tools: ${reason}`, MAX_FAILURE);
}
