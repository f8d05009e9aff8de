/*
 * Asks a real local server through `localMcpFetch` to see that redirects, other origins and user
 * names in the address are refused, and that a plain request still works.
 */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { afterAll, beforeAll, expect, test } from "vitest";
import { localMcpFetch } from "./no-redirect-fetch.ts";

const asked: string[] = [];
const server = createServer(({ url }, response) => {
  asked.push(url!);
  if (url === "/moved") response.writeHead(307, { location: "/elsewhere" });
  response.end("here");
});
let origin: string;

beforeAll(async () => {
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(() => void server.close());

test.each([
  ["a redirect", "/moved", "Outbound redirects are not allowed", ["/moved"]],
  ["another port", "http://127.0.0.1:9/", "Requests to this server stay on http://127.0.0.1:", []],
  ["a user in the address", "http://me@127.0.0.1/", "URL credentials are not allowed", []],
])("does not follow a server to %s", async (_case, url, message, reached) => {
  // Each case ends with a good request to /mcp, which is recorded too, so the list has to be
  // emptied first.
  asked.length = 0;
  const fetchHere = localMcpFetch(`${origin}/mcp`, fetch);
  // The third address also differs in its port, but credentials are checked before the origin, so
  // their message comes.
  await expect(fetchHere(new URL(url, origin))).rejects.toThrow(message);
  expect(asked).toEqual(reached);
  expect(await (await fetchHere(`${origin}/mcp`)).text()).toBe("here");
});
