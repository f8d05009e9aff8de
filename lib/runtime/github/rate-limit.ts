const MARGIN_MS = 1_000;
const UNKNOWN_WAIT_MS = 60_000;

/** GitHub takes no more requests for a while. */
export class GithubRateLimitError extends Error {
  override readonly name = "GithubRateLimitError";
  readonly statusCode: number;
  /** In milliseconds since the epoch. */
  readonly retryAt: number;

  constructor({ statusCode, retryAt }: { statusCode: number; retryAt: number }) {
    super(`GitHub API rate limit reached. Retry after ${new Date(retryAt).toISOString()}.`);
    this.statusCode = statusCode;
    this.retryAt = retryAt;
  }
}

/** What a reply says of the rate limit; null for one that says nothing of it. GitHub answers with 403 to much else, too. */
export function githubRateLimitResponse(
  { status, headers }: Pick<Response, "status" | "headers">,
  body: string,
  now: number,
): GithubRateLimitError | null {
  const isSpent = headers.get("x-ratelimit-remaining") === "0";
  const retryAfter = headers.get("retry-after");
  const isLimit =
    status === 429 || (status === 403 && (isSpent || retryAfter !== null || /rate limit|abuse detection/i.test(body)));
  if (!isLimit) return null;
  const deadlines = [
    retryAfter ? retryTime(retryAfter, now) : Number.NaN,
    isSpent ? Number(headers.get("x-ratelimit-reset") ?? Number.NaN) * 1_000 : Number.NaN,
  ].filter((deadline) => deadline > now && isTime(deadline + MARGIN_MS));
  const retryAt = deadlines.length > 0 ? Math.max(...deadlines) + MARGIN_MS : now + UNKNOWN_WAIT_MS;
  return new GithubRateLimitError({ statusCode: status, retryAt });
}

/** Seconds from now, or a date. */
function retryTime(retryAfter: string, now: number): number {
  const seconds = Number(retryAfter);
  return seconds >= 0 ? now + seconds * 1_000 : Date.parse(retryAfter);
}

function isTime(ms: number): boolean {
  return !Number.isNaN(new Date(ms).getTime());
}
