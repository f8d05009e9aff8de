/*
 * Runs LocalPreviews with a real Caddy and openssl, and small HTTP servers of this process in
 * place of the apps in sandboxes. Requests go the full way: HTTPS to Caddy, on to the preview
 * bridge, and from there to the app's port. Most tests make a server with previews(), start apps
 * with app(), register targets with ensure() and then look at what comes back. The rest is about
 * what outlives a run: the saved port, the authority's root, the state file and a Caddy whose
 * controller was killed.
 */
import { execFileSync, spawn } from "node:child_process";
import { X509Certificate } from "node:crypto";
import { once } from "node:events";
import { existsSync } from "node:fs";
import { mkdir, readFile, stat } from "node:fs/promises";
import type { IncomingMessage, RequestListener, ServerResponse } from "node:http";
import { createServer, get as getPlain } from "node:http";
import { get } from "node:https";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { buffer } from "node:stream/consumers";
import { expect, onTestFinished, test } from "vitest";
import { WebSocket, WebSocketServer } from "ws";
import { describeWith } from "#test/machine.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import type { AppRoute } from "../definition/apps-config.ts";
import { previewSite } from "../sandboxes/preview-site.ts";
import { SANDBOX_ERROR_PAGE } from "./error-page.ts";
import type { LocalPreviewsOptions } from "./local-previews.ts";
import { LocalPreviews } from "./local-previews.ts";
import { unusedLoopbackPort } from "./preview-port.ts";

const HOST = "env-1a2b3c4d.shop.localhost";
const BRIDGE = { script: "bridge()", snapdom: "snapdom()", parentOrigin: "tarn-local://app" };

/** Every name under localhost is this machine, which not every resolver knows. */
const lookup = (_host: string, _options: object, found: (error: null, addresses: object[]) => void) =>
  found(null, [{ address: "127.0.0.1", family: 4 }]);

/**
 * Gives each test a server of its own, along with the log lines and stored settings, so that a
 * test can look into them. Pass the dataDir of an earlier server to continue where it stopped.
 */
async function previews(options: Partial<LocalPreviewsOptions> = {}) {
  const log: string[] = [];
  const stored = new Map<string, unknown>();
  const dataDir = options.dataDir ?? (await temporaryFolder());
  // The given options come last and replace the defaults above them, as with bridge: null or
  // another openssl.
  const server = new LocalPreviews({
    binary: "caddy",
    dataDir,
    env: process.env,
    settings: { get: (key) => stored.get(key), set: (key, value) => stored.set(key, value) },
    log: (line) => log.push(line),
    bridge: BRIDGE,
    defaultPort: await unusedLoopbackPort(),
    ...options,
  });
  onTestFinished(() => server.close());
  const fetchPage = async (url: string, headers: Record<string, string> = {}) => {
    const ca = await server.rootCertificate();
    // The TLS name stays that of the URL even when a test sends another Host header, which is how
    // the two can be made to differ. Each request opens a connection of its own.
    const asked = get(url, { ca, headers, servername: new URL(url).hostname, agent: false, lookup: lookup as never });
    const [answer] = (await once(asked, "response")) as [IncomingMessage];
    // The body stays in bytes, since some pages here are not UTF-8 and must be compared as they
    // were sent.
    return { status: answer.statusCode, headers: answer.headers, body: await buffer(answer) };
  };
  return { dataDir, server, log, stored, fetchPage };
}

/** An app at a port of this machine. */
async function app(answer: RequestListener) {
  const server = createServer(answer).listen(0, "127.0.0.1");
  await once(server, "listening");
  // close() alone would wait for connections that are still open, such as those of WebSockets or
  // unfinished pages.
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  return { server, hostPort: (server.address() as AddressInfo).port };
}

/**
 * The page forbids scripts through a policy of its own, and its last letter goes out as a single
 * latin1 byte. Both have to be handled: the policy must go, the byte must stay.
 */
const PAGE = '<!doctype html><head><meta http-equiv="Content-Security-Policy" content="default-src none"></head>é';

/** What a sandbox with one app comes to. */
function targetOf(hostPort: number, host = HOST) {
  // The routes are left empty and hmrPort is null, so the whole host leads to this one app and
  // live reload has no address of its own.
  const web = { name: "web", port: 3_000, hmrPort: null, routes: [] };
  return previewSite([web], [{ containerPort: 3_000, hostPort }], host).hosts[0]!.target;
}

