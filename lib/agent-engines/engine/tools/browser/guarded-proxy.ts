import { createServer, type IncomingMessage, request, type ServerResponse } from "node:http";
import { type AddressInfo, connect, type Socket } from "node:net";
import type { Duplex } from "node:stream";
import { pipeline } from "node:stream/promises";
import { lookupOf, type ReachableAddresses } from "../reachable-addresses.ts";

/** A proxy on this machine for a browser: whatever a page does, it reaches only what the run may reach. */
export async function openGuardedProxy(addresses: ReachableAddresses): Promise<AsyncDisposable & { url: string }> {
  const sockets = new Set<Socket>();
  const server = createServer((incoming, answer) => {
    forward(incoming, answer, addresses).catch(() => answer.destroy());
  });
  server.on("connect", (incoming: IncomingMessage, socket: Duplex, head: Buffer) => {
    tunnel(incoming.url!, { socket, head, addresses }).catch(() => socket.destroy());
  });
  server.on("connection", (socket) => {
    sockets.add(socket);
    // While the address of a tunnel is looked up nobody else hears of an error, which would end the run.
    socket.on("error", () => {});
    socket.on("close", () => sockets.delete(socket));
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    async [Symbol.asyncDispose]() {
      for (const socket of sockets) socket.destroy();
      await new Promise((resolve) => server.close(resolve));
    },
  };
}

async function forward(
  incoming: IncomingMessage,
  answer: ServerResponse,
  addresses: ReachableAddresses,
): Promise<void> {
  const url = new URL(incoming.url!);
  const lookup = lookupOf(await addresses.find(url));
  const { method, headers } = incoming;
  const outgoing = request(url, { method, headers, lookup, agent: false });
  const answered = new Promise<IncomingMessage>((resolve, reject) => {
    outgoing.on("response", resolve);
    outgoing.on("error", reject);
  });
  const [response] = await Promise.all([answered, pipeline(incoming, outgoing)]);
  answer.writeHead(response.statusCode!, response.headers);
  await pipeline(response, answer);
}

type Tunnel = { socket: Duplex; head: Buffer; addresses: ReachableAddresses };

async function tunnel(target: string, { socket, head, addresses }: Tunnel): Promise<void> {
  const url = new URL(`https://${target}`);
  // Browsers open the web sockets of a page without a certificate through a tunnel too.
  const plain = new URL(`http://${target}`);
  const lookup = lookupOf(await addresses.find(url, [url.origin, plain.origin]));
  const host = url.hostname.replace(/^\[|\]$/g, "");
  const remote = connect({ host, port: Number(url.port || 443), lookup });
  remote.on("connect", () => {
    socket.write("HTTP/1.1 200 Connection established\r\n\r\n");
    remote.write(head);
  });
  await Promise.all([pipeline(socket, remote), pipeline(remote, socket)]);
}
