/*
 * Drives the built page in Chromium against a scripted bridge, to check the tools that show and
 * control a thread's sandbox. The bridge's answers look up the shared `environment` when they are
 * asked, so a test shapes that object before `open()`, and a handler can replace it to show what a
 * request changed. `open()` makes a new bridge, so answers that a test scripts itself must be set
 * after it and before the request they are meant for. What the page sent is then read back from
 * the bridge.
 */
import type { Page } from "playwright-core";
import { beforeEach, expect, test } from "vitest";
import { bridgePage } from "#test/bridged-page.ts";
import { builtPage, type OpenOptions } from "#test/built-page.ts";
import { conversationOf } from "#test/conversation-snapshot.ts";
import { describeWith } from "#test/machine.ts";
import { providerStatus } from "#test/provider-records.ts";
import { fail, type ScriptedBridge, scriptedBridge } from "#test/scripted-bridge.ts";
import type { ReadyEnvironment } from "../../shell/services/environment/environment-client.ts";

const THREAD = "3f2504e0-4f89-41d3-9a0c-0305e82c3301";

const app = (name: string): ReadyEnvironment["apps"][number] => ({
  name,
  status: "up",
  exitCode: null,
  dir: ".",
  port: 4310,
  hmrPort: null,
  hostUrl: "http://127.0.0.1:4310",
  containerUrl: null,
  proxyHost: null,
  startedAt: null,
  readyAt: null,
  note: null,
});

