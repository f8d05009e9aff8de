/*
 * Drives the built page in Chromium against a scripted bridge that answers its requests and
 * records them. One thread gets a running shell whose tool is then closed, another an attached
 * image, and then enough further threads are visited that an ordinary page is dropped. Going back
 * to both shows what outlived that, and the recorded requests tell whether the shell was closed or
 * opened anew.
 */
import { expect, test } from "vitest";
import { bridgePage } from "#test/bridged-page.ts";
import { builtPage } from "#test/built-page.ts";
import { conversationOf } from "#test/conversation-snapshot.ts";
import { listedThread, threadId } from "#test/listed-threads.ts";
import { describeWith } from "#test/machine.ts";
import { model, providerStatus } from "#test/provider-records.ts";
import { scriptedBridge } from "#test/scripted-bridge.ts";

describeWith("Chromium", "looking at many other threads", () => {
  const app = builtPage("index.html");

  test("ends no shell in use, although its tool was closed, and loses no file of an unsent prompt", async () => {
    const sessionId = "3f2504e0-4f89-41d3-9a0c-0305e82c3302";
    // The shell says that it is at work each time it is asked, so it counts as in use throughout
    // the test.
    const bridge = scriptedBridge({
      "app.controller.status": () => ({ state: "connected", generation: 1, attempt: 0, canRetry: false }),
      "runQueue.status": () => ({ active: [], waiting: [] }),
      "provider.status": () => providerStatus({ codex: { state: "ready", models: [model("codex:one")] } }),
      "runtime.status": () => ({ state: "ready", message: "" }),
      "threads.list": () => [],
      "threads.get": (request) => listedThread(1, { id: request.threadId }),
      "projects.list": () => [],
      "conversation.load": (request) => ({ ok: true, snapshot: conversationOf({ id: request.threadId }) }),
      "terminal.open": () => ({ sessionId }),
      "terminal.isAtWork": () => ({ atWork: true }),
      "terminal.input": () => null,
      "terminal.resize": () => null,
      "terminal.close": () => null,
    });
    const page = await app.open({ prepare: (opened) => bridgePage(opened, bridge) });
    const pane = (number: number) => page.locator(`[data-thread-pane="${threadId(number)}"]`);
    // Waiting for the message box makes sure that each thread's page is really there before the
    // next one is chosen.
    async function look(number: number): Promise<void> {
      await page.evaluate((id) => (location.hash = `/thread/${id}`), threadId(number));
      await pane(number).getByRole("textbox", { name: "Message" }).waitFor();
    }

    await look(1);
    await pane(1).getByRole("button", { name: "Terminal", exact: true }).click();
    await expect.poll(() => bridge.requests("terminal.open").length).toBe(1);
    await pane(1).getByRole("textbox", { name: "Terminal input" }).pressSequentially("psql");
    // Keystrokes may come in several requests, so their data is joined before it is compared.
    await expect
      .poll(() =>
        bridge
          .requests("terminal.input")
          .map(({ data }) => data)
          .join(""),
      )
      .toBe("psql");
    await pane(1).getByRole("button", { name: "Close terminal" }).click();

    await look(2);
    const file = { name: "shot.png", mimeType: "image/png", buffer: Buffer.from("a") };
    await pane(2).locator("input[type=file]").first().setInputFiles(file);
    const attached = pane(2).getByRole("group", { name: "Image 1: shot.png" });
    await attached.waitFor();

    for (const number of [3, 4, 5, 6, 7, 8]) await look(number);
    // Thread 3 holds nothing, so its page has to go. Without this the checks that follow would
    // prove little, as every page might simply have stayed.
    await expect.poll(() => pane(3).count()).toBe(0);
    // Neither closing the tool nor the visits to other threads may have sent a close request.
    expect(bridge.requests("terminal.close")).toEqual([]);
    await look(2);
    await attached.waitFor();

    await look(1);
    await pane(1).getByRole("button", { name: "Terminal", exact: true }).click();
    await pane(1).locator(".xterm").waitFor();
    // Still a single open request, so the terminal shown again belongs to the first session and
    // not to a new shell.
    expect(bridge.requests("terminal.open")).toHaveLength(1);
    bridge.stream("terminal").item({ type: "exit", code: 0 });
    await pane(1).getByText("The shell has ended.").waitFor();
    await pane(1).getByRole("button", { name: "Close terminal" }).click();
    // Once the shell has ended, closing the tool does send the close request, and just one for
    // this session.
    await expect.poll(() => bridge.requests("terminal.close")).toEqual([{ sessionId }]);
  });
});
