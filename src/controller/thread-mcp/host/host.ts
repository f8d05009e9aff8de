import { once } from "node:events";
import type { IncomingMessage, Server, ServerResponse } from "node:http";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import type { Log } from "#lib/log.ts";
import { timeLimit } from "#shared/time-limit.ts";
import { sleep } from "#shared/waiting.ts";
import { HttpError } from "./http-error.ts";
import { ThreadMcpRequest } from "./request.ts";

const HOST = "127.0.0.1";

/** Any program of this machine can connect, and must not hold more than this, or for longer. */
const LIMITS = { headersTimeout: 10_000, requestTimeout: 60_000, connectionsCheckingInterval: 5_000 };
const MAX_CONNECTIONS = 512;

export type Routes = (request: ThreadMcpRequest) => Promise<unknown>;

type HostOptions = {
  log: Log;
  /** Where engines that went on without a controller look for this one. */
  port?: number;
  /** How long that port may take to become free, in milliseconds. */
  retryWindowMs?: number;
  retryIntervalMs?: number;
};

/** The HTTP server through which runs reach the controller, on this machine's own address only. */
export class ThreadMcpHost {
  readonly server: Server;
  readonly url: string;
  /** The port that another program holds. */
  readonly movedFrom: number | null;

  private constructor(server: Server, movedFrom: number | null) {
    this.server = server;
    this.url = `http://${HOST}:${(server.address() as AddressInfo).port}`;
    this.movedFrom = movedFrom;
  }

  static async start(
    routes: Routes,
    { log, port = 0, retryWindowMs = 3_000, retryIntervalMs = 100 }: HostOptions,
  ): Promise<ThreadMcpHost> {
    const server = createServer(LIMITS, (message, response) => void answer(routes, message, response, log));
    server.maxConnections = MAX_CONNECTIONS;
    server.unref();
    const hasPort = port !== 0 && (await listenPatiently(server, port, { retryWindowMs, retryIntervalMs }));
    if (!hasPort) await listen(server, 0);
    return new ThreadMcpHost(server, port === 0 || hasPort ? null : port);
  }

  get port(): number {
    return Number(new URL(this.url).port);
  }

  /** Ends it at once. Requests on their way get no answer. */
  async close(): Promise<void> {
    const closed = once(this.server, "close");
    this.server.close();
    this.server.closeAllConnections();
    await closed;
  }
}

async function listen(server: Server, port: number): Promise<void> {
  server.listen(port, HOST);
  await once(server, "listening");
}

/** Tells whether the port could be had: the last controller may still be letting go of it. */
async function listenPatiently(
  server: Server,
  port: number,
  { retryWindowMs, retryIntervalMs }: Required<Pick<HostOptions, "retryWindowMs" | "retryIntervalMs">>,
): Promise<boolean> {
  for (const late = timeLimit(retryWindowMs); ; await sleep(retryIntervalMs)) {
    try {
      await listen(server, port);
      return true;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "EADDRINUSE" || late.aborted) return false;
    }
  }
}

async function answer(routes: Routes, message: IncomingMessage, response: ServerResponse, log: Log): Promise<void> {
  const gone = new AbortController();
  response.on("close", () => gone.abort());
  const send = (status: number, body: unknown) => {
    const text = JSON.stringify(body);
    response.writeHead(status, { "content-type": "application/json", "cache-control": "no-store" }).end(text);
  };
  try {
    send(200, await routes(new ThreadMcpRequest(message, gone.signal)));
  } catch (error) {
    const refused = error instanceof HttpError ? error : new HttpError(500, "The local thread service failed.");
    if (refused !== error && !gone.signal.aborted) log(`A request of a run failed: ${message.url}`, error);
    send(refused.status, refused.body);
  }
}
