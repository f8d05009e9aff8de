/*
 * Checks which links count as previews, how a link opens outside the application and which
 * certificates its windows accept. The first tests use a hand-written state file and a faked
 * keychain command that records what it is asked. The last one runs Chromium and Caddy with a real
 * preview, and sets an impostor beside it that answers browsers with a certificate of its own.
 */
import { execFileSync } from "node:child_process";
import { once } from "node:events";
import { existsSync } from "node:fs";
import { mkdir, readFile, rm, writeFile } from "node:fs/promises";
import { createServer } from "node:http";
import { createServer as createSecureServer } from "node:https";
import type { AddressInfo, Server, Socket } from "node:net";
import { connect, createServer as createTcpServer } from "node:net";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { openTestPlatform } from "#test/loopback-platform.ts";
import { describeWith } from "#test/machine.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { previewAuthority } from "../../../packages/tarn-sandbox/src/previews/certificate-authority.ts";
import { LocalPreviews } from "../../../packages/tarn-sandbox/src/previews/local-previews.ts";
import { previewSite } from "../../../packages/tarn-sandbox/src/sandboxes/preview-site.ts";
import { openExternalWithPreviewTrust } from "./open-with-trust.ts";
import { PreviewHttpsTrust } from "./preview-https.ts";

const HOST = "env-1a2b3c4d.shop.localhost";
const APPS = [
  { host: HOST, path: "/", address: "127.0.0.1:3000" },
  { host: HOST, path: "/api", address: "127.0.0.1:4000" },
];
/**
 * The pid ties the state to one controller. A test that passes another pid turns it into a
 * leftover.
 */
const STATE = { pid: 7, port: 43_685, hosts: [HOST], apps: APPS, notice: "Moved." };

/** A data folder with a state, and a keychain that trusts nobody before it is told to. */
async function trust({ pid = 7 } = {}) {
  const dataDir = await temporaryFolder();
  await mkdir(join(dataDir, "preview/ca"), { recursive: true });
  await writeFile(join(dataDir, "preview/active.json"), JSON.stringify(STATE));
  const commands: string[] = [];
  const previewHttps = new PreviewHttpsTrust({
    dataDir,
    controllerPid: () => pid,
    async runSecurity([command]) {
      commands.push(command!);
      // The command is recorded first, so `add-trusted-cert` itself succeeds and so do the checks
      // after it. Deleting fails throughout.
      const fails = command === "delete-certificate" || !commands.includes("add-trusted-cert");
      if (fails) throw new Error("Refused");
    },
  });
  return { dataDir, commands, previewHttps };
}

test("a link is a preview's when the running controller serves it", async () => {
  const { previewHttps } = await trust();
  const origin = `https://${HOST}:43685`;
  expect(await previewHttps.isPreviewUrl(`${origin}/a?b`)).toBe(true);
  // Another scheme, no port, another port and a name one level below: each differs from the origin
  // in one point.
  const others = [`http://${HOST}:43685`, `https://${HOST}`, `https://${HOST}:43686`, `https://x.${HOST}:43685`];
  // A user name in the link disqualifies it, and text that is no URL gives false rather than an
  // error.
  for (const other of [...others, `https://ada@${HOST}:43685`, "no link"])
    expect(await previewHttps.isPreviewUrl(other)).toBe(false);
  // The file still names pid 7, so with another controller running nothing in it counts.
  const earlier = await trust({ pid: 8 });
  expect(await earlier.previewHttps.isPreviewUrl(origin)).toBe(false);
  const nothing = { ready: false, trusted: false, port: null, notice: null };
  expect(await earlier.previewHttps.status()).toEqual(nothing);
  expect(earlier.commands).toEqual([]);
});

// A route matches whole path segments: `/apiary` does not fall under `/api` and goes to the app at
// `/`. The path stays whole, with query and fragment.
test.each([
  ["/", "http://127.0.0.1:3000/"],
  ["/apiary?a#b", "http://127.0.0.1:3000/apiary?a#b"],
  ["/api/users", "http://127.0.0.1:4000/api/users"],
])("where the system does not know its name, %s of a preview opens at its app", async (path, address) => {
  const { previewHttps } = await trust();
  const platform = { openExternal: vi.fn(async () => {}), message: vi.fn() };
  const resolves = async () => false;
  await openExternalWithPreviewTrust(`https://${HOST}:43685${path}`, { platform, previewHttps, resolves });
  expect(platform.openExternal).toHaveBeenCalledExactlyOnceWith(address);
  expect(platform.message).not.toHaveBeenCalled();
});

test("the person is asked before a preview goes to a browser that does not trust it", async () => {
  const { commands, dataDir, previewHttps } = await trust();
  // Creates the certificate in the data folder. Trusting needs that file, as the last step of this
  // test shows.
  const { certificate } = await previewAuthority(dataDir, { path: process.env["PATH"]! });
  const retired = join(dataDir, "preview/ca/retired-root.crt");
  await writeFile(retired, await readFile(certificate));

  const opened: string[] = [];
  const asked: (string | undefined)[] = [];
  let answer = 1;
  const platform = {
    openExternal: async (url: string) => void opened.push(url),
    async message({ detail }: { detail?: string }) {
      asked.push(detail);
      return answer;
    },
  };
  const open = (url: string) =>
    openExternalWithPreviewTrust(url, { platform, previewHttps, resolves: async () => true });
  const url = `https://${HOST}:43685/`;
  await open("https://example.com/");
  await open(url);
  // The answer 1 is Cancel: the preview is not opened and the retired root stays. The other link
  // was opened unasked.
  expect([opened, asked.length, existsSync(retired)]).toEqual([["https://example.com/"], 1, true]);
  expect(asked[0]).toMatch(/password\.\n\nMoved\.$/);

  answer = 0;
  await open(url);
  await open(url);
  expect([opened.slice(1), asked.length, existsSync(retired)]).toEqual([[url, url], 2, false]);
  const check = "verify-cert";
  // Each of the first two opens of the preview checks once. The refused `delete-certificate` does
  // not stop the adding, and the checks after it succeed, so the third open asks nothing.
  expect(commands).toEqual([check, check, "delete-certificate", "add-trusted-cert", check, check]);

  const runSecurity = () => Promise.reject(new Error("Command failed: /usr/bin/security add-trusted-cert"));
  const refused = new PreviewHttpsTrust({ dataDir, controllerPid: () => 7, runSecurity });
  // Anchored at both ends, so the failed command line must not show in the message.
  await expect(refused.trust()).rejects.toThrow(/^The certificate was not trusted\.$/);

  await rm(certificate);
  await expect(previewHttps.trust()).rejects.toThrow("ENOENT");
});

