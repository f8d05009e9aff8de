/*
 * Puts a `LinkServer` behind a real HTTP server and talks to it as a page would, with raw texts
 * over a WebSocket. Server, window and the recorded handler `handled` are shared by all tests. The
 * handler returns its request, so an answer shows what came through unpacking and packing.
 */
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { WebSocket } from "ws";
import { type LinkedWindow, LinkServer } from "./link-server.ts";

const links = new LinkServer();
const http = createServer().on("upgrade", (request, socket, head) => links.upgrade(request, socket, head));
const document = { loaderId: "1", url: "tarn-local://app/index.html" };
/**
 * Only the members that the link uses here are filled in; the cast hides that the others are
 * absent.
 */
const window = { document, readDocument: async () => document, linked() {} } as Partial<LinkedWindow> as LinkedWindow;
const handled = vi.fn(async (_sender: unknown, request: unknown) => request);

beforeAll(async () => {
  links.admit("secret", window);
  links.handle("echo", handled);
  await once(http.listen(0, "127.0.0.1"), "listening");
});
afterAll(() => void http.close());

async function open(): Promise<WebSocket> {
  const { port } = http.address() as AddressInfo;
  const headers = { host: "app.localhost", origin: "http://app.localhost" };
  const socket = new WebSocket(`ws://127.0.0.1:${port}/.link`, ["tarnwick", "secret"], { headers });
  await once(socket, "open");
  return socket;
}

test.each([
  ["a map of billions", '~{"call":1,"channel":"echo","request":{"$":["map",{"length":4000000000}]}}'],
  ["no text of ours", "hello"],
  ["nothing", "null"],
  ["a list", "[]"],
  ["a call without a channel", '{"call":1}'],
  ["a call by a text", '{"call":"__proto__","channel":"echo","request":{}}'],
  ["a message on a port, which pages only read", '{"port":1,"message":{}}'],
  ["more than is asked for", '{"port":1,"closed":true,"ports":5}'],
  ["bytes without a message", Buffer.from([0, 0, 0, 9])],
])("a page that sends %s loses its link, and main goes on", async (_name, message) => {
  const socket = await open();
  socket.send(message);
  await once(socket, "close");
  // The link is cut before any handler is looked up, so not even a message that names the `echo`
  // channel gets through.
  expect(handled).not.toHaveBeenCalled();

  // The same secret opens a new link, as losing a socket does not take back the window's
  // admission. The key `__proto__` has to return as plain data.
  const next = await open();
  next.send('{"call":7,"channel":"echo","request":{"__proto__":{"a":1}}}');
  const [answer] = await once(next, "message");
  expect(String(answer)).toBe('{"answer":7,"value":{"__proto__":{"a":1}}}');
  next.close();
  // The next row expects no calls, so this one's call is forgotten; the handler goes on echoing.
  handled.mockClear();
});

test("an answer that no page could take is a failure", async () => {
  let deep: unknown = 1;
  // The handler succeeds, but its value is nested too deep to be packed. Packing happens inside
  // the same `try` as the handler, so the error still becomes an answer to call 1 and the page
  // does not wait forever.
  for (let level = 0; level < 100_000; level++) deep = [deep];
  handled.mockResolvedValueOnce(deep);
  const socket = await open();
  socket.send('{"call":1,"channel":"echo","request":{}}');
  const [answer] = await once(socket, "message");
  expect(JSON.parse(String(answer))).toEqual({ answer: 1, failure: expect.any(String) });
  socket.close();
});
