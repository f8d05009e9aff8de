import { setTimeout as wait } from "node:timers/promises";
import { z } from "zod";
import type { UrlRuleResult } from "../connect-rules.ts";
import { localMcpUrlRule } from "../connect-rules.ts";
import { askForJson, RefusedOAuthRequest, UnreadableAnswer } from "./oauth-request.ts";

const AS_WELL_KNOWN = "/.well-known/oauth-authorization-server";
const OIDC_WELL_KNOWN = "/.well-known/openid-configuration";
const PROTECTED_RESOURCE_WELL_KNOWN = "/.well-known/oauth-protected-resource";

const DISCOVERY_RETRIES = 2;
const DISCOVERY_BACKOFF_MS = 200;

/** Printable, without blanks, quotes and backslashes. */
const SCOPE = /^[!#-[\]-~]+$/;

function serverMetadata(rule: (text: string) => UrlRuleResult) {
  const endpoint = z.string().transform((text, context) => {
    const result = rule(text);
    if ("url" in result) return result.url;
    context.addIssue(result.error);
    return z.NEVER;
  });
  return z.object({
    authorization_endpoint: endpoint,
    token_endpoint: endpoint,
    registration_endpoint: z.preprocess(
      (value) => (typeof value === "string" ? value : undefined),
      endpoint.optional(),
    ),
  });
}
const resourceIssuers = z.object({ authorization_servers: z.array(z.unknown()) });
const resourceScopes = z.object({ scopes_supported: z.array(z.unknown()) });

/** Where a server's provider lets people sign in. */
export type McpOAuthMetadata = {
  authorizationEndpoint: string;
  tokenEndpoint: string;
  /** Where an application introduces itself. */
  registrationEndpoint?: string | undefined;
};

/** One search for a server's provider. */
class Discovery {
  readonly #server: URL;
  readonly #fetch: typeof fetch;
  /** Of a document that may be there all the same. */
  passingFailure: unknown;

  constructor(server: URL, fetch: typeof globalThis.fetch) {
    this.#server = server;
    this.#fetch = fetch;
  }

  /** A server elsewhere has no say in what is sent to programs of this computer. */
  readonly #rule = (text: string): UrlRuleResult =>
    localMcpUrlRule(text, { hasCredential: true, loopbackHttp: this.#server.protocol === "http:" });

  /** Gives nothing where there is no such document. */
  async document(url: string): Promise<unknown> {
    for (let attempt = 0; ; attempt++) {
      try {
        return await askForJson(this.#fetch, url);
      } catch (error) {
        if (!mayPass(error)) return undefined;
        if (attempt === DISCOVERY_RETRIES) {
          this.passingFailure = error;
          return undefined;
        }
        await wait(DISCOVERY_BACKOFF_MS * 2 ** attempt);
      }
    }
  }

  async firstMetadata(urls: Iterable<string>): Promise<McpOAuthMetadata | undefined> {
    const metadata = serverMetadata(this.#rule);
    for (const url of urls) {
      const { data } = metadata.safeParse(await this.document(url));
      if (!data) continue;
      return {
        authorizationEndpoint: data.authorization_endpoint,
        tokenEndpoint: data.token_endpoint,
        registrationEndpoint: data.registration_endpoint,
      };
    }
    return undefined;
  }

  async issuer(): Promise<URL | undefined> {
    for (const url of resourceMetadataUrls(this.#server)) {
      const { data } = resourceIssuers.safeParse(await this.document(url));
      const issuer = data?.authorization_servers.find((entry) => typeof entry === "string" && entry.trim() !== "");
      if (!issuer) continue;
      const result = this.#rule(issuer as string);
      if ("url" in result) return new URL(result.url);
      throw new Error(`Discovered OAuth authorization server is not allowed: ${result.error}`);
    }
    return undefined;
  }
}

/** Finds the provider at which people sign in to a server. */
export async function fetchOAuthMetadata(serverUrl: string, fetch: typeof globalThis.fetch): Promise<McpOAuthMetadata> {
  const server = new URL(serverUrl);
  const discovery = new Discovery(server, fetch);
  const own = await discovery.firstMetadata([server.origin + AS_WELL_KNOWN]);
  if (own) return own;

  const issuer = await discovery.issuer();
  const found = issuer && (await discovery.firstMetadata(issuerMetadataUrls(issuer)));
  if (found) return found;
  throw discovery.passingFailure
    ? new Error(unreachable(server, issuer), { cause: discovery.passingFailure })
    : new Error(absent(server, issuer));
}

function unreachable(server: URL, issuer: URL | undefined): string {
  const reason = "(transient network/server error — the metadata may exist but was unreachable).";
  return issuer
    ? `Could not reach the OAuth metadata endpoints for authorization server ${issuer.origin} ${reason}`
    : `Could not reach the OAuth discovery endpoints for ${server.origin} ${reason} Try again.`;
}

function absent(server: URL, issuer: URL | undefined): string {
  return issuer
    ? `Could not fetch OAuth metadata from authorization server ${issuer.origin}.`
    : `MCP server ${server.origin} did not expose OAuth metadata: no ${AS_WELL_KNOWN} and no ${PROTECTED_RESOURCE_WELL_KNOWN} authorization-server pointer.`;
}

/**
 * Whether a provider exchanges its codes at that address: there is no other host to it, or the provider itself names it.
 * What a server says of a provider proves nothing: it could have the person sign in there, and take the code itself.
 */
export async function exchangesCodesAt(
  tokenEndpoint: string,
  issuer: string,
  fetch: typeof globalThis.fetch,
): Promise<boolean> {
  if (!URL.canParse(issuer)) return false;
  const provider = new URL(issuer);
  if (provider.host === new URL(tokenEndpoint).host) return true;
  const metadata = await new Discovery(provider, fetch).firstMetadata(issuerMetadataUrls(provider));
  return metadata?.tokenEndpoint === tokenEndpoint;
}

/** The scopes that a server advertises. Never fails: without them the provider asks for its usual ones. */
export async function fetchResourceScopes(serverUrl: string, fetch: typeof globalThis.fetch): Promise<string[]> {
  const server = new URL(serverUrl);
  const discovery = new Discovery(server, fetch);
  for (const url of resourceMetadataUrls(server)) {
    const { data } = resourceScopes.safeParse(await discovery.document(url));
    if (data)
      return data.scopes_supported.filter((scope) => typeof scope === "string" && SCOPE.test(scope)) as string[];
  }
  return [];
}

function resourceMetadataUrls(server: URL): Iterable<string> {
  const base = server.origin + PROTECTED_RESOURCE_WELL_KNOWN;
  return new Set([base + pathOf(server), base]);
}

function issuerMetadataUrls(issuer: URL): Iterable<string> {
  const bases = [issuer.origin + AS_WELL_KNOWN, issuer.origin + OIDC_WELL_KNOWN];
  return new Set(bases.flatMap((base) => [base + pathOf(issuer), base]));
}

function pathOf({ pathname }: URL): string {
  return pathname === "/" ? "" : pathname;
}

/** Whether the same request may succeed a moment later. */
function mayPass(error: unknown): boolean {
  if (error instanceof UnreadableAnswer) return false;
  return !(error instanceof RefusedOAuthRequest) || [408, 429].includes(error.status) || error.status >= 500;
}
