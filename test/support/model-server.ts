import { once } from "node:events";
import type { IncomingHttpHeaders, IncomingMessage, ServerResponse } from "node:http";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { setTimeout as sleep } from "node:timers/promises";
import { zstdDecompressSync } from "node:zlib";
import { onTestFinished } from "vitest";
import { type Answer, callsFor, MODEL_PROTOCOLS, type OfferedTools } from "./model-server-protocols.ts";

/** What the model does when it is asked next: words, tool calls, or a failure. Without a tool its turn is over. */
export interface ModelStep {
  reasoning?: string;
  text?: string;
  /**
   * A tool may be named without the server that offers it. A chat completion may name its call as well. What a model writes
   * instead of an object's JSON is given as it stands.
   */
  tools?: { tool: string; input?: object; json?: string; id?: string }[];
  /** Milliseconds before the answer, and between its pieces. */
  waitMs?: number;
  paceMs?: number;
  /** Holds the answer back until this settles, or the rest of it after the first piece of text. */
  until?: Promise<unknown>;
  restUntil?: Promise<unknown>;
  /** Without a status the connection breaks. */
  error?: { status?: number; type?: string; message?: string };
  /** Answers with a web page, as the login page of a hotel's network does to everything. */
  page?: boolean;
  usage?: { input?: number; cached?: number; output?: number };
  /** Why a chat completion or Ollama's answer ends, when it is not simply over. */
  stop?: string;
  headers?: Record<string, string>;
  /** Comes in the middle of the stream, as what a provider begins to send one day. */
  news?: { type: string };
}

export interface ModelRequest {
  method: string;
  path: string;
  headers: IncomingHttpHeaders;
  // biome-ignore lint/suspicious/noExplicitAny: tests look into the bodies of five protocols.
  body: any;
}

export interface ModelServer {
  url: string;
  /** Everything that was asked, also about the models that are there. */
  requests: ModelRequest[];
  /** The requests that took a step of the script. */
  prompts: ModelRequest[];
  close(): Promise<void>;
}

export type ModelScript = ModelStep[] | ((request: ModelRequest) => ModelStep | undefined);

/**
 * A model on loopback that answers from a script. It speaks OpenAI Responses and chat completions, Anthropic
 * Messages and Ollama's own interface; `facts` replaces what it tells about its models, by path.
 */
export async function startModelServer(script: ModelScript, facts: Record<string, unknown> = {}): Promise<ModelServer> {
  const steps = Array.isArray(script) ? [...script] : script;
  const nextStep = (request: ModelRequest) => (Array.isArray(steps) ? steps.shift() : steps(request));
  const known = { ...FACTS, ...facts };
  const requests: ModelRequest[] = [];
  const prompts: ModelRequest[] = [];

  async function answer(incoming: IncomingMessage, response: ServerResponse): Promise<void> {
    const request = await readRequest(incoming);
    requests.push(request);
    if (request.path in known) return sendJson(response, 200, known[request.path]);
    const protocol = MODEL_PROTOCOLS[request.path];
    if (!protocol || !request.body) {
      return sendJson(response, 404, { error: { type: "not_found_error", message: `No route ${request.path}` } });
    }
    prompts.push(request);
    const refusal = protocol.refusal?.(request.body);
    if (refusal) return sendJson(response, 400, protocol.failure({ type: "invalid_request_error", message: refusal }));
    const step = nextStep(request) ?? { text: "The script has ended." };
    await Promise.all([step.until, sleep(step.waitMs ?? 0)]);
    for (const [name, value] of Object.entries(step.headers ?? {})) response.setHeader(name, value);
    if (step.page) {
      return void response.writeHead(200, { "content-type": "text/html" }).end("<!doctype html><title>Welcome</title>");
    }
    if (step.error) {
      const { status, type = "api_error", message = "Failed as scripted" } = step.error;
      if (!status) return void response.destroy();
      return sendJson(response, status, protocol.failure({ type, message }));
    }
    const whole = protocol.whole(answerOf(step, request.body));
    if (!(request.body.stream ?? protocol.streamsUnasked)) return sendJson(response, 200, whole);
    response.writeHead(200, { "content-type": protocol.contentType });
    let { news } = step;
    let hasSpoken = false;
    for (const event of protocol.events(whole)) {
      if (response.destroyed) return;
      response.write(protocol.frame(event));
      if (news) response.write(protocol.frame(news));
      news = undefined;
      if (step.paceMs) await sleep(step.paceMs);
      if (!hasSpoken && step.restUntil && protocol.speaks(event)) {
        hasSpoken = true;
        await Promise.race([step.restUntil, once(response, "close")]);
      }
    }
    response.end();
  }

  const server = createServer((request, response) => {
    answer(request, response).catch((error) => response.destroy(error));
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  async function close(): Promise<void> {
    const closed = once(server, "close");
    server.close();
    server.closeAllConnections();
    await closed;
  }
  const { port } = server.address() as AddressInfo;
  return { url: `http://127.0.0.1:${port}`, requests, prompts, close };
}

/** A scripted model for the running test. */
export async function modelServer(script: ModelScript, facts?: Record<string, unknown>): Promise<ModelServer> {
  const server = await startModelServer(script, facts);
  onTestFinished(() => server.close());
  return server;
}

const MODEL = {
  name: "scripted",
  model: "scripted",
  size: 1,
  capabilities: ["completion", "tools"],
  details: { family: "scripted", parameter_size: "1B", quantization_level: "Q4" },
};
const FACTS: Record<string, unknown> = {
  "/v1/models": {
    object: "list",
    data: [{ id: "scripted", object: "model", owned_by: "marlow", context_length: 131_072 }],
  },
  "/api/version": { version: "0.30.0" },
  "/api/tags": { models: [MODEL] },
  "/api/ps": { models: [{ ...MODEL, context_length: 131_072 }] },
  "/api/show": {
    ...MODEL,
    model_info: { "general.architecture": "scripted", "scripted.context_length": 131_072 },
  },
};

function answerOf(step: ModelStep, body: OfferedTools & { model: string }): Answer {
  const { reasoning = "", text = "", tools = [], usage, stop } = step;
  const counts = { input: 10, cached: 0, output: 5, ...usage };
  return { model: body.model, reasoning, text, calls: callsFor(tools, body), usage: counts, stop };
}

async function readRequest(incoming: IncomingMessage): Promise<ModelRequest> {
  const { method = "GET", headers, url = "/" } = incoming;
  const sent = Buffer.concat(await incoming.toArray());
  const bytes = headers["content-encoding"] === "zstd" ? zstdDecompressSync(sent) : sent;
  const body = bytes.length > 0 ? JSON.parse(bytes.toString()) : undefined;
  return { method, path: url.split("?")[0]!, headers, body };
}

function sendJson(response: ServerResponse, status: number, value: unknown): void {
  response.writeHead(status, { "content-type": "application/json" }).end(JSON.stringify(value));
}
