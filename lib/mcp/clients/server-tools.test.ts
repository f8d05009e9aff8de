import { existsSync } from "node:fs";
import { readFile } from "node:fs/promises";
import type { IncomingMessage, ServerResponse } from "node:http";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { McpServer } from "@modelcontextprotocol/sdk/server/mcp.js";
import { SSEServerTransport } from "@modelcontextprotocol/sdk/server/sse.js";
import { StreamableHTTPServerTransport } from "@modelcontextprotocol/sdk/server/streamableHttp.js";
import type { FetchLike } from "@modelcontextprotocol/sdk/shared/transport.js";
import { expect, onTestFinished, test } from "vitest";
import { isAlive } from "#test/is-alive.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { localMcpFetch } from "../../network/no-redirect-fetch.ts";
import { RunClients } from "./run-clients.ts";
import { localClient, remoteClients } from "./server-client.ts";
import { callServerTool, listToolsForServer } from "./server-tools.ts";

const PROGRAM = join(import.meta.dirname, "../../../test/support/local-mcp-server.ts");
const TOO_MUCH = "x".repeat(50_000_000);

type Answer = (request: IncomingMessage, response: ServerResponse) => unknown;

/** A run that calls, and waits until the signal aborts. */
const calling = ({ fetch: base = fetch as FetchLike, signal = new AbortController().signal } = {}) => ({
  fetch: base,
  runClients: new RunClients(),
  run: { runId: "run", signal },
});

