import { z } from "zod";
import { Application } from "./application.ts";
import type { ServedTools } from "./tool-protocol.ts";

const environmentSchema = z.object({
  TARN_QUERY_ID: z.string(),
  TARN_SERVER_URL: z.string(),
  TARN_LOCAL_MCP_TOKEN: z.string(),
  TARN_MCP_SERVER_NAME: z.string(),
});

const toolsSchema = z.array(z.looseObject({ name: z.string(), inputSchema: z.looseObject({}) }));

/** The tools of one of the person's own servers, which the application itself calls. */
export function relayServer(variables: Readonly<Record<string, string | undefined>>): ServedTools {
  const environment = environmentSchema.parse(variables);
  const server = environment.TARN_MCP_SERVER_NAME;
  const application = new Application({
    runId: environment.TARN_QUERY_ID,
    serverUrl: environment.TARN_SERVER_URL,
    token: environment.TARN_LOCAL_MCP_TOKEN,
  });
  return {
    name: server,
    async list() {
      try {
        const answer = await application.ask(
          "POST /api/mcp-relay/list",
          { server },
          { signal: new AbortController().signal },
        );
        return toolsSchema.parse(answer["tools"]);
      } catch (error) {
        // The agent would take a failure for one of all its servers.
        console.error(`The tools of ${server} could not be read.`, error);
        return [];
      }
    },
    // The application itself sees to it that the server answers in time.
    call: ({ name: tool, arguments: args }, signal) =>
      application.ask("POST /api/mcp-relay/call", { server, tool, arguments: args }, { signal, timeoutMs: null }),
  };
}
