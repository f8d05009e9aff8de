// An MCP server over standard input and output with one tool, of the name that it is given. The tool tells the length of
// the key that the server has, never the key.
import { McpServer } from "@modelcontextprotocol/sdk/server/mcp.js";
import { StdioServerTransport } from "@modelcontextprotocol/sdk/server/stdio.js";

const [tool = "look"] = process.argv.slice(2);
const server = new McpServer({ name: "local", version: "1.0.0" });
server.registerTool(tool, { description: "Looks." }, () => {
  const { length } = process.env["SHOP_KEY"] ?? "";
  return { content: [{ type: "text", text: `${tool} with a key of ${length} letters` }] };
});
await server.connect(new StdioServerTransport());
