import type { IncomingMessage, RequestOptions } from "node:http";
import { Agent, request } from "node:http";
import type { Duplex } from "node:stream";
import { parsedJson } from "#shared/parsed-json.ts";
import { TimeLimit } from "#shared/time-limit.ts";

const TIMEOUT_MS = 10_000;
/** More than any answer that is read here. */
const MAX_CHUNKS = 64;
const MAX_MESSAGE = 500;
const MAX_REASON = 200;

export type EngineReply = { status: number; body: unknown };

/**
 * A daemon's own interface, for what its program cannot do, and for questions on the way to a run: the program takes far
 * longer to start than the daemon to answer. Each request has a connection of its own.
 */
export class EngineApi {
  readonly #socketPath: string;

  /** The endpoint is a socket of this machine. */
  constructor(endpoint: string) {
    this.#socketPath = endpoint.replace(/^(unix|npipe):\/\//, "");
  }

  async request(
    method: "GET" | "POST" | "DELETE",
    path: string,
    body?: object,
    timeoutMs?: number,
  ): Promise<EngineReply> {
    const { response } = await this.#send({ method, path, timeout: timeoutMs ?? TIMEOUT_MS }, body);
    if (!response) throw unanswered();
    return read(response);
  }

  /** What the daemon knows of something; null when there is no such thing. */
  async find(path: string, timeoutMs?: number): Promise<unknown> {
    const reply = await this.request("GET", path, undefined, timeoutMs);
    if (reply.status === 404) return null;
    if (reply.status !== 200) throw new Error(engineFailure(reply));
    return reply.body;
  }

  /** The connection that a request turns into, with what already came on it; or the answer when it does not. */
  async upgrade(path: string, body: object): Promise<{ connection: Duplex; head: Buffer } | { refused: EngineReply }> {
    const headers = { Connection: "Upgrade", Upgrade: "tcp" };
    const { response, connection, head } = await this.#send({ method: "POST", path, headers }, body);
    if (connection) return { connection, head: head! };
    return { refused: await read(response!) };
  }

  #send(
    { headers, timeout = TIMEOUT_MS, ...options }: RequestOptions,
    body?: object,
  ): Promise<{ response?: IncomingMessage; connection?: Duplex; head?: Buffer }> {
    const content = body && Buffer.from(JSON.stringify(body));
    const described = content && { "Content-Type": "application/json", "Content-Length": content.length };
    return new Promise((resolve, reject) => {
      const sent = request({
        socketPath: this.#socketPath,
        agent: new Agent(),
        headers: { ...described, ...headers },
        ...options,
      });
      const limit = new TimeLimit(timeout, () => sent.destroy(new Error("Docker did not answer in time.")));
      sent.on("close", () => limit.stop());
      sent.on("error", (error) => reject(unanswered(error)));
      sent.on("response", (response) => resolve({ response }));
      sent.on("upgrade", (_response, connection, head) => {
        limit.stop();
        resolve({ connection, head });
      });
      sent.end(content);
    });
  }
}

/** What Docker said of a request that it declined. */
export function engineFailure({ status, body }: EngineReply): string {
  const message = (body as { message?: unknown } | null)?.message;
  return typeof message === "string" && message ? message.slice(0, MAX_MESSAGE) : `status ${status}`;
}

async function read(response: IncomingMessage): Promise<EngineReply> {
  const chunks: Buffer[] = [];
  try {
    for await (const chunk of response) if (chunks.length < MAX_CHUNKS) chunks.push(chunk);
  } catch (error) {
    throw unanswered(error);
  }
  return { status: response.statusCode ?? 0, body: parsedJson(Buffer.concat(chunks).toString("utf8")) };
}

function unanswered(error?: unknown): Error {
  const reason = error instanceof Error ? error.message.slice(0, MAX_REASON) : "";
  return new Error(`Docker did not answer${reason && ` (${reason})`}.`, { cause: error });
}
