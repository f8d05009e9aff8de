/*
 * Runs a drawing with scripts in a real browser window and checks that it can load a runtime
 * script of the app but cannot reach a local TCP server. The page collects the messages of its
 * frame, which tell when each attempt has ended, and the server counts the connections it gets.
 */
import { once } from "node:events";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import type { AddressInfo } from "node:net";
import { createServer } from "node:net";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { openTestPlatform } from "#test/loopback-platform.ts";
import { describeWith } from "#test/machine.ts";
import { SandboxedFrames } from "../side-windows/sandboxed-frames.ts";
import { createAppScheme } from "./app-scheme.ts";

describeWith("Chromium", "what an agent drew", () => {
  test("loads the application's own files, and connects to no program of this machine", async () => {
    let connections = 0;
    // Closing the socket at once keeps an attempt that does get through from hanging; the count
    // still records it.
    const program = createServer((socket) => {
      connections++;
      socket.destroy();
    }).listen(0, "127.0.0.1");
    onTestFinished(() => void program.close());
    await once(program, "listening");
    // Port 0 lets the system choose a free port, which is known only after the server listens.
    const place = `127.0.0.1:${(program.address() as AddressInfo).port}`;

    const fixture = await openTestPlatform();
    onTestFinished(fixture.close);
    const rendererDir = join(fixture.folder, "renderer");
    await mkdir(join(rendererDir, "frame-runtime"), { recursive: true });
    await writeFile(join(rendererDir, "index.html"), "<script src='heard.js'></script>");
    // Without a declaration "heard" becomes a global of the page, where the test can read it by
    // name.
    await writeFile(join(rendererDir, "heard.js"), "heard = []; onmessage = ({ data }) => heard.push(data)");
    await writeFile(join(rendererDir, "frame-runtime/tell.js"), "tell = (text) => parent.postMessage(text, '*')");
    const frames = new SandboxedFrames();
    const scheme = createAppScheme({
      rendererDir,
      mediaDir: fixture.folder,
      frames,
      loadFile: async (path) => {
        const type = path.endsWith(".js") ? "text/javascript" : "text/html";
        return new Response(await readFile(path), { headers: { "content-type": type } });
      },
      api: () => null,
      forumAttachments: () => null,
      viewerName: () => "You",
      log: () => {},
    });
    fixture.platform.serveScheme("tarn-local", scheme);
    const size = { width: 800, height: 600, minWidth: 100, minHeight: 100 };
    const window = fixture.platform.createWindow({ ...size, title: "", bridge: false, firstClick: true });
    await window.load("tarn-local://app/index.html");

    // The messages need tell(), so their arrival also proves that the runtime script loaded. The
    // preconnect reports nothing, and only the count can reveal it. The data channel gives the
    // offer something to gather candidates for, which is what makes the browser try the relay.
    const drawing = `<script src="tarn-local://app/frame-runtime/tell.js"></script>
      <link rel="preconnect" href="https://${place}">
      <img src="https://${place}/" onerror="tell('no picture')">
      <script>
        const relay = { urls: "turn:${place}?transport=tcp", username: "told", credential: "told" };
        const call = new RTCPeerConnection({ iceServers: [relay] });
        call.onicegatheringstatechange = () => call.iceGatheringState === "complete" && tell("no call");
        call.createDataChannel("any");
        call.createOffer().then((offer) => call.setLocalDescription(offer));
      </script>`;
    const url = frames.register("visual-reply", drawing).slice("tarn-local://app".length);
    await window.run(`document.body.append(Object.assign(document.createElement("iframe"), { src: "${url}" }))`);
    // The two messages may come in either order, hence the sort. Waiting for both matters: before
    // that, a count of zero could mean that nothing had been tried yet.
    await expect.poll(async () => (await window.run<string[]>("heard")).toSorted()).toEqual(["no call", "no picture"]);
    expect(connections).toBe(0);
  });
});