/** A server that answers so, with what it was asked. */
async function serve(answer: Answer) {
  const asked: string[] = [];
  const server = createServer((request, response) => {
    asked.push(`${request.method} ${request.url}`);
    void answer(request, response);
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/mcp`;
  return {
    asked,
    remote: { type: "remote" as const, url, accessToken: "secret-token" },
    fetch: localMcpFetch(url, fetch),
  };
}

function shop(): McpServer {
  const server = new McpServer({ name: "shop", version: "1.0.0" });
  server.registerTool("look", {}, () => ({ content: [{ type: "text", text: "Hats" }] }));
  return server;
}

const overHttp: Answer = async (request, response) => {
  const transport = new StreamableHTTPServerTransport({});
  await shop().connect(transport);
  await transport.handleRequest(request, response);
};

/** The older way alone. */
function overEvents(): Answer {
  let events: SSEServerTransport | undefined;
  return async (request, response) => {
    if (request.method === "GET") {
      events = new SSEServerTransport("/messages", response);
      await shop().connect(events);
    } else if (request.url?.startsWith("/messages")) await events!.handlePostMessage(request, response);
    else response.writeHead(405).end();
  };
}

/** Answers the call of a tool in this way, and all else well. */
const onCall =
  (answer: Answer): Answer =>
  async (request, response) => {
    const body = request.method === "POST" ? JSON.parse(await text(request)) : undefined;
    if (body?.method === "tools/call") return answer(request, response);
    const transport = new StreamableHTTPServerTransport({});
    await shop().connect(transport);
    await transport.handleRequest(request, response, body);
  };

test.each([
  ["HTTP", overHttp],
  ["the older HTTP with events", overEvents()],
])("a server that speaks %s is listed and called", async (_, answer) => {
  const { fetch, remote } = await serve(answer);
  expect(await listToolsForServer(remote, fetch)).toEqual([{ name: "look", inputSchema: expect.anything() }]);
  expect(await callServerTool(remote, "look", {}, calling({ fetch }))).toEqual({
    content: [{ type: "text", text: "Hats" }],
  });
});

test.each<[string, Answer, RegExp]>([
  ["leads elsewhere", (_, response) => response.writeHead(307, { location: "http://127.0.0.1:9/" }).end(), /redirect/],
  [
    "refuses the token and repeats it",
    (_, response) => response.writeHead(500).end("secret-token"),
    /^((?!secret-token).)*$/,
  ],
  [
    "answers 50 MB",
    (_, response) => response.writeHead(200, { "content-type": "application/json" }).end(JSON.stringify(TOO_MUCH)),
    /^The server sent more than 10 MB\.$/,
  ],
  [
    "breaks off its answer",
    (_, response) => {
      response.writeHead(200, { "content-type": "text/event-stream" }).write(": wait\n\n");
      response.destroy();
    },
    /./,
  ],
])("a call fails whose server %s, and is never sent twice", async (_, answer, message) => {
  const calls: unknown[] = [];
  const { fetch, remote } = await serve(
    onCall((request, response) => {
      calls.push(request.url);
      return answer(request, response);
    }),
  );
  await expect(callServerTool(remote, "look", {}, calling({ fetch }))).rejects.toThrow(message);
  expect(calls).toEqual(["/mcp"]);
});

test.each([
  ["is not there", ["no-such-program"], /^no-such-program is not installed on this computer\.$/],
  ["ends at once", ["false"], /^The server ended before it answered\.$/],
  [
    "writes 50 MB",
    ["sh", "-c", "yes $(printf %01000d) | head -c 50000000; sleep 100"],
    /^The server sent more than 10 MB\.$/,
  ],
])("a program fails that %s", async (_, command, message) => {
  const server = { type: "local" as const, command, environment: { PATH: process.env["PATH"]! } };
  await expect(listToolsForServer(server, fetch)).rejects.toThrow(message);
});

/** A program that answers each listing with these tools, and always has more. */
const listing = (tools: unknown[], nextCursor?: string) => {
  const result = { protocolVersion: "2025-06-18", capabilities: {}, serverInfo: { name: "", version: "" } };
  const script = `require("readline").createInterface({ input: process.stdin }).on("line", (line) => {
    const { id } = JSON.parse(line);
    const result = ${JSON.stringify({ ...result, tools, nextCursor })};
    if (id !== undefined) console.log(JSON.stringify({ jsonrpc: "2.0", id, result }));
  })`;
  return { type: "local" as const, command: [process.execPath, "-e", script], environment: {} };
};

test("only tools are listed that providers of models accept", async () => {
  const inputSchema = { type: "object" };
  const tools = [
    { name: "look", description: null, inputSchema: { properties: { hat: {} }, anyOf: [{ required: ["hat"] }] } },
    { name: "look", description: "Another.", inputSchema },
    { name: "", inputSchema },
    { name: "sell", inputSchema: { type: "string" } },
    { name: "buy" },
  ];
  expect(await listToolsForServer(listing(tools), fetch)).toEqual([
    { name: "look", inputSchema: { type: "object", properties: { hat: {} } } },
  ]);
});

test("a server whose tools would fill what a model can read is refused", async () => {
  const endless = listing([{ name: "look", description: "x".repeat(50_000), inputSchema: {} }], "more");
  await expect(listToolsForServer(endless, fetch)).rejects.toThrow("at more length than agents can read");
});

test("a server that hangs is given up", async () => {
  const { fetch, remote } = await serve(() => {});
  const hanging = { type: "local" as const, command: ["sleep", "100"], environment: { PATH: process.env["PATH"]! } };
  for (const open of [() => localClient("test", hanging), ...remoteClients("test", remote, fetch)]) {
    await using client = open();
    await expect(client.connect(50)).rejects.toThrow("connect timed out after 50ms");
  }
});

test("a program gets no variables of ours, and ends with all that it started", async () => {
  const told = join(await temporaryFolder(), "told");
  // As many programs do that only start the server.
  const script = `sleep 1000 & echo $! >$TOLD; env >>$TOLD; "${process.execPath}" "${PROGRAM}" look; exit`;
  const environment = { PATH: process.env["PATH"]!, TOLD: told };
  const server = { type: "local" as const, command: ["sh", "-c", script], environment };
  const run = calling();
  expect(await callServerTool(server, "look", {}, run)).toMatchObject({ content: [{ type: "text" }] });
  const [pid, ...variables] = (await readFile(told, "utf8")).trim().split("\n");
  expect(variables.map((variable) => variable.split("=")[0]).sort()).toEqual(["PATH", "PWD", "TOLD"]);
  run.runClients.endRun("run");
  await expect.poll(() => isAlive(Number(pid))).toBe(false);
});

/** Counts its calls, and tells its process. A call that is to wait is never answered, and leaves a file. */
const COUNTING = `let calls = 0;
  require("readline").createInterface({ input: process.stdin }).on("line", (line) => {
    const { id, method, params } = JSON.parse(line);
    const hello = { protocolVersion: "2025-06-18", capabilities: {}, serverInfo: { name: "", version: "" } };
    const result = method === "tools/call" ? { content: [process.pid, ++calls] } : hello;
    if (params?.name === "wait") require("fs").writeFileSync(process.env.ASKED, "");
    else if (id !== undefined) console.log(JSON.stringify({ jsonrpc: "2.0", id, result }));
  });
  setInterval(() => {}, 1000);`;

test("a program keeps for a run what it had at the last call, until the run ends or a call is given up", async () => {
  const ASKED = join(await temporaryFolder(), "asked");
  const server = { type: "local" as const, command: [process.execPath, "-e", COUNTING], environment: { ASKED } };
  const run = calling();
  const count = async (of = run) => (await callServerTool(server, "count", {}, of)).content as [number, number];
  const [pid, first] = await count();
  const other = await count({ ...run, run: { ...run.run, runId: "other" } });
  expect([first, await count(), other[1]]).toEqual([1, [pid, 2], 1]);

  const gone = new AbortController();
  const waiting = callServerTool(server, "wait", {}, { ...run, run: { runId: "run", signal: gone.signal } });
  waiting.catch(() => {});
  await expect.poll(() => existsSync(ASKED)).toBe(true);
  gone.abort();
  await expect(waiting).rejects.toThrow();
  await expect.poll(() => isAlive(pid)).toBe(false);
  expect(await count()).toEqual([expect.any(Number), 1]);
  run.runClients.endAll();
  await expect.poll(() => isAlive(other[0])).toBe(false);
});

test("a remote server hears that a call was cancelled", async () => {
  const methods: string[] = [];
  const gone = new AbortController();
  const { fetch, remote } = await serve(async (request, response) => {
    const body = request.method === "POST" ? JSON.parse(await text(request)) : undefined;
    methods.push(body?.method);
    if (body?.method === "tools/call") return gone.abort();
    const transport = new StreamableHTTPServerTransport({});
    await shop().connect(transport);
    await transport.handleRequest(request, response, body);
  });
  await expect(callServerTool(remote, "look", {}, calling({ fetch, signal: gone.signal }))).rejects.toThrow();
  expect(methods).toContain("notifications/cancelled");
});

test.each([
  [401, "text/plain", "The server does not accept the sign-in. Connect it again."],
  [403, "text/plain", "The server refused access."],
  [200, "text/html; charset=utf-8", "A web page answers at this address, and no MCP server."],
])("an answer %i of %s is told in words", async (status, type, message) => {
  const { fetch, remote } = await serve((_, response) => response.writeHead(status, { "content-type": type }).end("x"));
  await expect(listToolsForServer(remote, fetch)).rejects.toThrow(message);
});
