/*
 * Starts the relay script as a child process and talks to it over stdio with an MCP client, as an
 * agent would. A call travels from the client through the relay to a ThreadMcpHost over HTTP, then
 * through ThreadMcpRoutes to relayRoutes, which here asks two in-memory functions instead of
 * connected servers. The run and the tokens share the database that busyThread sets up, so the
 * minted token names a run that the host can find.
 */
import { join } from "node:path";
import { Client } from "@modelcontextprotocol/sdk/client/index.js";
import { StdioClientTransport } from "@modelcontextprotocol/sdk/client/stdio.js";
import { expect, onTestFinished, test } from "vitest";
import { busyThread } from "#test/runs.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { Callers } from "./host/callers.ts";
import { ThreadMcpHost } from "./host/host.ts";
import { ThreadMcpRoutes } from "./host/routes.ts";
import { ThreadMcpTokens } from "./host/tokens.ts";
import { relayRoutes } from "./relay-routes.ts";

const RELAY = join(import.meta.dirname, "../../../lib/mcp/servers/local-mcp-relay.ts");

test("an agent reaches the listed tools of a connected server, and no others", async () => {
  const { database, runs, working } = await busyThread();
  const tokens = new ThreadMcpTokens(database);
  const routes = new ThreadMcpRoutes(
    relayRoutes({
      // Gives an empty list for a name other than "shop", which is what the check of "bank" at the
      // end rests on.
      list: async (_, server) => (server === "shop" ? [{ name: "find", inputSchema: { type: "object" } }] : []),
      async call(_, { tool, arguments: { size } }) {
        // Null comes back as a 403 and a thrown error as a 502 with its message; the last two
        // calls on the shop tell these apart by their text.
        if (tool !== "find") return null;
        if (!size) throw new Error("Which size?");
        return { content: [{ type: "text", text: `Size ${size} is in stock.` }] };
      },
    }),
    new Callers({ tokens, runs }),
  );
  const host = await ThreadMcpHost.start((request) => routes.answer(request), {
    dataDir: await temporaryFolder(),
    log: () => {},
  });
  onTestFinished(() => host.close());
  const agentOf = async (server: string) => {
    const agent = new Client({ name: "agent", version: "1" });
    const env = {
      TARN_QUERY_ID: working.id,
      TARN_SERVER_URL: host.url,
      TARN_LOCAL_MCP_TOKEN: tokens.mint(working.id),
      TARN_MCP_SERVER_NAME: server,
    };
    await agent.connect(new StdioClientTransport({ command: process.execPath, args: [RELAY], env }));
    onTestFinished(() => agent.close());
    return agent;
  };

  const shop = await agentOf("shop");
  const call = async (name: string, args = {}) => (await shop.callTool({ name, arguments: args })).content;
  expect((await shop.listTools()).tools.map(({ name }) => name)).toEqual(["find"]);
  expect(await call("find", { size: 58 })).toEqual([{ type: "text", text: "Size 58 is in stock." }]);
  // Without a size the call throws, yet callTool still resolves: the failure arrives as text
  // content that the agent can read.
  expect(await call("find")).toEqual([{ type: "text", text: "Which size?" }]);
  expect(await call("sell")).toEqual([
    { type: "text", text: "You do not have permission to use this integration tool." },
  ]);
  expect((await (await agentOf("bank")).listTools()).tools).toEqual([]);
});
