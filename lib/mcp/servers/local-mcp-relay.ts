import { z } from "zod";
import { Application } from "./application.ts";
import { serveStdio } from "./serve-stdio.ts";

const environment = z
  .object({
    TARN_QUERY_ID: z.string(),
    TARN_SERVER_URL: z.string(),
    TARN_LOCAL_MCP_TOKEN: z.string(),
    TARN_MCP_SERVER_NAME: z.string(),
  })
  .parse(process.env);
const server = environment.TARN_MCP_SERVER_NAME;
const application = new Application({
  runId: environment.TARN_QUERY_ID,
  serverUrl: environment.TARN_SERVER_URL,
  token: environment.TARN_LOCAL_MCP_TOKEN,
});

serveStdio({
  name: server,
  async list() {
    try {
      const answer = await application.ask(
        "POST /api/mcp-relay/list",
        { server },
        { signal: new AbortController().signal },
      );
      return z.array(z.looseObject({})).parse(answer["tools"]);
    } catch (error) {
      // The agent would take a failure for one of all its servers.
      console.error(`The tools of ${server} could not be read.`, error);
      return [];
    }
  },
  // The application itself sees to it that the server answers in time.
  call: ({ name: tool, arguments: args }, signal) =>
    application.ask("POST /api/mcp-relay/call", { server, tool, arguments: args }, { signal, timeoutMs: null }),
});
