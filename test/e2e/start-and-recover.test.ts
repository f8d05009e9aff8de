/*
 * Starts the application and watches it from outside, through its window, its processes, its log
 * and its port. The tests cover opening folders and links, quitting, the death of the controller
 * or of a page, and what other local pages can reach. isAlive, portOf and crash get their facts
 * from the system's process list. Where a new process takes over from the one that was started,
 * the test reaches it through a socket that it chose itself.
 */
import { execFileSync, spawnSync } from "node:child_process";
import { once } from "node:events";
import { mkdir } from "node:fs/promises";
import { connect } from "node:net";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { type Application, ownerOf, startApplication } from "#test/application.ts";
import { attachToWindows, onDesktop } from "#test/desktop-tester.ts";
import { describeWith } from "#test/machine.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";

/** A process that ended may stay listed until its parent asks for its exit code. */
function isAlive(pid: number): boolean {
  // With "stat=" ps prints the bare state without a heading. "Ss" counts as alive; "Z" (ended but
  // still listed) and the empty output for an unknown id do not.
  const { stdout } = spawnSync("ps", ["-o", "stat=", "-p", String(pid)], { encoding: "utf8" });
  return /^\s*[^Z\s]/.test(stdout);
}

/** Where the application serves its pages: only its own browser is told. */
function portOf(dataDir: string): number {
  // The ww option keeps ps from cutting long lines, and the port may stand far along in the
  // browser's command.
  const commands = execFileSync("ps", ["-ww", "-eo", "command="], { encoding: "utf8" }).split("\n");
  const browser = commands.find((command) => command.includes(dataDir) && command.includes("--host-resolver-rules"))!;
  return Number(/MAP app\.localhost\S* 127\.0\.0\.1:(\d+)/.exec(browser)![1]);
}

/** Kills the controller that serves now, as a crash would. */
async function crash(application: Application): Promise<void> {
  // Right after an earlier crash the id may be missing or still that of the dead process, so this
  // waits for a successor that lives.
  await expect.poll(() => isAlive(application.controllerPid()!)).toBe(true);
  // The id is kept, because controllerPid() may name the next controller by the time the death is
  // checked.
  const pid = application.controllerPid()!;
  process.kill(pid, "SIGKILL");
  await expect.poll(() => isAlive(pid)).toBe(false);
}

