/*
 * Opens the built page in Chromium over a scripted bridge and follows one thread while its app
 * goes from starting to up. The environment's answer is a variable that the test reassigns, and
 * the page's own address stands for the app's. The preview has to be absent at first, appear
 * without a click once the app is up, and come back by its button after it was closed.
 */
import { expect, test } from "vitest";
import type { EnvironmentApp, EnvironmentStatus } from "#ipc/environment.ts";
import { bridgePage } from "#test/bridged-page.ts";
import { builtPage } from "#test/built-page.ts";
import { conversationOf } from "#test/conversation-snapshot.ts";
import { describeWith } from "#test/machine.ts";
import { providerStatus } from "#test/provider-records.ts";
import { scriptedBridge } from "#test/scripted-bridge.ts";

const THREAD = "3f2504e0-4f89-41d3-9a0c-0305e82c3301";

/**
 * A ready environment with the single app "web". Only its status and address vary; the fields that
 * do not matter here are null or empty.
 */
function withApp(status: EnvironmentApp["status"], hostUrl: string): EnvironmentStatus {
  const nothing = { exitCode: null, dir: null, hmrPort: null, containerUrl: null, proxyHost: null, note: null };
  const web = { ...nothing, name: "web", status, port: 4310, hostUrl };
  return {
    state: "ready",
    path: "apps.yml",
    workspaceContainer: "running",
    portsPending: false,
    apps: [{ ...web, startedAt: null, readyAt: null }],
    idle: [],
    services: [],
    unsupported: [],
    runtime: "full",
  };
}

describeWith("Chromium", "a project that was made from a template", () => {
  const app = builtPage("index.html");

  test("shows its app beside the conversation once that is up, and later when it is asked to", async () => {
    // The bridge's handler reads this variable at every call, so an assignment changes the next
    // answer. The page sees it when it asks again.
    let environment: EnvironmentStatus = { state: "none" };
    const bridge = scriptedBridge({
      "app.controller.status": () => ({ state: "connected", generation: 1, attempt: 0, canRetry: false }),
      "runQueue.status": () => ({ active: [], waiting: [] }),
      "provider.status": () => providerStatus({}),
      "runtime.status": () => ({ state: "ready", message: "" }),
      "threads.list": () => [],
      "projects.list": () => [],
      "environment.status": () => environment,
      "conversation.load": () => ({ ok: true, snapshot: conversationOf({ id: THREAD, title: "Todo app" }) }),
    });
    const page = await app.open({ prepare: (opened) => bridgePage(opened, bridge) });
    // The test's page shows no other origin.
    const address = new URL(page.url()).origin;
    // Matches the bare root address, which is what the preview's frame loads. The page under test
    // was loaded before this, so it is not replaced by the stub.
    await page.route(`${address}/`, (route) => route.fulfill({ contentType: "text/html", body: "<h1>Todos</h1>" }));
    // Set before the thread opens, so that the thread finds an app that is starting and not an
    // environment with none.
    environment = withApp("starting", address);
    await page.evaluate((thread) => (location.hash = `/thread/${thread}`), THREAD);
    await page.getByText("The live preview opens beside this conversation as soon as the app is ready.").waitFor();
    const preview = page.getByTestId("workspace-preview");
    // `count` does not wait. The text awaited above shows that the starting state has been drawn,
    // which gives the zero its meaning.
    expect(await preview.count()).toBe(0);

    // Chromium warns of a frame with the origin of its page, which only this test has.
    page.removeAllListeners("console");
    environment = withApp("up", address);
    // No click comes before this: the preview has to open on its own when the status turns to up.
    await preview.waitFor();
    await page.getByRole("button", { name: "Close preview" }).click();
    // Without this wait, the last one could be met by the preview that is still closing.
    await preview.waitFor({ state: "detached" });
    await page.getByRole("button", { name: "Open live preview" }).click();
    await preview.waitFor();
  });
});
