import { once } from "node:events";
import type { AddressInfo } from "node:net";
import { createServer } from "node:net";

export const DEFAULT_PREVIEW_PORT = 43_685;
const LOWEST = 1_024;
const HIGHEST = 65_535;

const BIND_FAILURE = /address already in use|permission denied|EADDRINUSE|EACCES/;
const LISTENER = /listen tcp\S* (?:127\.0\.0\.1|\[::1\]):(\d+):/g;

/** Where the search for a port begins: at the one that was saved, when it is one. */
export function firstPreviewPort(saved: unknown, defaultPort = DEFAULT_PREVIEW_PORT): number {
  const isPort = Number.isInteger(saved) && (saved as number) >= LOWEST && (saved as number) <= HIGHEST;
  return isPort ? (saved as number) : defaultPort;
}

/** The first port from there on at which the work succeeds. A failure that is not about the port ends the search. */
export async function choosePreviewPort(first: number, serveAt: (port: number) => Promise<void>): Promise<number> {
  for (let port = first; port <= HIGHEST; port++) {
    try {
      await serveAt(port);
      return port;
    } catch (error) {
      if (!isBindFailure(error, port)) throw error;
    }
  }
  throw new Error("No local HTTPS preview port is available.");
}

/** Whether it failed because nobody may listen at that port now. */
function isBindFailure(error: unknown, port: number): boolean {
  const text = error instanceof Error ? error.message : "";
  const named = Array.from(text.matchAll(LISTENER), ([, found]) => Number(found));
  return BIND_FAILURE.test(text) && (named.length === 0 || named.includes(port));
}

/** Fails while somebody listens at the port. Caddy itself would share it with another Caddy without a word. */
export async function portUnclaimed(port: number, ipv6: boolean): Promise<void> {
  for (const host of ["127.0.0.1", ...(ipv6 ? ["::1"] : [])])
    await listenOnce(port, host).catch((error) => {
      if (error.code !== "EADDRINUSE") throw error;
      const address = host === "::1" ? "[::1]" : host;
      throw new Error(`listen tcp ${address}:${port}: bind: address already in use`);
    });
}

export function unusedLoopbackPort(host = "127.0.0.1"): Promise<number> {
  return listenOnce(0, host);
}

async function listenOnce(port: number, host: string): Promise<number> {
  const server = createServer();
  server.listen({ port, host, exclusive: true });
  await once(server, "listening");
  const address = server.address() as AddressInfo;
  server.close();
  await once(server, "close");
  return address.port;
}
