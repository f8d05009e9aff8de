import { setTimeout as wait } from "node:timers/promises";
import { z } from "zod";
import { MCP_LIMITS } from "#shared/mcp/limits.ts";
import { parsedJson } from "#shared/parsed-json.ts";
import { localRemoteMcpUrl } from "../connect-rules.ts";
import type { McpCredentialPayload, RemoteMcpCredential } from "../credential-payload.ts";
import { formRequest, oauthErrorOf, readAnswer, sendOAuthRequest } from "./oauth-request.ts";

/** A token that ends this soon is renewed before it is used. */
const MCP_TOKEN_REFRESH_BUFFER_S = 300;
const ATTEMPTS = 3;
const BACKOFF_MS = 200;

/** Stored on a connection whose sign-in can't be renewed any more. */
export const MCP_RECONNECT = "Could not refresh MCP OAuth token. Reconnect this integration.";

const OAUTH_ERRORS = [
  "invalid_grant",
  "invalid_client",
  "invalid_request",
  "invalid_scope",
  "unauthorized_client",
  "unsupported_grant_type",
  "server_error",
  "temporarily_unavailable",
];

/** With these the request never left. Who answers with a certificate of their own, as a hotel's network does, got none. */
const NOT_SENT = /^(ENOTFOUND|EAI_AGAIN|ECONNREFUSED|UND_ERR_CONNECT_TIMEOUT)$|CERT|LEAF_SIGNATURE/;

const secret = z.string().min(1).max(MCP_LIMITS.secret);
const renewedTokens = z.object({
  access_token: secret,
  refresh_token: secret.nullish(),
  // Some providers send it as a text.
  expires_in: z.coerce.number().nullish(),
});

export type RenewableCredential = RemoteMcpCredential & Record<"clientId" | "refreshToken" | "tokenEndpoint", string>;

/** The provider refused to renew the token. */
class McpTokenEndpointError extends Error {
  readonly status: number;
  readonly oauthError: string;

  constructor(status: number, oauthError: string) {
    super(`OAuth refresh failed with ${status}: ${oauthError}`);
    this.status = status;
    this.oauthError = oauthError;
  }
}

/** The provider may have used up the old token, and nobody got the new one. */
class McpRefreshOutcomeUnknownError extends Error {
  constructor(cause: unknown) {
    super(
      "The OAuth refresh response was lost or unreadable. The provider may have rotated the token; automatic retries are blocked.",
      { cause },
    );
  }
}

function canRefreshMcpToken(payload: McpCredentialPayload): payload is RenewableCredential {
  return payload.kind === "remote" && Boolean(payload.refreshToken && payload.tokenEndpoint && payload.clientId);
}

/** `refused` is a token that the server takes no more, whatever its provider said. */
export function needsMcpTokenRefresh(payload: McpCredentialPayload, refused?: string): payload is RenewableCredential {
  if (!canRefreshMcpToken(payload)) return false;
  if (refused !== undefined && payload.accessToken === refused) return true;
  return !payload.expiresAt || payload.expiresAt <= Date.now() / 1_000 + MCP_TOKEN_REFRESH_BUFFER_S;
}

/** Whether the person has to sign in again. */
export function isPermanentRefreshError(error: unknown): boolean {
  if (error instanceof McpRefreshOutcomeUnknownError) return true;
  return error instanceof Error && /invalid_grant|invalid_client/i.test(error.message);
}

/** Gives the credential with new tokens. A request that may have arrived is never repeated: the old token works once. */
export async function requestMcpTokenRefresh(
  payload: RenewableCredential,
  fetch: typeof globalThis.fetch,
): Promise<RenewableCredential> {
  const endpoint = localRemoteMcpUrl(payload.tokenEndpoint, { hasCredential: true });
  const request = formRequest({
    grant_type: "refresh_token",
    refresh_token: payload.refreshToken,
    client_id: payload.clientId,
    client_secret: payload.clientSecret,
    resource: payload.serverUrl,
  });
  const response = await send(fetch, endpoint, request);
  try {
    const answer = parsedJson(await readAnswer(response));
    if (!response.ok) throw new McpTokenEndpointError(response.status, recognized(oauthErrorOf(answer)));
    const tokens = renewedTokens.safeParse(answer).data;
    if (!tokens) throw new Error("OAuth refresh response contained invalid tokens.");
    return {
      ...payload,
      accessToken: tokens.access_token,
      refreshToken: tokens.refresh_token ?? payload.refreshToken,
      expiresAt: expiryAfter(tokens.expires_in) ?? payload.expiresAt,
    };
  } catch (error) {
    throw error instanceof McpTokenEndpointError ? error : new McpRefreshOutcomeUnknownError(error);
  }
}

async function send(fetch: typeof globalThis.fetch, endpoint: string, request: RequestInit): Promise<Response> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await sendOAuthRequest(fetch, endpoint, request);
    } catch (error) {
      const { code = "", syscall, errors } = networkFailure(error);
      // Of a host with several addresses each has failed.
      const isUnconnected = syscall === "connect" || errors !== undefined;
      if (!isUnconnected && !NOT_SENT.test(code)) throw new McpRefreshOutcomeUnknownError(error);
      if (attempt === ATTEMPTS) throw new Error(`OAuth refresh could not connect: ${code}`, { cause: error });
      await wait(BACKOFF_MS * attempt);
    }
  }
}

function networkFailure(error: unknown): { code?: string; syscall?: string; errors?: unknown[] } {
  return (error as { cause?: object }).cause ?? {};
}

function recognized(oauthError = ""): string {
  return OAUTH_ERRORS.includes(oauthError) ? oauthError : "unrecognized_error";
}

/** When a token ends that lives this long, in whole seconds since 1970. */
export function expiryAfter(seconds: number | null | undefined): number | undefined {
  return seconds ? Math.floor(Date.now() / 1_000 + seconds) : undefined;
}
