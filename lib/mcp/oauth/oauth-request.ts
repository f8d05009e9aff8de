import { noRedirectFetch } from "#lib/network/no-redirect-fetch.ts";
import { parsedJson } from "#shared/parsed-json.ts";
import { timeLimit } from "#shared/time-limit.ts";

/** For a request together with reading its answer. */
const TIMEOUT_MS = 20_000;
const MAX_ANSWER_BYTES = 1_024 * 1_024;

/** Asks a provider's endpoint, and follows no redirect. The limit of time also holds for reading the answer. */
export function sendOAuthRequest(fetch: typeof globalThis.fetch, url: string, init?: RequestInit): Promise<Response> {
  return noRedirectFetch(fetch)(url, { ...init, signal: timeLimit(TIMEOUT_MS) });
}

export function formRequest(fields: Record<string, string | undefined>): RequestInit {
  const given = Object.entries(fields).filter((field): field is [string, string] => field[1] !== undefined);
  return {
    method: "POST",
    headers: { "content-type": "application/x-www-form-urlencoded" },
    body: new URLSearchParams(given).toString(),
  };
}

export async function readAnswer({ body }: Response): Promise<string> {
  const pieces: Uint8Array[] = [];
  let size = 0;
  for await (const piece of body ?? []) {
    size += piece.length;
    if (size > MAX_ANSWER_BYTES) throw new UnreadableAnswer("The provider's answer is too long.");
    pieces.push(piece);
  }
  return Buffer.concat(pieces).toString();
}

/** The answer as JSON. */
export async function askForJson(fetch: typeof globalThis.fetch, url: string, init?: RequestInit): Promise<unknown> {
  const response = await sendOAuthRequest(fetch, url, init).catch((error) => {
    throw new Error(`${new URL(url).host} could not be reached: ${reasonOf(error)}`, { cause: error });
  });
  const answer = parsedJson(await readAnswer(response));
  if (!response.ok) throw new RefusedOAuthRequest(url, response.status, oauthErrorOf(answer));
  if (answer === undefined) throw new UnreadableAnswer("The provider's answer is not JSON.");
  return answer;
}

/** The platform itself says no more than that the request failed. */
function reasonOf(error: Error): string {
  return (error.cause instanceof Error && error.cause.message) || error.message;
}

/** The code by which the provider says what is wrong. */
export function oauthErrorOf(answer: unknown): string | undefined {
  const error = (answer as { error?: unknown } | null | undefined)?.error;
  return typeof error === "string" && /^\w{1,80}$/.test(error) ? error : undefined;
}

export class UnreadableAnswer extends Error {}

export class RefusedOAuthRequest extends Error {
  readonly status: number;

  constructor(url: string, status: number, error: string | undefined) {
    super(`${new URL(url).host} answered with status ${status}${error ? ` (${error})` : ""}.`);
    this.status = status;
  }
}