describeWith("Chromium", "the tools for a thread's sandbox", () => {
  const built = builtPage("index.html");
  // `bridge` and `page` are set by `open()`, so a test has to call it before it uses either of
  // them or the helpers below.
  let bridge: ScriptedBridge;
  let page: Page;
  let environment: ReadyEnvironment;

  beforeEach(() => {
    // Made anew for each test, because tests and handlers replace it. Both apps are up, but only
    // web has an address, and only the worker has a note.
    environment = {
      state: "ready",
      path: "apps.yml",
      workspaceContainer: "running",
      portsPending: false,
      apps: [app("web"), { ...app("worker"), hostUrl: null, note: "It has no key." }],
      idle: [],
      services: [],
      unsupported: [],
      runtime: "full",
      setupLogs: [{ name: "web", repo: "." }],
    };
  });

  // Opens the page on a new bridge and goes to the thread. Tests that need another window size
  // pass it in `options`.
  async function open(options: OpenOptions = {}): Promise<void> {
    bridge = scriptedBridge({
      "app.controller.status": () => ({ state: "connected", generation: 1, attempt: 0, canRetry: false }),
      "runQueue.status": () => ({ active: [], waiting: [] }),
      "provider.status": () => providerStatus({}),
      "runtime.status": () => ({ state: "ready", message: "" }),
      "threads.list": () => [],
      "projects.list": () => [],
      "conversation.load": () => ({ ok: true, snapshot: conversationOf({ id: THREAD }, []) }),
      "environment.status": () => environment,
      "environment.summary": () => ({ ...environment, runtime: "full", asleep: false }),
      "environment.logs": ({ kind, name }) => ({ content: `${kind} log of ${name}` }),
      "environment.activate": () => fail("unavailable", "Docker is off."),
      "environment.stop": ({ app: stopped }) => {
        // Copies the apps instead of changing them, so an answer given earlier keeps the status it
        // had.
        const apps = environment.apps.map((one) =>
          one.name === stopped ? { ...one, status: "stopped" as const } : one,
        );
        environment = { ...environment, apps };
        return environment;
      },
    });
    // `prepare` stands after the spread, so the bridge is put in place whatever `options` holds.
    page = await built.open({ ...options, prepare: (opened) => bridgePage(opened, bridge) });
    await showThread();
  }
  // Changing the hash alone doesn't load the page again, so the bridge and the page's state stay
  // as they are.
  const showThread = () => page.evaluate((thread) => (location.hash = `/thread/${thread}`), THREAD);
  // Without `exact`, Playwright matches parts of names: "Environment" would also find "Start
  // environment", and "Delete" would also find "Delete the value of web / PAY_KEY".
  const button = (name: string) => page.getByRole("button", { name, exact: true });
  const card = (key: string) => page.getByTestId(`environment-card-${key}`);

  test("an app is stopped by the keyboard, and its log is opened beside it", async () => {
    await open();
    await button("Environment").click();
    await page.getByText("2 apps running").waitFor();
    // One button for web's address and none for the worker, whose `hostUrl` is null.
    expect(await button("127.0.0.1:4310").count()).toBe(1);
    expect(await card("app:worker").textContent()).toContain("It has no key.");

    await button("Stop worker").press("Enter");
    await page.getByText("worker stopped").waitFor();
    await page.getByText("1 of 2 apps stopped").waitFor();
    // "Stop worker" gives way to "Start worker", and the focus has to land there, or someone at
    // the keyboard would lose their place. It is polled because the focus may move after the new
    // text shows.
    await expect.poll(() => button("Start worker").evaluate((start) => start === document.activeElement)).toBe(true);
    expect(bridge.requests("environment.stop")).toEqual([{ threadId: THREAD, app: "worker" }]);

    await button("Log of worker").click();
    await page.getByText("app log of worker").waitFor();
    const tab = (key: string) => page.getByTestId(`workspace-log-source-tab-${key}`);
    // The label carries the status too, so it must follow the stop made above.
    expect(await tab("app:worker").getAttribute("aria-label")).toBe("worker, stopped");
    await tab("app:web").click();
    await page.getByText("app log of web").waitFor();
    // Three clicks select the whole line, and "Ask" works on that selection.
    await page.getByText("app log of web").click({ clickCount: 3 });
    await button("Ask").click();
    await button("web log · selection").click();
    await page.getByText("# Log: web (up)").waitFor();
    await page.keyboard.press("Escape");
    await button("Setup").click();
    // The scripted answer is built from the kind and name in the request, so this text appears
    // only if the page asked for web's setup log and not its app log.
    await page.getByText("setup log of web").waitFor();
  });

  test("a log grows without a new look at the whole environment", async () => {
    await open();
    await button("Environment").click();
    await button("Log of web").click();
    await page.getByText("app log of web").waitFor();
    // From here on a status read never settles, so the new line can only arrive through a read of
    // the log itself.
    bridge.answers["environment.status"] = () => new Promise(() => {});
    bridge.answers["environment.logs"] = () => ({ content: "GET /hats 200" });
    await page.getByText("GET /hats 200").waitFor();
  });

  test("the database of a service is opened from it", async () => {
    environment = {
      ...environment,
      services: ["db", "mail"].map((name) => ({
        name,
        image: `test/${name}`,
        kind: "container",
        status: "up",
        exitCode: null,
        port: null,
        host: null,
        startedAt: null,
        note: null,
      })),
    };
    await open();
    const connection = (name: string) => ({
      id: `service:${name}`,
      ref: { source: "service", name } as const,
      kind: "redis" as const,
      label: name,
      detail: "",
      envVar: null,
      status: "ready" as const,
    });
    // "cache" is no service of this environment and "mail" has no connection, so "db" is the only
    // name found on both sides and the only one to get a button.
    bridge.answers["dbBrowser.connections"] = () => ({
      status: "ok",
      connections: [connection("cache"), connection("db")],
    });
    // Without `source`, the name is all that is left of the place, so the entry reads "keys of db"
    // only when that service was asked for.
    bridge.answers["dbBrowser.catalog"] = ({ connection: { source, ...place } }) => ({
      status: "ok",
      entries: [{ schema: null, name: `keys of ${Object.values(place)}`, kind: "keyspace", estimatedRows: 1 }],
    });
    await button("Environment").click();
    await button("Open database db").click();
    await page.getByText("keys of db").waitFor();
    expect(await button("Open database mail").count()).toBe(0);
  });

  test("a line between two tools can be pulled, and without room for both they are tabs until there is room again", async () => {
    await open({ viewport: { width: 1_500, height: 800 } });
    await button("Environment").click();
    await button("Logs").click();
    const panes = page.locator("[data-workspace-pane]:visible");
    const widths = () => panes.evaluateAll((all) => all.map((pane) => (pane as HTMLElement).offsetWidth));
    await expect.poll(widths).toEqual([300, 320]);
    const line = page.getByRole("separator", { name: "Resize panes" });
    await line.press("Shift+ArrowRight");
    // With Shift the line moves by 40, from 300 to 340, while the second pane keeps its 320, so
    // the room comes from outside these two.
    await expect.poll(widths).toEqual([340, 320]);
    await line.press("ArrowLeft");
    // Without Shift the step is 12: 340 becomes 328 and 320 becomes 332, and the sum stays 660.
    await expect.poll(widths).toEqual([328, 332]);

    // At this width the two no longer fit side by side, so one pane has to hold both as tabs.
    await page.setViewportSize({ width: 1_300, height: 800 });
    const tabs = panes.getByRole("tablist", { name: "Tools" }).getByRole("tab");
    await expect.poll(() => tabs.allInnerTexts()).toEqual(["Environment", "Logs"]);
    expect(await panes.count()).toBe(1);
    await tabs.first().click();
    await page.getByText("2 apps running").waitFor();
    await page.setViewportSize({ width: 1_500, height: 800 });
    // The widths set by hand come back, not the 300 and 320 of the start.
    await expect.poll(widths).toEqual([328, 332]);
  });

  test("of many tools that come back in one pane, the tab of the open one is in sight", async () => {
    await open();
    await button("Environment").waitFor();
    // Writes the saved layout straight into storage, with the open tool last of six tabs, where it
    // is the likeliest to be out of sight. The hash is emptied so that the reload starts outside
    // the thread and `showThread()` enters it with this layout.
    await page.evaluate((thread) => {
      const tabs = ["changes", "files", "logs", "attachments", "terminal", "environment"];
      const panes = [{ id: "pane", tabs, active: "environment", size: 1 }];
      const grid = { rows: [{ panes, size: 1 }], mainPaneId: "pane", maximizedPaneId: null };
      localStorage.setItem(`tarn-local:workspace-grid:${thread}`, JSON.stringify(grid));
      location.hash = "";
    }, THREAD);
    await page.reload();
    await showThread();
    const tab = page.getByRole("tab", { name: "Environment", selected: true });
    await page.getByText("2 apps running").waitFor();
    await expect
      .poll(() =>
        tab.evaluate((one) => {
          const { right, top } = one.getBoundingClientRect();
          // A selected tab can still be scrolled out of its strip or covered, so this asks what is
          // really drawn just inside its right edge. Outside the window `elementFromPoint` gives
          // null, `contains(null)` is false, and the poll goes on.
          return one.contains(document.elementFromPoint(right - 2, top + 10));
        }),
      )
      .toBe(true);
  });

  test("a secret gets its value beside the apps, and can lose it again", async () => {
    const secret = { app: "web", name: "PAY_KEY", hint: "The bank's page", projectValue: false, sandboxValue: false };
    environment = { ...environment, secrets: [secret] };
    await open();
    // Replaces the environment as a real save would, so the next status read reports a value for
    // the project. The value itself isn't part of the answer.
    bridge.answers["sandboxSecrets.save"] = ({ app, name, scope }) => {
      environment = { ...environment, secrets: [{ ...secret, projectValue: true }] };
      return { saved: true, repo: ".", app, name, scope };
    };
    bridge.answers["sandboxSecrets.remove"] = () => {
      environment = { ...environment, secrets: [secret] };
      return { removed: true };
    };
    await button("Environment").click();
    await button("Enter a value of web / PAY_KEY").click();
    const paste = (text: string) =>
      page.getByLabel("Value of PAY_KEY").evaluate((field, text) => {
        const clipboardData = new DataTransfer();
        clipboardData.setData("text/plain", text);
        field.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }));
      }, text);
    // The field would take it without its line breaks.
    await paste("-----BEGIN KEY-----\nabc\n-----END KEY-----\n");
    await page.getByText("Values must be a single line.").waitFor();
    // A single line break at the end is no reason to refuse: the message has to go away.
    await paste("one line\n");
    await page.getByText("Values must be a single line.").waitFor({ state: "detached" });
    await page.getByLabel("Value of PAY_KEY").fill("made-up");
    await page.keyboard.press("Enter");
    await page.getByText("saved for the project").waitFor();
    // A project with several repositories takes no value without its own.
    const place = { threadId: THREAD, app: "web", name: "PAY_KEY", scope: "project", repo: "." };
    // `fill` replaces what was in the field, so exactly one request goes out, with the typed value
    // and neither of the pasted ones.
    expect(bridge.requests("sandboxSecrets.save")).toEqual([{ ...place, value: "made-up" }]);

    // The first button only asks; the value goes once "Delete" is pressed as well.
    await button("Delete the value of web / PAY_KEY").click();
    await button("Delete").click();
    await page.getByText("Secrets without a value").waitFor();
    // The removal names the same place as the save, repository included, but carries no value.
    expect(bridge.requests("sandboxSecrets.remove")).toEqual([place]);
  });

  test("in a slender pane, how a secret stands is told in one line under its name", async () => {
    const secret = { app: "web", name: "PAY_KEY", hint: null, projectValue: true, sandboxValue: false };
    environment = { ...environment, secrets: [secret] };
    await open({ viewport: { width: 320, height: 800 } });
    await page.getByTestId("thread-tools-menu").click();
    await page.getByTestId("thread-tools-item-environment").click();
    const standing = (await page.getByText("saved for the project").boundingBox())!;
    const name = (await page.getByText("web / PAY_KEY", { exact: true }).boundingBox())!;
    // The standing must begin at or below the lower edge of the name, so it is under it and not
    // beside it.
    expect(standing.y).toBeGreaterThanOrEqual(name.y + name.height);
    // Less than twice the height of the name means that it didn't wrap: beside a name 20 high, two
    // lines would reach about 40.
    expect(standing.height).toBeLessThan(2 * name.height);
  });

  test("a start that fails says why, and goes on saying it", async () => {
    // The stopped container is what brings up the start button. The bridge answers
    // `environment.activate` with a failure unless a test scripts otherwise.
    environment = { ...environment, workspaceContainer: "stopped" };
    await open();
    await button("Environment").click();
    await button("Start environment").waitFor();
    // Counted before the click, so that a higher number later proves a status read after it. The
    // message has to outlast that read.
    const reads = bridge.requests("environment.status").length;
    await button("Start environment").click();
    await page.getByText("Docker is off.").waitFor();
    await expect.poll(() => bridge.requests("environment.status").length).toBeGreaterThan(reads);
    expect(await page.getByText("Docker is off.").count()).toBe(1);
  });

  test("a thread that keeps an earlier apps file can take over the project's", async () => {
    environment = { ...environment, envConfigDivergence: [{ repo: ".", status: "diverged" }] };
    await open();
    // Answers only that a start is under way. The page learns of "newer" from a later status read,
    // and the notice about the project's version goes because the divergence is now empty.
    bridge.answers["environment.activate"] = () => {
      environment = { ...environment, envConfigDivergence: [], apps: [app("newer")] };
      return { state: "starting" };
    };
    await button("Environment").click();
    await button("Use the project's version").click();
    await page.getByText("newer", { exact: true }).waitFor();
    await button("Use the project's version").waitFor({ state: "detached" });
    expect(bridge.requests("environment.activate")).toEqual([{ threadId: THREAD, projectConfig: true }]);
  });

  test("where it is narrow, a tool covers the window, but neither its buttons nor what moves it", async () => {
    await open({ viewport: { width: 420, height: 800 } });
    await page.getByTestId("thread-tools-menu").click();
    await page.evaluate(() => {
      // Gives the page a title bar whose free area starts at 78 and is 342 wide, which fills the
      // window's 420. It has to be there before the tool opens, and it is an `EventTarget` so that
      // listeners can be added to it.
      const titleBar = Object.assign(new EventTarget(), { getTitlebarAreaRect: () => new DOMRect(78, 0, 342, 38) });
      Object.defineProperty(navigator, "windowControlsOverlay", { value: titleBar });
    });
    await page.getByTestId("thread-tools-item-environment").click();
    const sheet = page.getByRole("dialog", { name: "Environment" });
    const region = (element: Element) => getComputedStyle(element).getPropertyValue("-webkit-app-region");
    const head = sheet.locator("> div").first();
    // The icon has to start at 78 or further right, clear of the window's own controls.
    expect((await head.locator("svg").first().boundingBox())!.x).toBeGreaterThanOrEqual(78);
    expect(await head.evaluate(region)).toBe("drag");
    // Within a region that drags the window, a button needs "no-drag", or pressing it would move
    // the window instead of closing the tool.
    expect(await sheet.getByRole("button", { name: "Close environment" }).evaluate(region)).toBe("no-drag");
  });

  test("where it is narrow, a log opens over the tool", async () => {
    environment = { ...environment, apps: [{ ...app("web"), log: ["ready", "GET /"] }] };
    await open({ viewport: { width: 420, height: 800 } });
    await page.getByTestId("thread-tools-menu").click();
    await page.getByTestId("thread-tools-item-environment").click();
    await button("Log of web").click();
    // "GET /" comes from the app's own `log`; the scripted answer for logs would read "app log of
    // web".
    await page.getByRole("dialog", { name: "Log of web" }).getByText("GET /").waitFor();
  });
});
