import type { LocalMcpType } from "#ipc/mcp.ts";
import { McpIntegrationError, McpRefused } from "#shared/mcp/refused.ts";
import type { McpCredentialPayload } from "./credential-payload.ts";

/** The address as it is kept and used from now on, or why it can't be used. */
export type UrlRuleResult = { url: string } | { error: string };

/** What a request to connect says of its credential, without the values. */
export type McpConnectFacts = {
  hasToken: boolean;
  /** A token or a header. */
  hasCredential: boolean;
  envNames: readonly string[];
};

type ServerType = Pick<
  LocalMcpType,
  "custom" | "mcpCommand" | "mcpConnectionType" | "mcpServerUrl" | "name" | "remoteInstancePath"
>;

/** Names only: what a name leads to can change between the check and the request. */
const LOOPBACK_HOST = /^(localhost|127\.0\.0\.1|\[::1\]|.*\.localhost)$/;

/** What the person is told, by the form in which they type an address and by the server that is to use it. */
export const REMOTE_MCP_URL_MESSAGES = {
  form: {
    invalid: "Remote server URL is invalid.",
    protocol: "Remote server URLs must use HTTP or HTTPS.",
    "https-required": "Credentialed remote servers must use HTTPS.",
    "url-credentials": "URL credentials are not allowed",
  },
  server: {
    invalid: "Remote MCP server URL is invalid.",
    protocol: "Remote MCP server URL must use HTTP or HTTPS.",
    "https-required":
      "Remote MCP servers with bearer tokens or OAuth must use HTTPS. Only localhost HTTP is allowed in development.",
    "url-credentials": "URL credentials are not allowed",
  },
};

type RemoteUrlCheck = { url: URL; problem: null } | { problem: keyof typeof REMOTE_MCP_URL_MESSAGES.server };

type UrlRuleOptions = {
  hasCredential: boolean;
  /** Whether credentials may go to this computer unencrypted. */
  loopbackHttp?: boolean;
};

/** Credentials travel encrypted, or stay on this computer. */
export function checkRemoteMcpUrl(
  text: string,
  { hasCredential, loopbackHttp = true }: UrlRuleOptions,
): RemoteUrlCheck {
  const url = URL.parse(text.trim());
  if (!url) return { problem: "invalid" };
  if (!["http:", "https:"].includes(url.protocol)) return { problem: "protocol" };
  const namesUser = Boolean(url.username || url.password);
  const staysHere = loopbackHttp && LOOPBACK_HOST.test(url.hostname);
  if (url.protocol === "http:" && (hasCredential || namesUser) && !staysHere) {
    return { problem: "https-required" };
  }
  return namesUser ? { problem: "url-credentials" } : { url, problem: null };
}

export function localMcpUrlRule(text: string, options: UrlRuleOptions): UrlRuleResult {
  const check = checkRemoteMcpUrl(text, options);
  return check.problem === null ? { url: check.url.href } : { error: REMOTE_MCP_URL_MESSAGES.server[check.problem] };
}

export function localRemoteMcpUrl(text: string, options: { hasCredential: boolean }): string {
  return allowed(localMcpUrlRule(text, options));
}

function allowed(result: UrlRuleResult): string {
  if ("error" in result) throw new McpRefused(result.error);
  return result.url;
}

/** The address of the MCP server on the person's own instance of a service. */
export function instanceMcpServerUrl(text: string, path: string): UrlRuleResult {
  const instance = text.trim();
  if (!instance) return { error: "Enter your instance URL." };
  const url = URL.parse(/^[a-z][a-z0-9+.-]*:\/\//i.test(instance) ? instance : `https://${instance}`);
  if (!url) return { error: "Instance URL is invalid." };
  const place = url.pathname.replace(/\/+$/, "");
  url.pathname = place.endsWith(path) ? place : place + path;
  url.search = "";
  url.hash = "";
  return localMcpUrlRule(url.href, { hasCredential: true });
}

/** Whether a request to connect brings what the server needs. Gives the reason why not. */
export function checkMcpConnect(type: ServerType, facts: McpConnectFacts): McpIntegrationError | null {
  if (type.mcpConnectionType === "local") return checkLocal(type, facts);
  if (type.mcpServerUrl) {
    const result = localMcpUrlRule(type.mcpServerUrl, facts);
    if ("error" in result) return new McpIntegrationError(result.error);
  }
  if (type.remoteInstancePath) {
    return new McpIntegrationError(`${type.name} connects through OAuth. Use Authorize instead.`);
  }
  // A server that the person added may need headers, or nothing.
  if (type.custom || facts.hasToken) return null;
  return new McpIntegrationError("Remote MCP connections require a bearer token.");
}

function checkLocal({ mcpCommand }: ServerType, { envNames }: McpConnectFacts): McpIntegrationError | null {
  if (!mcpCommand) return new McpIntegrationError("Local MCP preset has no command configured.", "misconfigured");
  const missing = Object.keys(mcpCommand.environment ?? {}).filter((name) => !envNames.includes(name));
  if (missing.length === 0) return null;
  return new McpIntegrationError(`Missing required environment values: ${missing.join(", ")}`);
}

/** The address of the server to sign in to. */
export function resolveMcpOAuthServerUrl(type: ServerType, instanceUrl = ""): string {
  if (type.mcpConnectionType === "local") {
    throw new McpRefused("This MCP integration uses local execution and does not support OAuth.");
  }
  if (type.remoteInstancePath) return allowed(instanceMcpServerUrl(instanceUrl, type.remoteInstancePath));
  if (!type.mcpServerUrl) throw new McpRefused("Remote MCP server URL is not configured.");
  return localRemoteMcpUrl(type.mcpServerUrl, { hasCredential: true });
}

/** The address that a stored connection uses, if it has one. */
export function remoteMcpServerUrl(
  type: Pick<ServerType, "mcpServerUrl" | "remoteInstancePath">,
  payload: McpCredentialPayload,
): string | undefined {
  if (payload.kind !== "remote") return undefined;
  return (type.remoteInstancePath ? payload.serverUrl : type.mcpServerUrl) ?? undefined;
}

export function remoteMcpPayloadHasCredential(payload: McpCredentialPayload): boolean {
  if (payload.kind !== "remote") return false;
  return Boolean(payload.accessToken || payload.refreshToken || Object.keys(payload.headers ?? {}).length > 0);
}
