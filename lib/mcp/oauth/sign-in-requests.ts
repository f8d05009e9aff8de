import { createHash, randomBytes } from "node:crypto";
import { z } from "zod";
import type { McpIntegrationType } from "#shared/mcp/integration-type.ts";
import { MCP_LIMITS } from "#shared/mcp/limits.ts";
import type { McpOAuthMetadata } from "./discovery.ts";
import { fetchResourceScopes } from "./discovery.ts";
import { askForJson, formRequest } from "./oauth-request.ts";
import { expiryAfter } from "./refresh.ts";

const registration = z.object({
  client_id: z.string().max(MCP_LIMITS.url).regex(/\S/),
  client_secret: z.string().min(1).max(MCP_LIMITS.secret).optional().catch(undefined),
});
const tokens = z.object({
  access_token: z.string().max(MCP_LIMITS.secret).regex(/\S/),
  refresh_token: z.string().min(1).max(MCP_LIMITS.secret).optional().catch(undefined),
  expires_in: z.coerce.number().optional().catch(undefined),
});

/** How a provider knows this application. */
export type McpOAuthClient = {
  clientId: string;
  clientSecret?: string | undefined;
};

export type McpTokenSet = {
  accessToken: string;
  refreshToken?: string | undefined;
  /** In whole seconds since 1970. */
  expiresAt?: number | undefined;
};

/** By the challenge the provider knows who asked for the code: only whoever made it has the verifier. */
export function generatePkce(): { codeVerifier: string; codeChallenge: string } {
  const codeVerifier = randomBytes(32).toString("base64url");
  return {
    codeVerifier,
    codeChallenge: createHash("sha256").update(codeVerifier).digest("base64url"),
  };
}

/** The scopes to ask for. A server that the person added is no preset, and is asked for none. */
export async function resolveMcpOAuthScopes(
  preset: Pick<McpIntegrationType, "additionalOAuthScopes" | "requestResourceScopes"> | undefined,
  serverUrl: string,
  fetch: typeof globalThis.fetch,
): Promise<string[]> {
  const advertised = preset?.requestResourceScopes ? await fetchResourceScopes(serverUrl, fetch) : [];
  return [...new Set([...advertised, ...(preset?.additionalOAuthScopes ?? [])])];
}

/** Introduces this application for one sign-in: the address to come back to is another one each time. */
export async function registerClient(
  { registrationEndpoint }: McpOAuthMetadata,
  { redirectUri, scopes }: { redirectUri: string; scopes: readonly string[] },
  fetch: typeof globalThis.fetch,
): Promise<McpOAuthClient> {
  if (!registrationEndpoint) throw new Error("This MCP server requires pre-registered OAuth credentials.");
  const answer = await askForJson(fetch, registrationEndpoint, {
    method: "POST",
    headers: { "content-type": "application/json" },
    body: JSON.stringify({
      redirect_uris: [redirectUri],
      grant_types: ["authorization_code", "refresh_token"],
      response_types: ["code"],
      client_name: "Tarn",
      token_endpoint_auth_method: "client_secret_post",
      ...(scopes.length > 0 && { scope: scopes.join(" ") }),
    }),
  });
  const { client_id, client_secret } = fieldsOf(registration, answer);
  return {
    clientId: client_id,
    clientSecret: client_secret,
  };
}

/** The page on which the person signs in. */
export function buildAuthorizationUrl(request: {
  endpoint: string;
  clientId: string;
  redirectUri: string;
  state: string;
  codeChallenge: string;
  scopes: readonly string[];
  resource: string;
}): string {
  const url = new URL(request.endpoint);
  // A server names the endpoint, also one of somebody else's: with these in it, the code would go where the server wants.
  for (const name of ["request", "request_uri"]) url.searchParams.delete(name);
  const fields = {
    response_type: "code",
    client_id: request.clientId,
    redirect_uri: request.redirectUri,
    state: request.state,
    code_challenge: request.codeChallenge,
    code_challenge_method: "S256",
    ...(request.scopes.length > 0 && { scope: request.scopes.join(" ") }),
    resource: request.resource,
  };
  for (const [name, value] of Object.entries(fields)) url.searchParams.set(name, value);
  return url.href;
}

export async function exchangeAuthorizationCode(
  request: McpOAuthClient & {
    tokenEndpoint: string;
    code: string;
    redirectUri: string;
    codeVerifier: string;
    resource: string;
  },
  fetch: typeof globalThis.fetch,
): Promise<McpTokenSet> {
  const fields = formRequest({
    grant_type: "authorization_code",
    code: request.code,
    redirect_uri: request.redirectUri,
    client_id: request.clientId,
    code_verifier: request.codeVerifier,
    client_secret: request.clientSecret,
    resource: request.resource,
  });
  const answer = fieldsOf(tokens, await askForJson(fetch, request.tokenEndpoint, fields));
  return {
    accessToken: answer.access_token,
    refreshToken: answer.refresh_token,
    expiresAt: expiryAfter(answer.expires_in),
  };
}

function fieldsOf<Fields extends z.ZodObject>(schema: Fields, answer: unknown): z.output<Fields> {
  const { data, error } = schema.safeParse(answer);
  if (data) return data;
  const field = error?.issues[0]?.path[0] ?? Object.keys(schema.shape)[0];
  throw new Error(`Invalid or missing MCP OAuth metadata field: ${String(field)}`);
}
