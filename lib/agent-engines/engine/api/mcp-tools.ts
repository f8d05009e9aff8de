import { createHash } from "node:crypto";
import { Client } from "@modelcontextprotocol/sdk/client/index.js";
import { StdioClientTransport } from "@modelcontextprotocol/sdk/client/stdio.js";
import type { CallToolResult } from "@modelcontextprotocol/sdk/types.js";
import type { Log } from "#lib/log.ts";
import type { McpServerEntry } from "../../run-payload.ts";
import { outcomeOf } from "../call-tool.ts";
import type { ToolContent, ToolOutcome } from "../tool.ts";
import type { ModelTool } from "./model-tool.ts";

/** As long as the slowest tool takes that waits by design. */
const MAX_CALL_MS = 80 * 60_000;
const MAX_NAME = 64;

type ListedTool = NonNullable<McpServerEntry["toolCatalog"]>[number];

/** The tools of a run's MCP servers, each under its server's name. A server that does not start has none. */
export async function mcpTools(
  servers: Record<string, McpServerEntry>,
  { ending, log }: { ending: DisposableStack; log: Log },
): Promise<ModelTool[]> {
  const tools = await Promise.all(
    Object.entries(servers).map(async ([name, entry]) => {
      const server = ending.use(new McpServer(name, entry));
      try {
        const listed = entry.toolCatalog ?? (await server.list());
        return listed.map((tool) => server.tool(tool));
      } catch (error) {
        log(`The MCP server ${name} does not tell its tools, so the run goes on without them.`, error);
        return [];
      }
    }),
  );
  return tools.flat();
}

/** A server program, which starts when it is first needed. */
class McpServer implements Disposable {
  readonly #name: string;
  readonly #entry: McpServerEntry;
  #client: Promise<Client> | null = null;
  #transport: StdioClientTransport | null = null;

  constructor(name: string, entry: McpServerEntry) {
    this.#name = name;
    this.#entry = entry;
  }

  async list(): Promise<ListedTool[]> {
    const client = await this.#connected();
    return (await client.listTools()).tools;
  }

  tool({ name, description = "", inputSchema, annotations }: ListedTool): ModelTool {
    return {
      name: acceptableName(`${this.#name}__${name}`),
      description,
      inputSchema,
      changes: annotations?.readOnlyHint !== true,
      call: (args, { signal }) =>
        outcomeOf(async () => {
          const client = await this.#connected();
          const call = { name, arguments: args as Record<string, unknown> };
          const options = { signal, timeout: MAX_CALL_MS, resetTimeoutOnProgress: true };
          return toOutcome((await client.callTool(call, undefined, options)) as CallToolResult);
        }),
    };
  }

  /** Ends the program at once: it keeps nothing, and the end of the run would wait for it. */
  [Symbol.dispose](): void {
    const pid = this.#transport?.pid;
    if (!pid) return;
    try {
      process.kill(pid);
    } catch {} // It has ended.
  }

  #connected(): Promise<Client> {
    this.#client ??= this.#connect().catch((error) => {
      this.#client = null; // The next call tries again.
      throw error;
    });
    return this.#client;
  }

  async #connect(): Promise<Client> {
    const [command, ...args] = this.#entry.command;
    const client = new Client({ name: "tarnwick", version: "1" });
    client.onclose = () => {
      this.#client = null;
      this.#transport = null;
    };
    const env = this.#entry.environment ?? {};
    this.#transport = new StdioClientTransport({ command: command!, args, env });
    await client.connect(this.#transport);
    return client;
  }
}

/** Providers refuse a whole request over a name that is too long or has other characters. */
function acceptableName(name: string): string {
  const plain = name.replace(/[^\w-]/g, "_");
  if (plain.length <= MAX_NAME) return plain;
  const mark = createHash("sha256").update(name).digest("hex").slice(0, 8);
  return `${plain.slice(0, MAX_NAME - mark.length - 1)}_${mark}`;
}

function toOutcome({ content, isError }: CallToolResult): ToolOutcome {
  return {
    ok: !isError,
    content: content.map((part): ToolContent => {
      if (part.type === "image") return { type: "image", mediaType: part.mimeType, base64: part.data };
      return { type: "text", text: part.type === "text" ? part.text : JSON.stringify(part) };
    }),
  };
}
