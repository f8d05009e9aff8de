/*
 * Runs the search for a server's OAuth provider against an in-memory web, and checks both its
 * outcome and the exact requests it made. A table of documents keyed by address stands in for the
 * network, and each address asked is recorded in order. That record shows what the outcome alone
 * can't: which addresses were tried first, and which were retried.
 */
import { expect, test } from "vitest";
import { fetchOAuthMetadata, fetchResourceScopes } from "./discovery.ts";

const METADATA = { authorization_endpoint: "https://auth/authorize", token_endpoint: "https://auth/token" };
const FOUND = { authorizationEndpoint: "https://auth/authorize", tokenEndpoint: "https://auth/token" };
/**
 * The blank entry comes first on purpose: the search has to skip it and take the second.
 */
const POINTER = { authorization_servers: [" ", "https://auth/tenant"] };
const AS = "/.well-known/oauth-authorization-server";
const OIDC = "/.well-known/openid-configuration";
const RESOURCE = "/.well-known/oauth-protected-resource";

/** Answers with these documents, or with a status or a text, and else with 404. */
function web(documents: Record<string, unknown>) {
  const asked: string[] = [];
  const fetch = async (input: string | URL | Request) => {
    const url = String(input);
    asked.push(url);
    const found = documents[url] ?? 404;
    if (typeof found === "number") return new Response("<html>", { status: found });
    return new Response(typeof found === "string" ? found : JSON.stringify(found));
  };
  return { asked, fetch };
}

// In the second case the HTML page is unreadable and so isn't retried. The pointer then leads to
// the tenant, whose plain HTTP token endpoint disqualifies that whole document, and the search
// goes on to the last address. In the fourth, 503 may pass, so it is asked three times, with real
// waits of 200 and 400 ms, while 404 is asked once.
test.each([
  ["https://host/mcp", { [`https://host${AS}`]: METADATA }, FOUND, [`https://host${AS}`]],
  [
    "https://host/mcp",
    {
      [`https://host${AS}`]: "<html>A page for every address</html>",
      [`https://host${RESOURCE}/mcp`]: POINTER,
      [`https://auth${AS}/tenant`]: { ...METADATA, token_endpoint: "http://auth/token" },
      [`https://auth${OIDC}`]: METADATA,
    },
    FOUND,
    [
      `https://host${AS}`,
      `https://host${RESOURCE}/mcp`,
      `https://auth${AS}/tenant`,
      `https://auth${AS}`,
      `https://auth${OIDC}/tenant`,
      `https://auth${OIDC}`,
    ],
  ],
  [
    "https://host/",
    {},
    `MCP server https://host did not expose OAuth metadata: no ${AS} and no ${RESOURCE} authorization-server pointer.`,
    [`https://host${AS}`, `https://host${RESOURCE}`],
  ],
  [
    "https://host/",
    { [`https://host${AS}`]: 503 },
    "Could not reach the OAuth discovery endpoints for https://host (transient network/server error — the metadata may exist but was unreachable). Try again.",
    [...Array(3).fill(`https://host${AS}`), `https://host${RESOURCE}`],
  ],
  [
    "https://host/",
    { [`https://host${RESOURCE}`]: { authorization_servers: ["http://auth"] } },
    "Discovered OAuth authorization server is not allowed: Remote MCP servers with bearer tokens or OAuth must use HTTPS. Only localhost HTTP is allowed in development.",
    [`https://host${AS}`, `https://host${RESOURCE}`],
  ],
])("finds the provider of %s (%#)", async (server, documents, expected, requests) => {
  const { asked, fetch } = web(documents);
  // A failure becomes its message, so one column can hold either metadata or an error text.
  const found = await fetchOAuthMetadata(server, fetch).catch((error) => error.message);
  expect(found).toEqual(expected);
  expect(asked).toEqual(requests);
});

test.each([
  ["https://host/mcp", undefined],
  ["http://localhost:1/mcp", "http://localhost:2/register"],
])("%s names an endpoint of this computer only if it runs here itself", async (server, registrationEndpoint) => {
  const metadata = { ...METADATA, registration_endpoint: "http://localhost:2/register" };
  const { fetch } = web({ [new URL(server).origin + AS]: metadata });
  // For the HTTPS server the local endpoint invalidates the whole document, so the search fails
  // and `found` is undefined.
  const found = await fetchOAuthMetadata(server, fetch).catch(() => undefined);
  expect(found?.registrationEndpoint).toBe(registrationEndpoint);
});

test("asks for no scope that can't be sent", async () => {
  const { fetch } = web({ [`https://host${RESOURCE}`]: { scopes_supported: ["read", "write x", 'a"b', 1] } });
  // The blank, the quote and the number each rule out an entry. The address ending in /mcp answers
  // 404 first, so this also covers the fallback to the plain one.
  expect(await fetchResourceScopes("https://host/mcp", fetch)).toEqual(["read"]);
});
