/*
 * Plays both an authorization server and the MCP server that it guards, from one HTTP server on
 * loopback. The path of a request picks the part: metadata, registration and tokens are plain JSON
 * answers, while the MCP paths check the bearer token and then hand over to the SDK. Handlers read
 * the returned `provider` object anew on each request, so a test can change lifetimes, waits and
 * metadata while the server runs.
 */
import type { IncomingMessage } from "node:http";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";
import { McpServer } from "@modelcontextprotocol/sdk/server/mcp.js";
import { StreamableHTTPServerTransport } from "@modelcontextprotocol/sdk/server/streamableHttp.js";
import { onTestFinished } from "vitest";

type Provider = {
  /** Of the MCP server, which has the tool `whoami`. */
  mcpUrl: string;
  /** What applications asked tokens for, in order. */
  grants: string[];
  /** How long its next tokens live, in seconds. */
  lifetime: number;
  /** What the next tokens wait for. */
  beforeTokens: Promise<unknown>;
  /** What the MCP server waits for. */
  beforeTools: Promise<unknown>;
  /** What it says of itself beside the usual. */
  metadata: { authorization_endpoint?: string; token_endpoint?: string };
};

/** A remote MCP server behind a provider of which each token to renew with works once. */
export async function startMcpProvider(): Promise<Provider> {
  const provider: Provider = {
    mcpUrl: "",
    grants: [],
    lifetime: 3_600,
    beforeTokens: Promise.resolve(),
    beforeTools: Promise.resolve(),
    metadata: {},
  };
  // Counts the grants so far, and so names the pair of tokens that is valid now. After the first
  // grant `access-1` and `refresh-1` work; renewing raises it to 2, and from then on `access-1`
  // gets 401 and `refresh-1` gets 400.
  let count = 0;

  const server = createServer(async (request, response) => {
    const answer = (body: unknown, status = 200) => response.writeHead(status).end(JSON.stringify(body));
    const { origin } = new URL(provider.mcpUrl);
    switch (request.url) {
      case "/.well-known/oauth-authorization-server":
        return answer({
          authorization_endpoint: `${origin}/authorize?tenant=1`,
          token_endpoint: `${origin}/token`,
          registration_endpoint: `${origin}/register`,
          ...provider.metadata,
        });
      case "/register":
        return answer({ client_id: "tarnwick" });
      case "/token": {
        const asked = new URLSearchParams(await text(request));
        // Noted before the wait, so a test can see a request that is still held back.
        provider.grants.push(asked.get("grant_type")!);
        await provider.beforeTokens;
        // Compared after the wait: of two renewals held with the same token, the first raises the
        // count and the second fails.
        if (asked.has("refresh_token") && asked.get("refresh_token") !== `refresh-${count}`) {
          return answer({ error: "invalid_grant" }, 400);
        }
        count++;
        return answer({
          access_token: `access-${count}`,
          refresh_token: `refresh-${count}`,
          expires_in: provider.lifetime,
        });
      }
      case "/mcp":
      case "/api/metabase-mcp":
        await provider.beforeTools;
        if (request.headers.authorization !== `Bearer access-${count}`) return answer({}, 401);
        return answerMcp(request, response);
      default:
        return answer({}, 404);
    }
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  provider.mcpUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}/mcp`;
  return provider;
}

/**
 * Builds a server and a transport for this one request, so no session carries over. `whoami`
 * returns the authorization header, which shows the token that a call came with.
 */
async function answerMcp(...[request, response]: Parameters<StreamableHTTPServerTransport["handleRequest"]>) {
  const mcp = new McpServer({ name: "provider", version: "1.0.0" });
  mcp.registerTool("whoami", {}, () => ({ content: [{ type: "text", text: request.headers.authorization! }] }));
  const transport = new StreamableHTTPServerTransport({ enableJsonResponse: true });
  await mcp.connect(transport);
  await transport.handleRequest(request satisfies IncomingMessage, response);
}
