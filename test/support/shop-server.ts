import { createServer } from "node:http";
import { listenForRuns } from "./thread-socket.ts";

/** The input of a run that has one of the person's own servers, whose tool `find_hats` always gives this text. */
export async function withShop(text: string) {
  const answer = JSON.stringify({ content: [{ type: "text", text }] });
  const application = createServer((_, response) => response.end(answer));
  const environment = {
    TARN_QUERY_ID: "run",
    TARN_SERVER_URL: await listenForRuns(application),
    TARN_LOCAL_MCP_TOKEN: "token",
    TARN_MCP_SERVER_NAME: "shop",
  };
  const shop = {
    type: "local" as const,
    command: ["node", "/engine/local-mcp-relay.cjs"],
    environment,
    toolCatalog: [{ name: "find_hats", inputSchema: { type: "object" } }],
  };
  return { mcp: { api: { servers: { shop }, names: [] } } };
}