describeWith("Chromium", "the application", () => {
  test("a folder that is opened from a terminal becomes a project once the person agrees", async () => {
    const application = await startApplication();
    const page = await application.firstPage();
    await page.getByRole("button", { name: "Set up later" }).click();
    const folder = join(await temporaryFolder(), "My shop");
    await mkdir(folder);
    const open = () => application.desktop({ do: "open-file", path: folder });
    await open();
    const question = page.getByRole("dialog", { name: "Open this folder" });
    await question.getByText(folder).waitFor();
    await question.getByRole("button", { name: "Open folder" }).click();
    await expect.poll(() => page.url()).toContain("#/new?project=");

    // Leaves the project's page first; otherwise the next check of the address would pass on the
    // old one.
    await page.evaluate(`location.assign("#/threads")`);
    await open();
    await expect.poll(() => page.url()).toContain("#/new?project=");
    expect(await question.count()).toBe(0);
  });

  test("opens a window that shows its controller's connection, and quits without a trace", async () => {
    const application = await startApplication();
    const page = await application.firstPage();
    await page.getByRole("button", { name: "Set up later" }).click();
    await page.getByText("Connected", { exact: true }).waitFor();
    expect(await page.title()).toBe("Tarnwick");

    // The id has to be taken while the application still runs, as it is needed after the end.
    const controller = application.controllerPid()!;
    await application.desktop({ do: "quit" });
    expect(await application.exited).toBe(0);
    await expect.poll(() => isAlive(controller)).toBe(false);
    expect(ownerOf(application.dataDir)).toBeNull();
    // The controller may have its own to say, such as that there is no network here.
    const ownLines = application.log().match(/^\[tarn-local\] .*$/gm) ?? [];
    // Of the application's own lines, those that begin with [tarn-local], the news of the
    // controller's exit is the one kind allowed. match gives null when there are none, hence the
    // empty list.
    expect(ownLines.filter((line) => !line.includes("The controller exited"))).toEqual([]);
  });

  test("survives its controller's death, gives up on one that keeps dying, and tries again when asked", async () => {
    const application = await startApplication();
    const page = await application.firstPage();
    await page.getByRole("button", { name: "Set up later" }).click();
    const connected = page.getByText("Connected", { exact: true });
    await connected.waitFor();
    // The first restart is over before a glance; the next ones wait longer and show.
    await crash(application);
    // With the crash before and the one after this loop there are four. The first three are
    // recovered from without help, and the fourth brings up the message with the Retry button.
    for (const _ of ["second", "third"]) {
      await crash(application);
      await page.getByText("Reconnecting Tarnwick…").waitFor();
      await connected.waitFor();
    }
    await crash(application);
    await page.getByText("Tarnwick is disconnected").waitFor();
    await page.getByRole("button", { name: "Retry" }).click();
    await connected.waitFor();
    await expect.poll(() => page.getByText("Tarnwick is disconnected").count()).toBe(0);
  });

  test("a window whose page dies shows it again where it was", async () => {
    const socket = join(await temporaryFolder(), "desktop");
    const application = await startApplication({ socket });
    const page = await application.firstPage();
    await page.getByRole("button", { name: "Set up later" }).click();
    await page.getByText("Connected", { exact: true }).waitFor();
    const address = page.url();
    // Listening begins before the crash, so that a quick reload is not missed.
    const loadedAgain = new Promise((resolve) => page.once("load", resolve));
    // The navigation kills the page and cannot finish, so its failure is expected and dropped.
    await page.goto("chrome://crash").catch(() => {});
    await loadedAgain;
    // Playwright gives up a page that has crashed once.
    const browser = await attachToWindows(socket);
    onTestFinished(() => browser.close());
    const again = browser.contexts()[0]!.pages()[0]!;
    await again.getByText("Connected", { exact: true }).waitFor();
    expect(again.url()).toBe(address);
    expect(application.log()).toContain("The page of a window has crashed.");
  });

  test("a second start hands its link to the first and ends", async () => {
    const first = await startApplication();
    const page = await first.firstPage();
    const thread = "3f2504e0-4f89-41d3-9a0c-0305e82c3301";
    // Sharing the data folder is what makes this a second start of the same application and not
    // one beside it.
    const second = await startApplication({ dataDir: first.dataDir, args: [`tarn-local://thread/${thread}`] });
    expect(await second.exited).toBe(0);
    await expect.poll(() => page.url()).toContain(`#/thread/${thread}`);
    // The link opened in the window that was there, without adding one.
    expect(await first.pages()).toHaveLength(1);
  });

  test("starts anew for a link that comes while it ends", async () => {
    const socket = join(await temporaryFolder(), "desktop");
    const application = await startApplication({ socket });
    await application.firstPage();
    // Signals need a process id, and the first page can be there before the controller is.
    await expect.poll(() => application.controllerPid()).not.toBeNull();
    const thread = "3f2504e0-4f89-41d3-9a0c-0305e82c3301";
    const controller = application.controllerPid()!;
    // The end waits for the controller.
    process.kill(controller, "SIGSTOP");
    // While the controller stands still the quit cannot finish, which leaves time for the link and
    // the activation to come in. The finally block wakes the controller even if a request fails,
    // or the application would hang in its end.
    try {
      await application.desktop({ do: "quit" });
      await application.desktop({ do: "open-url", url: `tarn-local://thread/${thread}` });
      await application.desktop({ do: "activate" });
    } finally {
      process.kill(controller, "SIGCONT");
    }
    expect(await application.exited).toBe(0);

    // Any answer counts as running, even an empty list, since Boolean([]) is true. A refused
    // connection counts as not running.
    const isRunning = () => onDesktop(socket, { do: "windows" }).then(Boolean, () => false);
    await expect.poll(isRunning).toBe(true);
    // The new process is not the one that startApplication watches, so the test has to end it and
    // wait until it is gone.
    onTestFinished(async () => {
      await onDesktop(socket, { do: "quit" });
      await expect.poll(isRunning).toBe(false);
    });
    const next = await attachToWindows(socket);
    const addresses = () => next.contexts().flatMap((context) => context.pages().map((page) => page.url()));
    await expect.poll(addresses).toEqual([expect.stringContaining(`#/thread/${thread}`)]);
    await next.close();
  });

  test("a document that the window frames runs its scripts, and in no origin", async () => {
    const page = await (await startApplication()).firstPage();
    // The local constant hides the page's document, hence window.document below. The listener is
    // in place before the frame is added, so its message cannot come too early.
    const said = page.evaluate(`(async () => {
      const document = "<script>parent.postMessage(origin, '*')</script>";
      const { value } = await tarnLocal.invoke("app.sandboxedFrame", { kind: "wireframe", document });
      const message = new Promise((resolve) => addEventListener("message", ({ data }) => resolve(data)));
      window.document.body.append(Object.assign(window.document.createElement("iframe"), { src: value.url }));
      return message;
    })()`);
    // This is the word "null", as an opaque origin is written, and not the value null.
    expect(await said).toBe("null");
  });

  test("nothing of it is within reach of another local page", async () => {
    const application = await startApplication();
    const page = await application.firstPage();
    const port = portOf(application.dataDir);
    // The list includes the server's own address and "null", the origin that a sandboxed frame
    // would send.
    const origins = ["http://localhost:3000", "http://127.0.0.1:5173", `http://127.0.0.1:${port}`, "null"];
    for (const origin of origins) {
      const headers = { origin, host: `127.0.0.1:${port}` };
      for (const path of ["/", "/index.html", "/api/workspace/file-preview", "/run-media/a/b/video/c.mp4"]) {
        // No connection at all is as good as an error status. The text passed to expect names the
        // origin and path that failed.
        const answer = await fetch(`http://127.0.0.1:${port}${path}`, { headers }).catch(() => null);
        expect(answer === null || answer.status >= 400, `${origin} ${path}`).toBe(true);
      }
      // The upgrade is written by hand with the host name that the application's browser uses, so
      // that the origin is what sets it apart from the real window.
      const socket = connect(port, "127.0.0.1");
      socket.write(
        `GET / HTTP/1.1\r\nHost: app.localhost\r\nOrigin: ${origin}\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n` +
          "Sec-WebSocket-Version: 13\r\nSec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\n\r\n",
      );
      // A reply gives its bytes and a bare close gives a boolean; neither may contain the switch
      // to a web socket.
      const [first] = (await Promise.race([once(socket, "data"), once(socket, "close")])) as [unknown];
      expect(String(first)).not.toContain("101 Switching");
      socket.destroy();
    }
    // The window still connects after all this, so the refusals do not come from a server that is
    // down.
    await page.getByRole("button", { name: "Set up later" }).click();
    await page.getByText("Connected", { exact: true }).waitFor();
  });
});