/** Serves pages of its own to browsers. Others it leads to the preview at that port, as if it had its certificate. */
async function impostor(port: number): Promise<number> {
  const [cert, key] = [join(await temporaryFolder(), "cert"), join(await temporaryFolder(), "key")];
  // Split at spaces below, so neither path may contain one. `-nodes` leaves the key unencrypted
  // for the server to read.
  const made = `req -x509 -newkey rsa:2048 -nodes -subj /CN=${HOST} -keyout ${key} -out ${cert}`;
  execFileSync("openssl", made.split(" "), { stdio: "pipe" });
  const options = { cert: await readFile(cert), key: await readFile(key) };
  const portOf = async (server: Server) => {
    await once(server.listen(0, "127.0.0.1"), "listening");
    onTestFinished(() => void server.close());
    return (server.address() as AddressInfo).port;
  };
  const own = await portOf(
    createSecureServer(options, (_request, response) => {
      // Lets a page of another origin read the body, so a refusal does not come from the
      // cross-origin rules.
      response.setHeader("access-control-allow-origin", "*").end("not the preview");
    }),
  );
  const lead = (socket: Socket) =>
    socket.once("data", (hello) => {
      // The first TLS message lists the offered protocols unencrypted. A browser offers `http/1.1`
      // and gets the impostor's certificate; a client that does not is passed on to the real
      // preview.
      const target = connect(hello.includes("http/1.1") ? own : port, "127.0.0.1");
      for (const end of [socket, target]) end.on("error", () => {});
      // This chunk is already read from the socket, so `pipe` would not send it.
      target.write(hello);
      socket.pipe(target).pipe(socket);
    });
  return portOf(createTcpServer(lead));
}

describeWith(["Chromium", "Caddy"], "the application's windows", () => {
  test("show a served preview without a warning, and nothing else of that authority", async () => {
    const heard: (string | undefined)[] = [];
    const page = "<script>new WebSocket(`wss://${location.host}/live`)</script>";
    const app = createServer(({ headers }, response) => {
      // A fetch sends `empty` here and a frame `iframe`, which tells the two apart later.
      heard.push(headers["sec-fetch-dest"] as string);
      response.setHeader("content-type", "text/html").setHeader("access-control-allow-origin", "*").end(page);
    }).listen(0, "127.0.0.1");
    app.on("upgrade", ({ url }, socket) => {
      heard.push(url);
      socket.destroy();
    });
    onTestFinished(() => void app.close());
    const dataDir = await temporaryFolder();
    const settings = { get: () => undefined, set: () => {} };
    const options = { binary: "caddy", dataDir, env: process.env, settings, log: () => {}, bridge: null };
    const server = new LocalPreviews(options);
    onTestFinished(() => server.close());
    const web = { name: "web", port: 1, hmrPort: null, routes: [] };
    const { port: hostPort } = app.address() as AddressInfo;
    const site = previewSite([web], [{ containerPort: 1, hostPort }], HOST);
    const port = await server.ensure("w", site.hosts[0]!.target);

    const { platform, close } = await openTestPlatform();
    onTestFinished(close);
    platform.serveScheme("tarn-local", async () => new Response("", { headers: { "content-type": "text/html" } }));
    const size = { width: 400, height: 300, minWidth: 1, minHeight: 1 };
    const window = platform.createWindow({ ...size, title: "", bridge: false, firstClick: false });
    await window.load("tarn-local://app/index.html");
    const address = `https://${HOST}:${port}/`;
    const read = (from = address) =>
      window.run(`fetch("${from}").then((response) => response.text(), () => "refused")`);

    expect(await read()).toBe("refused");
    let controllerPid = 1;
    const previewHttps = new PreviewHttpsTrust({ dataDir, controllerPid: () => controllerPid });
    platform.verifyCertificates((...presented) => previewHttps.verify(...presented));
    // The verifier is in place, but pid 1 is not the one that serves the preview.
    expect(await read()).toBe("refused");
    // `LocalPreviews` runs within this process, so its pid is the controller's.
    controllerPid = process.pid;
    expect(await read()).toBe(page);
    // The host name is the preview's own, so the name alone does not win acceptance.
    expect(await read(`https://${HOST}:${await impostor(port!)}/`)).toBe("refused");
    // As the person sees it: in a frame, with live reload.
    await window.run(`document.body.append(Object.assign(document.createElement("iframe"), { src: "${address}" }))`);
    // The refused fetches never reached the app, so the list starts with the one that succeeded.
    // `/live` comes from the script, which runs in the frame but not in fetched text.
    await expect.poll(() => heard).toEqual(["empty", "iframe", "/live"]);
  });
});
