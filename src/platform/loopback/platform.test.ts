/*
 * Runs the platform against a real Chromium and checks what a page, a window and main see of each
 * other. One platform serves all cases, each of which opens its own windows and closes them at its
 * end; handlers and rules set on the platform stay for the cases after it. The served pages carry
 * their path as title, which later checks read back. Much of what is checked arrives from another
 * process, so many expectations poll instead of reading once.
 */
import { execFileSync } from "node:child_process";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { setTimeout as delay } from "node:timers/promises";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { openTestPlatform, type PlatformFixture } from "#test/loopback-platform.ts";
import { describeWith } from "#test/machine.ts";
import type { AppWindow, Sender } from "../types.ts";

const PAGE = "tarn-local://app/index.html";

describeWith("Chromium", "the loopback platform", () => {
  let fixture: PlatformFixture;
  /** A page of another program on this machine, as a previewed app is one. */
  const other = createServer((_request, response) => {
    response.setHeader("content-type", "text/html");
    response.end("<title>Other</title>");
  });
  let otherPage = "";

  beforeAll(async () => {
    fixture = await openTestPlatform();
    // Answers every path with a page whose title is that path, so a test can tell from the title
    // which page has loaded.
    fixture.platform.serveScheme("tarn-local", async ({ url }) => {
      const headers = { "content-type": "text/html" };
      return new Response(`<title>${new URL(url).pathname}</title><body>`, { headers });
    });
    // Port 0 lets the system pick a free one, which is read back below once the server listens.
    await new Promise<void>((resolve) => other.listen(0, "127.0.0.1", resolve));
    otherPage = `http://127.0.0.1:${(other.address() as AddressInfo).port}/`;
  });
  afterAll(async () => {
    // `fixture` is still undefined if the platform failed to open; the other server has to close
    // even then.
    await fixture?.close();
    other.close();
  });

  async function openWindow(url = PAGE): Promise<AppWindow> {
    const size = { width: 800, height: 600, minWidth: 100, minHeight: 100 };
    const window = fixture.platform.createWindow({ ...size, title: "Test", bridge: true, firstClick: true });
    await window.load(url);
    return window;
  }
  // Register this before the step that causes the event: one that fires earlier is missed and the
  // promise never resolves.
  const told = (window: AppWindow, event: Parameters<AppWindow["on"]>[0]) =>
    new Promise<void>((resolve) => window.on(event, resolve));

  test("values travel as copies both ways, and main knows who speaks", async () => {
    const seen: { from: Sender; request: unknown }[] = [];
    fixture.platform.handle("echo", async (from, request) => {
      seen.push({ from, request });
      return { at: new Date(7), bytes: new Uint8Array([1, 2]), missing: undefined, got: request };
    });
    fixture.platform.handle("fails", async () => {
      throw new RangeError("Not today.");
    });
    const window = await openWindow(`${PAGE}#/here`);
    const types = await window.run(`(async () => {
      const reply = await bridge.invoke("echo", { at: new Date(5), bytes: new Uint8Array([3]), missing: undefined });
      return [reply.at instanceof Date, reply.bytes instanceof Uint8Array, "missing" in reply, reply.got.at.getTime()];
    })()`);
    // The last value is the date of the request, sent to main and back inside `got`, so 5 shows
    // that dates survive both directions.
    expect(types).toEqual([true, true, true, 5]);
    // `toStrictEqual` also tells a key with the value undefined from a key that is absent, which
    // `toEqual` does not.
    expect(seen[0]!.request).toStrictEqual({ at: new Date(5), bytes: new Uint8Array([3]), missing: undefined });
    // The sender's address is in the app's own scheme and keeps the fragment, though the page
    // itself lives at an http address.
    expect(seen[0]!.from).toEqual({ window, mainFrame: true, url: `${PAGE}#/here` });
    const failure = (call: string) => window.run(`${call}.then(() => "no failure", (error) => error.message)`);
    expect(await failure("bridge.invoke('fails')")).toBe("Not today.");
    // The page copies a request with `structuredClone`, which refuses a proxy, so this fails in
    // the page before anything is sent.
    expect(await failure("bridge.invoke('echo', new Proxy({}, {}))")).toContain("could not be cloned");
    expect(await failure("bridge.invoke('unheard of')")).toContain("No handler");
    window.close();
  });

  test("a port ends with either side, and with the page", async () => {
    const window = await openWindow();
    // Gives one end of a new channel to the page and keeps the other, with a spy that counts how
    // its closing is told.
    const hand = () => {
      const [ours, theirs] = fixture.platform.channel();
      const closed = vi.fn();
      ours.onClose(closed);
      window.post("posted", { at: new Date(1) }, [theirs]);
      return { ours, closed };
    };
    const page = (index: number) =>
      window.run(`(({ data, heard, closed }) => [data.at.getTime(), heard, closed])(bridge.posted[${index}])`);
    const first = hand();
    first.ours.post("hello");
    first.ours.close();
    // The message was posted right before the close, and still has to be heard before the port
    // ends.
    await expect.poll(() => page(0)).toEqual([1, ["hello"], true]);
    const second = hand();
    await expect.poll(() => window.run("bridge.posted.length")).toBe(2);
    await window.run("void bridge.posted[1].port.close()");
    await expect.poll(() => second.closed.mock.calls.length).toBe(1);
    const third = hand();
    // The other query makes this a new document, so the page that held the port is gone although
    // its window stays.
    await window.load(`${PAGE}?again`);
    await expect.poll(() => third.closed.mock.calls.length).toBe(1);
    // The new page starts with an empty list: ports are not carried over from the page before.
    expect(await window.run("bridge.posted.length")).toBe(0);
    window.close();
  });

  test("frames and other pages get neither the link nor an answer of the window app", async () => {
    const window = await openWindow();
    // Script text for use inside an async function, since it begins with `await`; it goes on once
    // the frame has loaded.
    const frame = (src: string) => `await new Promise((onload) => {
      const frame = Object.assign(document.createElement("iframe"), { onload, src: ${JSON.stringify(src)} });
      document.body.append(frame);
    })`;
    const inFrame = await window.run(`(async () => {
      ${frame("/index.html")};
      const { contentWindow } = document.querySelector("iframe");
      return [contentWindow.location.href, typeof contentWindow.bridge, typeof tarnwickLinkSecret];
    })()`);
    // The frame is of the same origin, so its address can be read, yet it has no bridge. The
    // secret is undefined even in the page itself, being a parameter of the bridge script's
    // function and no global.
    expect(inFrame).toEqual(["http://app.localhost/index.html", "undefined", "undefined"]);

    // The worst case: a page of another origin in our own Chromium, where the host resolves.
    const stranger = fixture.platform.createWindow({
      width: 400,
      height: 300,
      minWidth: 1,
      minHeight: 1,
      title: "",
      bridge: true,
      firstClick: false,
    });
    // This page comes from the other server, so its origin differs from the app's although the
    // window was made with `bridge: true`.
    await stranger.load(otherPage);
    const got = await stranger.run(`(async () => {
      const socket = (protocols) => new Promise((resolve) => {
        const socket = new WebSocket("ws://app.localhost/.link", protocols);
        socket.onopen = () => resolve("open");
        socket.onerror = () => resolve("refused");
      });
      const read = fetch("http://app.localhost/index.html").then((response) => response.text(), () => "refused");
      ${frame("http://app.localhost/index.html")};
      let framed = "refused";
      try { framed = frames[0].document.title; } catch {}
      return [await read, await socket(["tarnwick"]), await socket(["tarnwick", "x"]), framed];
    })()`);
    // In order: reading the page, a socket without a secret, a socket with a wrong one, and
    // looking into a frame.
    expect(got).toEqual(["refused", "refused", "refused", "refused"]);
    window.close();
    stranger.close();
  });

  test("a page that has crashed says so, and comes back where it was", async () => {
    const window = await openWindow();
    // Adds a fragment and with it a second history entry, both of which have to survive the crash.
    await window.run("void (location.hash = '/here')");
    const crashed = told(window, "crashed");
    // This load ends in the crash, so its rejection is expected and must not fail the test.
    window.load("chrome://crash").catch(() => {});
    // What was asked before the crash was noticed stays without an answer.
    const ask = () => Promise.race([window.run("1").catch(({ message }) => message), delay(100)]);
    // While the crash is unnoticed the race ends after 100 ms with undefined, and the poll asks
    // again.
    await expect.poll(ask).toBe("The page has crashed.");
    await crashed;
    window.reload();
    // A script can fail while the page is still coming back; null makes the poll try again.
    const find = () => window.run("[document.title, location.hash, typeof bridge, history.length]").catch(() => null);
    // Two entries are the page and its fragment, so neither the crash nor the reload has added
    // one.
    await expect.poll(find).toEqual(["/index.html", "#/here", "object", 2]);
    window.close();
  });

  test("a page leaves only where the rule lets it, and its windows never open", async () => {
    const window = await openWindow();
    const asked: string[] = [];
    const opened: string[] = [];
    const leaving = vi.fn();
    // Notes each address before it decides, so `asked` holds the refused ones too.
    window.onNavigate((url) => {
      asked.push(url);
      return url.endsWith("/allowed.html");
    });
    window.onOpenWindow((url) => opened.push(url));
    window.on("leaving-page", leaving);
    const click = (href: string, target = "") =>
      window.run(`Object.assign(document.createElement("a"), ${JSON.stringify({ href, target })}).click()`);

    await click(otherPage);
    await expect.poll(() => asked).toEqual([otherPage]);
    await click("tarn-local://thread/1");
    await expect.poll(() => asked).toHaveLength(2);
    await click("mailto:someone@example.com");
    await expect.poll(() => asked.slice(1)).toEqual(["tarn-local://thread/1", "mailto:someone@example.com"]);
    for (const url of [otherPage, "tarn-local://thread/2", "/a/1"]) await click(url, "_blank");
    await window.run(`void open(${JSON.stringify(otherPage)}, "named")`);
    // The relative "/a/1" is told as an address in the app's scheme, while addresses of other
    // origins stay as they are. The last entry comes from `open` with a window name.
    await expect.poll(() => opened).toEqual([otherPage, "tarn-local://thread/2", "tarn-local://app/a/1", otherPage]);
    // The refused links and the new windows above must not count as leaving, and the page must
    // still be where it was.
    expect(leaving).not.toHaveBeenCalled();
    expect(await window.run("location.href")).toBe("http://app.localhost/index.html");

    await click("/allowed.html");
    await expect.poll(() => window.run("location.pathname")).toBe("/allowed.html");
    expect(leaving).toHaveBeenCalledOnce();
    // The page that was left for is of the same host, but it does not get the bridge.
    expect(await window.run("typeof bridge")).toBe("undefined");
    window.close();
  });

  test("a window tells of its page, its focus and its end", async () => {
    const { platform } = fixture;
    // The minimum width is larger than the width on purpose: the content checked below is 1,000
    // wide and not 800.
    const size = { width: 800, height: 600, minWidth: 1_000, minHeight: 100 };
    const window = platform.createWindow({ ...size, title: "Test", bridge: false, firstClick: true });
    const titles: string[] = [];
    window.onPageTitle((title) => titles.push(title));
    // Followed before the load, since the first paint may come before `load` resolves.
    const painted = told(window, "painted");
    await window.load(PAGE);
    await painted;
    await window.run("void (document.title = 'Settings')");
    await expect.poll(() => titles).toEqual(["/index.html", "Settings"]);
    expect(await window.run("typeof bridge")).toBe("undefined");

    expect(window.state()).toMatchObject({ visible: false, focused: false, destroyed: false });
    const focused = told(window, "focus");
    window.show(true);
    await focused;
    expect(window.state()).toMatchObject({ visible: true, focused: true });
    await expect.poll(() => window.state()).toMatchObject({ zoom: 1, content: { width: 1_000 } });
    const next = await openWindow();
    next.show(true);
    // Read without polling: the state has to be right as soon as the other window is shown.
    expect(window.state().focused).toBe(false);
    window.setBounds({ x: 10, y: 20, width: 640, height: 480 });
    // Asks the page itself, so this checks what Chromium applied and not what the window object
    // remembers.
    await expect.poll(() => window.run("[screenX, screenY, outerWidth, outerHeight]")).toEqual([10, 20, 640, 480]);

    const picture = await window.capture({ x: 0, y: 0, width: 40, height: 30 });
    // A PNG file starts with one byte that is no letter, followed by the letters PNG.
    expect(Buffer.from(picture.png()).subarray(1, 4).toString()).toBe("PNG");
    // These two bytes open every JPEG file.
    expect([...(await picture.jpeg(60)).subarray(0, 2)]).toEqual([0xff, 0xd8]);
    platform.setTheme("dark");
    await expect.poll(() => window.run("matchMedia('(prefers-color-scheme: dark)').matches")).toBe(true);

    const closed = told(window, "closed");
    window.close();
    await closed;
    expect(window.state()).toMatchObject({ destroyed: true, visible: false, focused: false });
    next.close();
  });

  test("pages have no permission but those that the rule gives the window app", async () => {
    fixture.platform.allowPermission(
      (name, { url }) =>
        ["clipboard-sanitized-write", "microphone"].includes(name) && url.startsWith(PAGE.slice(0, 16)),
    );
    const window = await openWindow();
    const ask = (name: string) =>
      window.run(`navigator.permissions.query({ name: "${name}" }).then(({ state }) => state)`);
    // Polled because `allowPermission` does not wait until Chromium has taken the rule. The page
    // asks for "clipboard-write", which the rule knows as "clipboard-sanitized-write".
    await expect.poll(() => ask("clipboard-write")).toBe("granted");
    expect(await ask("microphone")).toBe("granted");
    // "denied" and not "prompt": a person must not be asked about these either.
    for (const name of ["geolocation", "notifications", "camera", "clipboard-read"])
      expect(await ask(name)).toBe("denied");
    window.close();
  });

  test("a page finds back to main when Chromium's network side dies", async () => {
    const { platform, folder } = fixture;
    platform.handle("ping", async () => "pong");
    const window = await openWindow();
    window.post("posted", {}, [platform.channel()[1]]);
    await expect.poll(() => window.run("bridge.posted.length")).toBe(1);

    // `-ww` keeps `ps` from cutting long command lines, which would lose the words searched for
    // next.
    const processes = execFileSync("ps", ["-ww", "-eo", "pid=,command="], { encoding: "utf8" }).split("\n");
    // The fixture's folder is part of the command line and tells this Chromium from others that
    // run on the machine.
    const network = processes.find((line) => line.includes(folder) && line.includes("network.mojom.NetworkService"));
    process.kill(Number.parseInt(network!, 10), "SIGKILL");
    // The closed port shows that the page has noticed the loss. Only then is the next call made,
    // so that it waits for the new socket and is not rejected with the old one.
    await expect.poll(() => window.run("bridge.posted[0].closed")).toBe(true);
    expect(await window.run("bridge.invoke('ping')")).toBe("pong");
    window.close();
  });
});
