/*
 * Runs the built page in a browser against scripted answers and follows the `viewing` flags it
 * sends through `notifications.setViewing`. Opening a thread must claim it as viewed. Focus then
 * moves between the page and an embedded frame, which must not withdraw the claim, and removing
 * the focused frame must withdraw it.
 */
import { expect, test } from "vitest";
import { bridgePage } from "#test/bridged-page.ts";
import { builtPage } from "#test/built-page.ts";
import { conversationOf } from "#test/conversation-snapshot.ts";
import { threadId } from "#test/listed-threads.ts";
import { describeWith } from "#test/machine.ts";
import { scriptedBridge } from "#test/scripted-bridge.ts";

describeWith("Chromium", "the focus of the window", () => {
  const app = builtPage("index.html");

  test("a thread stays in view while the focus is in a frame of its page, and no longer", async () => {
    const bridge = scriptedBridge({
      "app.controller.status": () => ({ state: "connected", generation: 1, attempt: 0, canRetry: false }),
      "runQueue.status": () => ({ active: [], waiting: [] }),
      "runtime.status": () => ({ state: "ready", message: "" }),
      "threads.list": () => [],
      "projects.list": () => [],
      "conversation.load": () => ({ ok: true, snapshot: conversationOf({ id: threadId(1), title: "Shipping" }, []) }),
      "notifications.setViewing": () => ({ marked: 0 }),
    });
    const page = await app.open({ prepare: (page) => bridgePage(page, bridge) });
    // Setting the hash moves the already loaded page to the thread without a reload, so the bridge
    // stays in place.
    await page.evaluate((thread) => (location.hash = `/thread/${thread}`), threadId(1));
    const claims = () => bridge.requests("notifications.setViewing").map(({ viewing }) => viewing);
    await expect.poll(claims).toEqual([true]);

    // Sandboxed without `allow-same-origin`, the frame has an origin of its own, so the page can't
    // listen to events inside it.
    await page.evaluate(() => {
      const frame = document.createElement("iframe");
      frame.sandbox.add("allow-scripts");
      frame.srcdoc = "<button>In the frame</button>";
      frame.style.cssText = "position: fixed; inset: 0 auto auto 0; z-index: 1000";
      document.body.append(frame);
    });
    const inFrame = page.frameLocator("iframe").getByRole("button", { name: "In the frame" });
    await inFrame.click();
    // Going back to the page stops the repeated look at the focus, and the second click into the
    // frame has to start it again.
    await page.getByRole("textbox", { name: "Message" }).click();
    await inFrame.click();
    // The focus goes with the frame, and the page hears nothing of it.
    await page.evaluate(() => document.querySelector("iframe")!.remove());
    // Only the repeated look can notice this, so the answer comes with a delay and is polled for.
    await expect.poll(() => claims().at(-1)).toBe(false);
    // A claim is repeated every ten seconds.
    expect(claims().filter((viewing) => !viewing)).toHaveLength(1);
  });
});
