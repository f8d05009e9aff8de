// An MCP server over standard input and output for tests, with one tool that greets.
import { McpServer } from "@modelcontextprotocol/sdk/server/mcp.js";
import { StdioServerTransport } from "@modelcontextprotocol/sdk/server/stdio.js";
import { z } from "zod";

const server = new McpServer({ name: "greeting", version: "1" });
server.registerTool("greet", { description: "Greets.", inputSchema: { name: z.string() } }, ({ name }) => ({
  content: [{ type: "text", text: `Hello ${name}, from ${process.env["GREETER"]}.` }],
}));
await server.connect(new StdioServerTransport());
