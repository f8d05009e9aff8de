import { createHash } from "node:crypto";
import { once } from "node:events";
import { chmod, mkdir, rename, rm } from "node:fs/promises";
import type { IncomingMessage, Server, ServerResponse } from "node:http";
import { createServer } from "node:http";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import type { Log } from "#lib/log.ts";
import { ownFolder } from "#platform/own-folder.ts";
import { HttpError } from "./http-error.ts";
import { ThreadMcpRequest } from "./request.ts";

const SOCKET = "thread.sock";
/** What every system takes as the path of a socket. */
const MAX_PATH_BYTES = 100;

/** Any program of the person's can connect, and must not hold more than this, or for longer. */
const LIMITS = { headersTimeout: 10_000, requestTimeout: 60_000, connectionsCheckingInterval: 5_000 };
const MAX_CONNECTIONS = 512;

export type Routes = (request: ThreadMcpRequest) => Promise<unknown>;

/**
 * The HTTP server through which runs reach the controller. It listens on a socket that no other user can reach or take the
 * place of: engines that go on without a controller send their tokens to whoever answers there, and do what they are told.
 */
export class ThreadMcpHost {
  readonly server: Server;
  /** The same for each controller of the data folder. */
  readonly url: string;

  private constructor(server: Server, path: string) {
    this.server = server;
    this.url = pathToFileURL(path).href;
  }

  static async start(routes: Routes, { dataDir, log }: { dataDir: string; log: Log }): Promise<ThreadMcpHost> {
    const server = createServer(LIMITS, (message, response) => void answer(routes, message, response, log));
    server.maxConnections = MAX_CONNECTIONS;
    server.unref();
    const folder = await socketFolder(dataDir);
    // A server that closes removes the name that it began with, and must leave the socket of the next controller alone.
    const ownName = join(folder, `${process.pid}.sock`);
    await rm(ownName, { force: true });
    server.listen(ownName);
    await once(server, "listening");
    const path = join(folder, SOCKET);
    await rename(ownName, path);
    return new ThreadMcpHost(server, path);
  }

  /** Ends it at once. Requests on their way get no answer. */
  async close(): Promise<void> {
    const closed = once(this.server, "close");
    this.server.close();
    this.server.closeAllConnections();
    await closed;
  }
}

async function socketFolder(dataDir: string): Promise<string> {
  const inData = join(dataDir, "run");
  const name = createHash("sha256").update(dataDir).digest("hex").slice(0, 24);
  const folder = Buffer.byteLength(join(inData, SOCKET)) <= MAX_PATH_BYTES ? inData : join(ownFolder(), name);
  await mkdir(folder, { recursive: true, mode: 0o700 });
  await chmod(folder, 0o700);
  return folder;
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
