/*
 * Runs thread-mcp.ts and local-mcp-relay.ts as real child processes and checks what an agent gets
 * from them. agentWith starts an HTTP application on a socket and an SDK client whose transport
 * spawns the program, so a call travels from client to program to application and back, and the
 * requests are recorded in asked. One test spawns the program directly instead, to write lines
 * that the client would not send. Some tests close the application or replace its handler, so each
 * sets up its own.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { createServer, type IncomingHttpHeaders } from "node:http";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { Client } from "@modelcontextprotocol/sdk/client/index.js";
import { StdioClientTransport } from "@modelcontextprotocol/sdk/client/stdio.js";
import { expect, onTestFinished, test } from "vitest";
import { listenForRuns } from "#test/thread-socket.ts";

type Asked = { url: string; headers: IncomingHttpHeaders; body: Record<string, unknown> };

/** An application that answers with what the test gives, and an agent that has started one of the programs for it. */
async function agentWith(program: string, environment: Record<string, string>, answers: Record<string, object>) {
  const asked: Asked[] = [];
  const application = createServer(async (request, response) => {
    const text = Buffer.concat(await request.toArray()).toString();
    const { pathname } = new URL(request.url!, "http://here");
    // A request without a body gives empty text, which is read as null instead of failing to
    // parse.
    asked.push({ url: request.url!, headers: request.headers, body: JSON.parse(text || "null") });
    // Answers are found by the last part of the path, so /api/thread-mcp/get-goal looks for
    // "get-goal". A route that the test gave no answer for is refused with 403 and a sentence,
    // which serves as the application's refusal.
    const answer = answers[pathname.split("/").at(-1)!];
    response.writeHead(answer ? 200 : 403).end(JSON.stringify(answer ?? { message: "Not now." }));
  });
  const serverUrl = await listenForRuns(application);
  const agent = new Client({ name: "agent", version: "1" });
  const env = { TARN_QUERY_ID: "run 1", TARN_SERVER_URL: serverUrl, ...environment };
  const args = [join(import.meta.dirname, program)];
  // This starts the program and waits for its answer to initialize, so a program that fails at its
  // start fails the test here.
  await agent.connect(new StdioClientTransport({ command: process.execPath, args, env, stderr: "ignore" }));
  onTestFinished(() => agent.close());
  // The socket's path lets a test open the same application again after closing it.
  return { agent, application, socket: fileURLToPath(serverUrl), asked };
}

test("an agent gets the allowed tools of its thread, and reads what the application answers", async () => {
  const image = { filename: "hat.png", mediaType: "image/png", data: "aGF0" };
  const { agent, application, socket, asked } = await agentWith(
    "thread-mcp.ts",
    { TARN_THREAD_MCP_TOKEN: "t", TARN_THREAD_TOOLS_ALLOW: "save_thread_recap,load_guidance,view_attachment,get_goal" },
    {
      "save-thread-recap": { revision: 4 },
      "load-guidance": { topic: "widgets", body: "# Widgets" },
      "view-attachment": { status: "ok", images: [image] },
    },
  );
  const { tools } = await agent.listTools();
  // The order is that of THREAD_TOOLS and not of the variable, because the table is filtered by
  // the allowed names.
  expect(tools.map(({ name }) => name)).toEqual(["save_thread_recap", "view_attachment", "load_guidance", "get_goal"]);

  await agent.callTool({ name: "save_thread_recap", arguments: { text: "Done." } });
  // One call of this tool makes two requests: the first reserves a revision, and the 4 it is
  // answered with goes out with the text in the second.
  expect(asked.map(({ body }) => body)).toEqual([{ reserve: true }, { text: "Done.", revision: 4 }]);
  expect(asked[0]).toMatchObject({
    url: "/api/thread-mcp/save-thread-recap?queryId=run+1",
    headers: { authorization: "Bearer t" },
  });
  expect(asked[0]!.headers).not.toHaveProperty("origin");

  const guide = await agent.callTool({ name: "load_guidance", arguments: { topic: "widgets" } });
  // The topic in the application's answer is gone, since a tool with a document shows that field
  // alone.
  expect(guide).toEqual({ content: [{ type: "text", text: "# Widgets" }] });
  // The picture's data is taken out of the JSON, where only the file name stays, and follows as a
  // part of its own.
  expect((await agent.callTool({ name: "view_attachment" })).content).toEqual([
    { type: "text", text: '{"status":"ok","images":["hat.png"]}' },
    { type: "image", mimeType: "image/png", data: "aGF0" },
  ]);
  const refused = { content: [{ type: "text", text: "Not now." }], isError: true };
  expect(await agent.callTool({ name: "get_goal" })).toEqual(refused);
  // The arguments are checked before anything is sent, so this sentence comes from the program and
  // not from the application.
  const { content } = await agent.callTool({ name: "load_guidance", arguments: { topic: "widgets", part: 2 } });
  expect(content).toEqual([{ type: "text", text: "load_guidance has no argument part. It takes topic." }]);

  // The application restarts while its agents work.
  application.closeAllConnections();
  application.close();
  // The call goes out while nobody listens on the socket. Application takes that as a request that
  // reached nobody and sends it again every 500 ms for up to 30 seconds, so it gets its answer
  // once the same path is open again.
  const call = agent.callTool({ name: "get_goal" });
  await once(application, "close");
  await once(application.listen(socket), "listening");
  expect(await call).toEqual(refused);
});

