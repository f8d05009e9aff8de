import { z } from "zod";

const PARSE_ERROR = -32_700;
const INVALID_REQUEST = -32_600;
const METHOD_NOT_FOUND = -32_601;
const INVALID_PARAMS = -32_602;

/** What is served here is the same in all of them. The latest comes first. */
const VERSIONS = ["2025-11-25", "2025-06-18", "2025-03-26", "2024-11-05"];

const requestId = z.union([z.string(), z.number()]);
const messageSchema = z.object({
  /** Absent when no answer is wanted. */
  id: requestId.optional(),
  method: z.string(),
  params: z.looseObject({}).default({}),
});
const callSchema = z.object({
  name: z.string(),
  arguments: z.record(z.string(), z.unknown()).default({}),
  _meta: z.looseObject({}).default({}),
});
const cancelledSchema = z.object({ requestId });

export type ToolCall = z.infer<typeof callSchema>;
/** As the protocol has it: a list of content, and whether the call failed. */
export type ToolCallResult = Readonly<Record<string, unknown>>;

export type ServedTool = {
  name: string;
  description?: string | undefined;
  /** A JSON schema. */
  inputSchema: object;
  annotations?: { readOnlyHint?: boolean | undefined } | undefined;
};

export type ServedTools = {
  /** The server's name. */
  name: string;
  list(): Promise<readonly ServedTool[]> | readonly ServedTool[];
  /** What it throws is told to the agent as the call's failure. */
  call(call: ToolCall, signal: AbortSignal): Promise<ToolCallResult>;
};

/** A server's side of MCP for what agents want of it: tools. Whoever holds the connection brings the messages. */
export class ToolProtocol {
  readonly #served: ServedTools;
  readonly #calls = new Map<string | number, AbortController>();

  constructor(served: ServedTools) {
    this.#served = served;
  }

  /** The answer to a message of the client, as it came, or null when it wants none. */
  async answer(text: string): Promise<object | null> {
    let message: unknown;
    try {
      message = JSON.parse(text);
    } catch {
      return { jsonrpc: "2.0", id: null, ...failure(PARSE_ERROR, "This is no JSON.") };
    }
    const { data: request } = messageSchema.safeParse(message);
    if (!request) return { jsonrpc: "2.0", id: null, ...failure(INVALID_REQUEST, "This is no request.") };
    const { id, method, params } = request;
    if (id !== undefined) return { jsonrpc: "2.0", id, ...(await this.#respond(id, method, params)) };
    if (method === "notifications/cancelled")
      this.#calls.get(cancelledSchema.safeParse(params).data?.requestId ?? "")?.abort();
    return null;
  }

  /** Ends all calls, since nobody waits for them any more. */
  [Symbol.dispose](): void {
    for (const call of this.#calls.values()) call.abort();
  }

  async #respond(id: string | number, method: string, params: Record<string, unknown>): Promise<object> {
    switch (method) {
      case "initialize": {
        const serverInfo = { name: this.#served.name, version: "1" };
        // A client that knows none of these versions ends the connection.
        const protocolVersion = VERSIONS.find((version) => version === params["protocolVersion"]) ?? VERSIONS[0];
        return { result: { protocolVersion, capabilities: { tools: {} }, serverInfo } };
      }
      case "ping":
        return { result: {} };
      case "tools/list":
        return { result: { tools: await this.#served.list() } };
      case "tools/call": {
        const { data: call } = callSchema.safeParse(params);
        return call ? { result: await this.#call(id, call) } : failure(INVALID_PARAMS, "This is no call of a tool.");
      }
      default:
        return failure(METHOD_NOT_FOUND, `${method} is not available.`);
    }
  }

  async #call(id: string | number, call: ToolCall): Promise<ToolCallResult> {
    const stop = new AbortController();
    this.#calls.set(id, stop);
    try {
      return await this.#served.call(call, stop.signal);
    } catch (error) {
      const text = error instanceof Error ? error.message : String(error);
      return { content: [{ type: "text", text }], isError: true };
    } finally {
      this.#calls.delete(id);
    }
  }
}

const failure = (code: number, message: string) => ({ error: { code, message } });
