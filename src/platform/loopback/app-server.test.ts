/*
 * Sends real HTTP and WebSocket requests to one `AppServer` on a local port, and checks which get
 * through and how addresses change on the way in and out. The tests share the server and its
 * `LinkServer`. Each test that expects an answer from the application first sets its handler with
 * `serve`, which replaces the one before.
 */
import { once } from "node:events";
import { type IncomingMessage, request } from "node:http";
import { PassThrough } from "node:stream";
import { text } from "node:stream/consumers";
import { afterAll, expect, test } from "vitest";
import { WebSocket } from "ws";
import { AppAddresses } from "./app-origin.ts";
import { AppServer } from "./app-server.ts";
import { LinkServer } from "./link-server.ts";

const links = new LinkServer();
const server = new AppServer({
  addresses: new AppAddresses("tarn-local"),
  browserSecret: () => "browser",
  links,
  icon: async () => new Response(null, { status: 204 }),
});
/**
 * Awaited at the top level because the tables of `test.each` below use the port while the tests
 * are still being collected.
 */
const port = await server.listen();
afterAll(() => server.close());

/**
 * The least that the server takes for its own browser: the host without a port, and the secret.
 * Tests spread it and change single headers.
 */
const browser = { host: "app.localhost", "x-tarnwick-browser": "browser" };

/**
 * Connects to the loopback address whatever the `host` header says, so a test can claim any name.
 * A body makes it a POST.
 */
async function ask(path: string, headers: Record<string, string>, body?: string) {
  const sent = request({ port, host: "127.0.0.1", path, headers, method: body ? "POST" : "GET" });
  sent.end(body);
  const [response] = await once(sent, "response");
  return { status: response.statusCode, headers: response.headers, body: await text(response) };
}

test("a request passes with the origin of the application, and pages come back with the one that Chromium loads", async () => {
  let seen: unknown;
  server.serve(async (request) => {
    seen = [
      request.method,
      request.url,
      request.headers.get("origin"),
      await request.text(),
      [...request.headers.keys()],
    ];
    return new Response('<a href="tarn-local://app/x">tarn-local://application</a>', {
      headers: { "content-type": "text/html", "content-security-policy": "frame-src tarn-local://app/a/" },
    });
  });
  const answer = await ask("/a/b?c=1", { ...browser, origin: "http://app.localhost" }, "written");
  expect(seen).toEqual(["POST", "tarn-local://app/a/b?c=1", "tarn-local://app", "written", expect.any(Array)]);
  // The secret is for the server alone and must not reach the application's handler.
  expect((seen as unknown[])[4]).not.toContain("x-tarnwick-browser");
  expect(answer.headers["content-security-policy"]).toBe("frame-src http://app.localhost/a/");
  expect(answer.body).toContain('href="http://app.localhost/x"');
  // Each exchanged origin makes the page four bytes longer, from 16 to 20, so the length has to be
  // taken afterwards. Characters equal bytes here, as the text is ASCII.
  expect(Number(answer.headers["content-length"])).toBe(answer.body.length);
});

test.each([
  ["the window app", { "sec-fetch-site": "same-origin" }, "tarn-local://app"],
  ["a document in a sandbox", { origin: "null", "sec-fetch-site": "cross-site" }, "null"],
  ["an image of any other page", { "sec-fetch-site": "cross-site" }, "null"],
  ["a program that does not say", {}, "null"],
  ["Chromium itself", { "sec-fetch-site": "none" }, null],
])("a request of %s tells where it comes from", async (_name, headers, origin) => {
  // JSON keeps a missing header, `null`, apart from the text "null". It also isn't rewritten as a
  // page would be, so the origin arrives just as the handler saw it.
  server.serve(async (request) => Response.json(request.headers.get("origin")));
  expect(JSON.parse((await ask("/index.html", { ...browser, ...headers })).body)).toBe(origin);
});

test("a part of a file streams as it is", async () => {
  server.serve(async (request) => {
    // If this fails, the handler throws, the server answers 500, and the comparison of the answer
    // below fails too.
    expect(request.headers.get("range")).toBe("bytes=1-3");
    const body = new ReadableStream({
      async pull(stream) {
        stream.enqueue(new TextEncoder().encode("abc"));
        stream.close();
      },
    });
    return new Response(body, {
      status: 206,
      headers: { "content-type": "video/mp4", "content-range": "bytes 1-3/9" },
    });
  });
  const answer = await ask("/film", { ...browser, range: "bytes=1-3" });
  expect(answer).toMatchObject({ status: 206, body: "abc", headers: { "content-range": "bytes 1-3/9" } });
});

// Each row spoils one thing in a request that would otherwise pass.
test.each([
  ["the address of the port", { ...browser, host: `127.0.0.1:${port}` }],
  ["a name that somebody points here", { ...browser, host: "attacker.example" }],
  ["the host with its port, as other browsers name it", { ...browser, host: `app.localhost:${port}` }],
  ["the right host without the browser's secret", { host: "app.localhost" }],
  ["a page of another origin, such as a previewed app", { ...browser, origin: "http://127.0.0.1:9" }],
  ["the script of a service worker", { ...browser, "service-worker": "script" }],
  ["a wrong secret", { ...browser, "x-tarnwick-browser": "browsers" }],
])("%s gets nothing", async (_name, headers) => {
  // The handler would answer anything, so an empty body with 403 shows that it was not asked.
  server.serve(async () => new Response("secret"));
  expect(await ask("/index.html", headers)).toMatchObject({ status: 403, body: "" });
});

// The last three rows carry the secret that the test admits, so it is their origin or host that
// gets them refused.
test.each([
  ["without a secret", "app.localhost", "http://app.localhost", ["tarnwick"]],
  ["with a wrong secret", "app.localhost", "http://app.localhost", ["tarnwick", "guess"]],
  ["from another origin", "app.localhost", "http://127.0.0.1:1", ["tarnwick", "page"]],
  ["without an origin", "app.localhost", undefined, ["tarnwick", "page"]],
  ["over another name", "attacker.example", "http://app.localhost", ["tarnwick", "page"]],
])("a socket %s is refused", async (_name, host, origin, protocols) => {
  const revoke = links.admit("page", {} as never);
  const headers = { host, ...(origin ? { origin } : {}) };
  const socket = new WebSocket(`ws://127.0.0.1:${port}/.link`, protocols, { headers });
  // `once` rejects on an error only while it waits for another event. Waiting for "error" itself,
  // it gives the error as a value.
  const [error] = await once(socket, "error");
  expect(error.message).toContain("403");
  revoke();
});

test("a program that hangs up while it is refused ends nobody", () => {
  const socket = new PassThrough();
  links.upgrade({ headers: {} } as IncomingMessage, socket, Buffer.alloc(0));
  // An emitter throws when "error" has no listener, so this passes only if `upgrade` left one on
  // the socket that it refused.
  expect(() => socket.emit("error", new Error("write ECONNRESET"))).not.toThrow();
});