test("an agent hears that what it asked for may be done when the application ends meanwhile", async () => {
  const { agent, application } = await agentWith(
    "thread-mcp.ts",
    { TARN_THREAD_MCP_TOKEN: "t", TARN_THREAD_TOOLS_ALLOW: "get_goal" },
    {},
  );
  // The connection is cut after the request has arrived. It may have been acted on, so it must not
  // be sent again as in the restart above.
  application.removeAllListeners("request").on("request", ({ socket }) => socket.destroy());
  const { content } = await agent.callTool({ name: "get_goal" });
  expect(content).toEqual([{ type: "text", text: expect.stringContaining("It may have done this already") }]);
});

test("a server answers whatever it is told, and speaks a version that it knows", async () => {
  // No tool is called here, so the address need not lead to an application.
  const environment = { TARN_QUERY_ID: "r", TARN_SERVER_URL: "file:///nowhere", TARN_THREAD_MCP_TOKEN: "t" };
  const env = { ...environment, TARN_THREAD_TOOLS_ALLOW: "get_goal" };
  const server = spawn(process.execPath, [join(import.meta.dirname, "thread-mcp.ts")], { env });
  onTestFinished(() => void server.kill());
  const initialize = (protocolVersion: string) =>
    JSON.stringify({ jsonrpc: "2.0", id: protocolVersion, method: "initialize", params: { protocolVersion } });
  // Five lines give four answers, because the blank one is skipped. The empty array is valid JSON
  // but no request, hence a different code from the first line's. A version that the server
  // doesn't know, 2001-01-01, is answered with the latest one it does know.
  server.stdin.end(`no JSON\n\n[]\n${initialize("2025-06-18")}\n${initialize("2001-01-01")}\n`);
  const answers = (await server.stdout.setEncoding("utf8").toArray()).join("").trim().split("\n");
  expect(answers.map((answer) => JSON.parse(answer))).toMatchObject([
    { id: null, error: { code: -32_700 } },
    { id: null, error: { code: -32_600 } },
    { result: { protocolVersion: "2025-06-18" } },
    { result: { protocolVersion: "2025-11-25" } },
  ]);
});

test("an agent uses one of the person's own servers through the application", async () => {
  const hats = { name: "find_hats", inputSchema: { type: "object", properties: { size: { type: "number" } } } };
  const environment = { TARN_LOCAL_MCP_TOKEN: "t", TARN_MCP_SERVER_NAME: "shop" };
  const result = { content: [{ type: "text", text: "A bowler" }], isError: false };
  const { agent, asked } = await agentWith("local-mcp-relay.ts", environment, {
    list: { tools: [hats] },
    call: result,
  });
  // The relay checks tools with loose schemas, so the parts of an input schema that it doesn't
  // know come through whole.
  expect((await agent.listTools()).tools).toEqual([hats]);
  expect(await agent.callTool({ name: "find_hats", arguments: { size: 58 } })).toEqual(result);
  expect(asked.map(({ body }) => body)).toEqual([
    { server: "shop" },
    { server: "shop", tool: "find_hats", arguments: { size: 58 } },
  ]);

  // Without an answer for list the application refuses, and the relay makes an empty list of that
  // instead of an error.
  const without = await agentWith("local-mcp-relay.ts", environment, {});
  expect((await without.agent.listTools()).tools).toEqual([]);
});