describeWith("Caddy", "previews", () => {
  test("an app is reached over HTTPS that an authority of our own vouches for", async () => {
    const { dataDir, fetchPage, server } = await previews();
    const { hostPort, server: http } = await app((request, response) => {
      if (request.url === "/host") return void response.end(JSON.stringify(request.headers));
      // `large` is declared further down, which works because it is read only when a request
      // arrives.
      if (request.url === "/large") return void response.setHeader("content-type", "text/html").end(large);
      response.setHeader("content-type", "text/html").setHeader("x-frame-options", "DENY");
      response
        .setHeader("set-cookie", ["sid=a=b; path=/; HttpOnly; SameSite=Lax", "theme=dark;secure"])
        .end(PAGE, "latin1");
    });
    // A little over 21 MiB, with a head that would otherwise take the tag. It is expected back
    // byte for byte, so an answer of this size passes unaltered.
    const large = `<head></head>${"x".repeat(21 * 1_024 * 1_024)}`;
    const sockets = new WebSocketServer({ server: http }).on("connection", (socket) =>
      socket.on("message", (message) => socket.send(`heard ${message}`)),
    );
    onTestFinished(() => sockets.close());

    const port = await server.ensure("w:1", targetOf(hostPort));
    const origin = `https://${HOST}:${port}`;
    const page = await fetchPage(origin);
    expect(page.status).toBe(200);
    // The app sent DENY, which would keep the page out of any frame.
    expect(page.headers).not.toHaveProperty("x-frame-options");
    // Browsers send a cookie within a foreign frame only with SameSite=None and Secure. The app's
    // own SameSite=Lax is replaced and its lower-case secure is not doubled, while path, HttpOnly
    // and the "=" within the value remain.
    expect(page.headers["set-cookie"]).toEqual([
      "sid=a=b; path=/; HttpOnly; SameSite=None; Secure; Partitioned",
      "theme=dark; SameSite=None; Secure; Partitioned",
    ]);
    expect(page.body.toString("latin1")).toBe(
      '<!doctype html><head><script src="/_tarn/preview-bridge.js" data-tarn-parent-origin="tarn-local://app"></script></head>é',
    );
    // A request made by a script gets the app's bytes as they are, with the policy and without the
    // tag. Only what is loaded as a page is changed.
    expect((await fetchPage(origin, { "sec-fetch-mode": "cors" })).body.toString("latin1")).toBe(PAGE);
    expect((await fetchPage(`${origin}/_tarn/preview-bridge.js`)).body.toString()).toContain("bridge()");

    expect((await fetchPage(`${origin}/large`)).body.equals(Buffer.from(large))).toBe(true);
    // The caller's own x-forwarded-host must not reach the app: it is replaced by the host and
    // port of the preview.
    const headers = JSON.parse(
      (await fetchPage(`${origin}/host`, { "x-forwarded-host": "evil.example" })).body.toString(),
    );
    expect(headers).toMatchObject({
      host: `${HOST}:${port}`,
      "x-forwarded-host": `${HOST}:${port}`,
      "x-forwarded-proto": "https",
    });

    const ca = await server.rootCertificate();
    const socket = new WebSocket(`${origin.replace("https", "wss")}/live`, { ca, lookup: lookup as never });
    await once(socket, "open");
    expect([server.usedAt(""), server.usedAt("other")]).toEqual([expect.any(Number), null]);
    socket.send("you");
    expect(String((await once(socket, "message"))[0])).toBe("heard you");
    socket.close();

    // Plain HTTP at the HTTPS port is led to the same address, with path and query kept. Status
    // 308 also keeps the method.
    const asked = getPlain(`http://${HOST}:${port}/a?b`, { lookup: lookup as never, agent: false });
    const [redirect] = (await once(asked, "response")) as [IncomingMessage];
    expect([redirect.statusCode, redirect.headers.location]).toEqual([308, `${origin}/a?b`]);

    const state = JSON.parse(await readFile(join(dataDir, "preview/active.json"), "utf8"));
    // The pid is that of this process, which runs the server, and not that of Caddy.
    expect(state).toEqual({
      pid: process.pid,
      hosts: [HOST],
      apps: [{ host: HOST, path: "/", address: expect.stringMatching(/^127\.0\.0\.1:\d+$/) }],
      port,
      notice: null,
    });
    // The mask leaves the permission bits and drops those that tell the kind of file.
    expect((await stat(join(dataDir, "preview/ca/root.key"))).mode & 0o777).toBe(0o600);
    expect(new X509Certificate(ca).ca).toBe(true);
  });

  test("a page is shown as far as it has come", async () => {
    const { server } = await previews();
    const pages: ServerResponse[] = [];
    // The answers are kept open in `pages`, so that the test decides when the rest of a page is
    // sent.
    const { hostPort } = await app((_request, response) => {
      pages.push(response.setHeader("content-type", "text/html"));
      response.write("<head></head><p>Loading");
    });
    const port = await server.ensure("w:1", targetOf(hostPort));
    const ca = await server.rootCertificate();
    // fetchPage would wait for the end of the body, which does not come until the test sends it.
    const asked = get(`https://${HOST}:${port}`, { ca, agent: false, lookup: lookup as never });
    const [answer] = (await once(asked, "response")) as [IncomingMessage];
    // The tag must already be in the first piece, although the app has not finished its answer.
    // Holding the page back to its end would make this wait for ever.
    expect(String((await once(answer, "data"))[0])).toMatch(/^<head><script .*<\/head><p>Loading$/);
    pages[0]!.end("<p>Hats");
    expect(String((await once(answer, "data"))[0])).toBe("<p>Hats");
  });

  test("each host and path leads to its app, and to a page that says so when the app does not answer", async () => {
    const { fetchPage, server } = await previews({ bridge: null });
    // An app answers differently when it is addressed as localhost:2, which shows whether
    // rewriteHost replaced the preview's host with localhost and the container's port.
    const serving = (name: string) =>
      app(({ headers }, response) => response.end(headers.host === "localhost:2" ? `${name} at home` : name));
    const routed = (name: string, containerPort: number, route: AppRoute) => ({
      name,
      port: containerPort,
      hmrPort: null,
      routes: [route],
    });
    const apps = [
      routed("web", 1, { kind: "path", path: "/" }),
      { ...routed("api", 2, { kind: "path", path: "/api" }), rewriteHost: true as const },
      routed("next", 3, { kind: "path", path: "/api/v2" }),
      routed("admin", 4, { kind: "prefix", prefix: "admin" }),
      routed("docs", 5, { kind: "subdomain", subdomain: "docs" }),
    ];
    // Container ports are 1 to 4 in the order of these names. The docs app at port 5 is left out,
    // so its route exists but nothing answers there.
    const published = await Promise.all(
      ["web", "api", "next", "admin"].map(async (name, index) => ({
        containerPort: index + 1,
        hostPort: (await serving(name)).hostPort,
      })),
    );
    let port: number | null = null;
    // Each host is a preview under its own name as the key. They share one port, so keeping the
    // last one returned is enough.
    for (const { host, target } of previewSite(apps, published, HOST).hosts) port = await server.ensure(host, target);

    const read = async (host: string, path: string) => {
      const { body, status } = await fetchPage(`https://${host}:${port}${path}`);
      return status === 200 ? body.toString() : status;
    };
    // Paths match by whole segments and the longest route wins: /apix is not below /api and goes
    // to web, while /api/v2/y fits /, /api and /api/v2 and goes to next.
    const paths = ["/", "/api", "/api/x", "/apix", "/api/v2/y"];
    expect(await Promise.all(paths.map((path) => read(HOST, path)))).toEqual([
      "web",
      "api at home",
      "api at home",
      "web",
      "next",
    ]);
    expect(await read(`admin--${HOST}`, "/any")).toBe("admin");
    const failed = await fetchPage(`https://docs.${HOST}:${port}`);
    expect([failed.status, failed.headers["content-type"]]).toEqual([502, "text/html; charset=utf-8"]);
    expect(failed.body.toString()).toBe(SANDBOX_ERROR_PAGE);

    // Releasing one host takes away only that one. Its certificate was already issued, so the
    // connection still succeeds and the refusal comes as a 403.
    await server.release(`docs.${HOST}`);
    expect(await read(`docs.${HOST}`, "/")).toBe(403);
    expect(await read(HOST, "/")).toBe("web");
  });

  test("WebSockets last while other previews come and go, and those of the app are told from its live reload", async () => {
    const { fetchPage, server } = await previews();
    // Each server answers a message with its own name, so a socket tells by itself where it ended
    // up.
    const speaking = async (name: string) => {
      const { hostPort, server: http } = await app((_request, response) => response.end(name));
      const sockets = new WebSocketServer({ server: http }).on("connection", (socket) =>
        socket.on("message", () => socket.send(name)),
      );
      onTestFinished(() => sockets.close());
      return hostPort;
    };
    const web = { name: "web", port: 1, hmrPort: 2, routes: [] };
    const published = [
      { containerPort: 1, hostPort: await speaking("app") },
      { containerPort: 2, hostPort: await speaking("live reload") },
    ];
    const port = await server.ensure("w:1", previewSite([web], published, HOST).hosts[0]!.target);
    const ca = await server.rootCertificate();
    const open = async (protocols: string[] = []) => {
      const socket = new WebSocket(`wss://${HOST}:${port}`, protocols, { ca, lookup: lookup as never });
      onTestFinished(() => socket.terminate());
      await once(socket, "open");
      return socket;
    };
    const hear = async (socket: WebSocket) => {
      socket.send("who?");
      return String((await once(socket, "message"))[0]);
    };
    // The order matters. Before any Vite protocol was seen, a socket without one is taken for live
    // reload. The second socket makes live reload known by its protocol, and from then on one
    // without it belongs to the app, as the third shows.
    const unknown = await open();
    const vite = await open(["vite-hmr"]);
    const chat = await open();
    const heard = ["live reload", "live reload", "app"];
    expect(await Promise.all([unknown, vite, chat].map(hear))).toEqual(heard);

    // Another host is added and released while the three sockets stay open. They must still hear
    // the same answers, which they could not if the change had made Caddy load a new
    // configuration.
    const other = `env-2.${HOST}`;
    const { hostPort } = await app((_request, response) => response.end("other"));
    await server.ensure("w:2", targetOf(hostPort, other));
    expect((await fetchPage(`https://${other}:${port}`)).body.toString()).toBe("other");
    await server.release("w:2");
    expect(await Promise.all([unknown, vite, chat].map(hear))).toEqual(heard);
  });

  test("an app that refuses a WebSocket gets no request that is for another one", async () => {
    const { fetchPage, server } = await previews();
    const hosts = [HOST, `other.${HOST}`];
    let port: number | null = null;
    for (const host of hosts) {
      // The app answers the upgrade with a plain page and wants to keep the connection, which is
      // the case where a later request could slip into it.
      const { hostPort } = await app((_request, response) => response.setHeader("connection", "keep-alive").end(host));
      port = await server.ensure(host, targetOf(hostPort, host));
    }
    const upgrade = { connection: "Upgrade", upgrade: "websocket" };
    // One after the other and not at once, so that a connection left over from the first host
    // would be there for the second to take.
    for (const host of hosts) expect((await fetchPage(`https://${host}:${port}`, upgrade)).body.toString()).toBe(host);
  });

  test("nothing is served under a foreign name, and no route leaves this machine", async () => {
    const { dataDir, fetchPage, server } = await previews();
    const { hostPort } = await app((_request, response) => response.end("private"));
    const target = targetOf(hostPort);
    const port = await server.ensure("w:1", target);
    // The TLS name is right in each case and only the Host header is wrong: a foreign name, a
    // missing port, another port and an unknown subdomain. Caddy answers 421 where the name
    // differs from the TLS name, and other mismatches get a 403.
    for (const host of ["evil.example", HOST, `${HOST}:1`, `x.${HOST}:${port}`])
      expect((await fetchPage(`https://${HOST}:${port}`, { host })).status).toBeOneOf([403, 421]);
    // This name was not registered, so no certificate is issued for it and the connection fails
    // before any answer.
    await expect(fetchPage(`https://other.${HOST}:${port}`)).rejects.toThrow();

    const route = target.routes[0]!;
    // Each row breaks one rule: the host lies under localhost, is in lower case and is the same in
    // its routes, and both targets are a single address on this machine.
    for (const wrong of [
      { ...target, host: "shop.example" },
      { ...target, host: "Env.shop.localhost" },
      { ...target, routes: [{ ...route, host: `x.${HOST}` }] },
      { ...target, routes: [{ ...route, target: "10.0.0.1:80" }] },
      { ...target, routes: [{ ...route, target: "127.0.0.1:80 10.0.0.1:80" }] },
      { ...target, routes: [{ ...route, hmrTarget: "example.com:80" }] },
    ])
      await expect(server.ensure("w:2", wrong)).rejects.toThrow("Invalid local preview route.");
    // A refused target must not leave its key behind.
    expect(server.keys("w:")).toEqual(["w:1"]);

    await server.release("w:1");
    // The port stays on record while no host is served, so that the next preview can have the same
    // address.
    expect(JSON.parse(await readFile(join(dataDir, "preview/active.json"), "utf8"))).toMatchObject({ hosts: [], port });
    expect((await fetchPage(`https://${HOST}:${port}`)).status).toBe(403);
    await server.close();
    // After close() a call to ensure gives null instead of starting Caddy again.
    expect(await server.ensure("w:1", target)).toBeNull();
    expect(existsSync(join(dataDir, "preview/active.json"))).toBe(false);
  });

  test("previews come back by themselves when Caddy was killed", async () => {
    const { dataDir, fetchPage, log, server } = await previews();
    const { hostPort } = await app((_request, response) => response.end("here"));
    const port = await server.ensure("w:1", targetOf(hostPort));
    // Caddy is found by the boot file in its command line. The folder belongs to this test alone,
    // so no other Caddy fits.
    const [pid] = execFileSync("pgrep", ["-f", join(dataDir, "preview/boot.json")], { encoding: "utf8" }).split("\n");
    process.kill(Number(pid), "SIGKILL");
    await expect.poll(() => log).toEqual(["The HTTPS preview server stopped; restarting it."]);
    const read = async () => (await fetchPage(`https://${HOST}:${port}`)).body.toString();
    // While Caddy restarts the connection fails. Turning that into a word lets the poll go on
    // instead of ending the test. Nobody calls ensure again, so the route has to return by itself.
    await expect.poll(() => read().catch(() => "refused")).toBe("here");
  });

  test("a port that is taken is left for the next one, which stays", async () => {
    const taken = await app(() => {});
    // The default port is one that a running app already holds, which forces the search for
    // another.
    const first = await previews({ defaultPort: taken.hostPort });
    const target = targetOf(taken.hostPort);
    const port = await first.server.ensure("w:1", target);
    expect(port).toBeGreaterThan(taken.hostPort);
    const notice = `Port ${taken.hostPort} was unavailable. Saved port ${port} for HTTPS previews.`;
    expect(first.server.notice).toBe(notice);
    // The first server must let go of its port, or the next could not have the same one.
    await first.server.close();

    const root = await first.server.rootCertificate();
    const settings = { get: (key: string) => first.stored.get(key), set: () => {} };
    // With an openssl that does not exist this works only if the stored authority is used again.
    // The settings give back the saved port and ignore writes, while the default port of this
    // second server is a different one.
    const next = await previews({ dataDir: first.dataDir, settings, openssl: "/nowhere" });
    expect([await next.server.ensure("w:1", target), next.server.notice]).toEqual([port, null]);
    expect(await next.server.rootCertificate()).toBe(root);
  });

  test("a killed controller keeps neither the port nor, in a deep folder, its socket", async () => {
    // 120 letters put the folder beyond the 103 bytes that a socket path may have, so the socket
    // must lie in a temporary folder, and the next run must still find it.
    const dataDir = join(await temporaryFolder(), "deep".repeat(30));
    await mkdir(dataDir);
    const defaultPort = await unusedLoopbackPort();
    // The controller has to be a process of its own, since it is to be killed without any chance
    // to clean up. It prints only after ensure has returned, so its first output means that Caddy
    // runs.
    const script = `
      import { LocalPreviews } from ${JSON.stringify(join(import.meta.dirname, "local-previews.ts"))};
      const options = ${JSON.stringify({ binary: "caddy", dataDir, bridge: null, defaultPort })};
      const settings = { get() {}, set() {} };
      const server = new LocalPreviews({ ...options, env: process.env, settings, log() {} });
      await server.ensure("w:1", ${JSON.stringify(targetOf(1))});
      console.log("ready");
      setInterval(() => {}, 1000);`;
    const controller = spawn(process.execPath, ["--input-type=module", "-e", script], {
      stdio: ["ignore", "pipe", "inherit"],
    });
    // Needed when the test fails before it kills the controller itself, which would otherwise run
    // on.
    onTestFinished(() => void controller.kill("SIGKILL"));
    await once(controller.stdout, "data");
    controller.kill("SIGKILL");
    const { server } = await previews({ dataDir, defaultPort });
    // Getting the default port, and not the next one, proves that the Caddy of the killed
    // controller is gone. No app has to listen at port 1, as ensure does not depend on an answer.
    expect(await server.ensure("w:1", targetOf(1))).toBe(defaultPort);
  });

  test("what Caddy or openssl lack is told, and nothing counts as served", async () => {
    const { server } = await previews({ openssl: "/nowhere" });
    // The missing program is named in words that a person can act on, while a missing Caddy below
    // shows the plain error of the failed spawn.
    await expect(server.ensure("w:1", targetOf(1))).rejects.toThrow("HTTPS previews need `openssl` on the PATH");
    const other = await previews({ binary: "/nowhere" });
    await expect(other.server.ensure("w:1", targetOf(1))).rejects.toThrow("ENOENT");
    // Both servers failed before anything was served, so neither may list the key.
    expect([...server.keys(""), ...other.server.keys("")]).toEqual([]);
  });
});
