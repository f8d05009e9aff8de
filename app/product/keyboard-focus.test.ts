/*
 * Drives the built page in Chromium by keyboard and checks where the focus lands after menus,
 * dialogs, palette choices, saves and pins. Each test gets a new page, bridge and thread list, and
 * the helpers press real keys and wait for the focus to arrive before the next one. The waits
 * matter: a key pressed too early goes to whatever has the focus at that moment.
 */
import type { Page } from "playwright-core";
import { beforeEach, expect, test } from "vitest";
import type { LocalThreadSummary } from "#ipc/threads.ts";
import { bridgePage } from "#test/bridged-page.ts";
import { builtPage } from "#test/built-page.ts";
import { conversationOf } from "#test/conversation-snapshot.ts";
import { listedThread, projectId } from "#test/listed-threads.ts";
import { describeWith } from "#test/machine.ts";
import { type ScriptedBridge, scriptedBridge } from "#test/scripted-bridge.ts";

describeWith("Chromium", "whoever works by keyboard goes on where they are", () => {
  const app = builtPage("index.html");
  let page: Page;
  let bridge: ScriptedBridge;
  let threads: LocalThreadSummary[];

  // The threads are made anew for each test because pinning changes them in place.
  beforeEach(async () => {
    threads = ["Export orders", "Fix the sitemap", "Upgrade Node"].map((title, index) =>
      listedThread(index + 1, { title }),
    );
    // Returns the object from the list itself, not a copy, so what setPinned assigns to it also
    // shows in the next answer to threads.list. An id that is not listed would give undefined
    // despite the assertion.
    const stored = (id: string) => threads.find((thread) => thread.id === id)!;
    const shop = {
      id: projectId(1),
      name: "shop",
      slug: "shop",
      path: "/ada/shop",
      kind: "git" as const,
      remoteHost: null,
      isDefault: true,
    };
    const details = {
      ...shop,
      displayPath: "~/shop",
      includeUntracked: true,
      untrackedApplicable: true,
      addedAt: "2026-05-01T00:00:00Z",
      lastUsedAt: null,
      threadCount: 2,
      liveRunCount: 0,
      folder: { state: "available" as const },
    };
    bridge = scriptedBridge({
      "app.controller.status": () => ({ state: "connected", generation: 1, attempt: 0, canRetry: false }),
      "runQueue.status": () => ({ active: [], waiting: [] }),
      "projects.list": () => [shop],
      "projects.details": () => ({ projects: [details] }),
      "projects.rename": () => shop,
      "threads.list": () => threads,
      "threads.get": ({ threadId }) => stored(threadId),
      "threads.setPinned": ({ threadId, value }) => Object.assign(stored(threadId), { isPinned: value }) && null,
      "conversation.load": ({ threadId: id }) => ({
        ok: true,
        snapshot: conversationOf({ id, title: stored(id).title }),
      }),
    });
    page = await app.open({ prepare: (page) => bridgePage(page, bridge) });
  });

  // Gives a name for the focused element: its aria-label if it has one, else its trimmed text. It
  // is null when the focus has fallen back to the body, which is how a lost focus shows up in a
  // failed poll.
  const focused = () =>
    page.evaluate(() => {
      const { activeElement: element } = document;
      return element === document.body ? null : (element?.getAttribute("aria-label") ?? element?.textContent?.trim());
    });
  // Keys go one after another, each held for 20 ms, so that the page sees a separate press and
  // release.
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key, { delay: 20 });
  };
  const row = (title: string) =>
    page.getByRole("navigation", { name: "Recent threads" }).getByRole("link").filter({ hasText: title });
  // Enter takes the highlighted option, so this first waits until the highlight is on one that
  // contains the words. Without that, Enter could pick an entry from before the filter took hold.
  async function find(words: string) {
    await press("Control+k");
    await page.getByRole("combobox", { name: "Search threads, pages and actions" }).fill(words);
    await page.locator("[role=option][data-highlighted]", { hasText: words }).waitFor();
    await press("Enter");
  }
  // Waits until the focus is inside the menu, then steps down until the entry's name matches
  // exactly. A name that the menu lacks keeps the loop going until the test times out.
  async function chooseInMenu(name: string) {
    await page.locator("[role=menu]:focus-within").waitFor();
    while ((await focused()) !== name) await press("ArrowDown");
    await press("Enter");
  }

  test("a dialog that a menu opened gives the focus back to the menu's button", async () => {
    await find("Projects");
    const more = page.getByRole("button", { name: "More for shop" });
    // The focus is set by hand only once. Each later round opens the menu with Enter on the same
    // button, which works only if the dialog before it gave the focus back.
    await more.focus();
    for (const [entry, first, end] of [
      ["Rename…", "input", "Escape"],
      ["Rename…", "input", "Enter"],
      ["Remove…", "button", "Enter"],
    ] as const) {
      await press("Enter");
      await chooseInMenu(entry);
      // The selector ends in "dialog", so it matches both the dialog and the alertdialog role.
      // Waiting for the focus inside makes sure that the closing key goes to the dialog and not to
      // the page.
      await page.locator(`[role$=dialog] ${first}:focus`).waitFor();
      await press(end);
      // The focus is checked only after the dialog has left the document, and by polling, since it
      // may move a moment later.
      await page.locator("[role$=dialog]").waitFor({ state: "detached" });
      await expect.poll(focused).toBe("More for shop");
    }
  });

  test("a page chosen in the palette has the focus at its name", async () => {
    await row("Upgrade Node").click();
    const prompt = page.getByRole("textbox", { name: "Message" });
    // Starts from a text field, so that the focus has somewhere to be left behind when the page
    // changes.
    await prompt.focus();
    await find("Settings");
    await expect.poll(focused).toBe("Settings");
    await find("Threads");
    await expect.poll(focused).toBe("Threads");
    // A tab is no palette choice: Enter on it shows the thread again, and the focus is expected to
    // stay on the tab instead of going to the message field.
    await page.getByRole("tab", { name: "Upgrade Node" }).focus();
    await press("Enter");
    await prompt.waitFor();
    await expect.poll(focused).toBe("Upgrade Node");
  });

  test("a choice that is being saved keeps the focus, and takes no other meanwhile", async () => {
    // Both answers below wait for whatever promise this holds when they are called, which lets the
    // test keep a save open for as long as it needs.
    let saved = Promise.withResolvers<void>();
    let enabled = false;
    bridge.answers["notifications.settings.get"] = () => ({ supported: true, enabled, sticky: true });
    bridge.answers["notifications.settings.patch"] = async (patch) => {
      await saved.promise;
      enabled = patch.enabled ?? enabled;
      return { supported: true, enabled, sticky: true };
    };
    bridge.answers["projects.setIncludeUntracked"] = async ({ includeUntracked }) => {
      await saved.promise;
      return { includeUntracked };
    };
    for (const [section, control, operation] of [
      [
        "Notification settings",
        page.getByRole("switch", { name: "Show notifications" }),
        "notifications.settings.patch",
      ],
      ["Projects", page.getByRole("checkbox", { name: "Copy untracked files" }), "projects.setIncludeUntracked"],
    ] as const) {
      // A new promise for each round. The one from the round before is resolved already and would
      // let the second save finish at once, with no busy state to look at.
      saved = Promise.withResolvers();
      await find(section);
      await control.focus();
      const before = await control.isChecked();
      await press("Space");
      // The control must be busy and focused at the same time; one that is disabled while it saves
      // would lose the focus and fail here.
      await control.and(page.locator("[aria-busy=true]:focus")).waitFor();
      // This second press falls into the open save and must do nothing. If it counted, the control
      // would end where it began, or a second request would be recorded.
      await press("Space");
      saved.resolve();
      await control.and(page.locator(":focus:not([aria-busy])")).waitFor();
      expect(await control.isChecked()).toBe(!before);
      expect(bridge.requests(operation)).toHaveLength(1);
    }
  });

  test("a thread that is pinned takes the focus along", async () => {
    // The order matters: the second round unpins the thread that the first one pinned, and expects
    // it back in the group it came from.
    for (const entry of ["Pin", "Unpin"]) {
      await row("Upgrade Node").focus();
      await press("Shift+F10");
      await chooseInMenu(entry);
      const group = page.getByRole("region", { name: entry === "Pin" ? "Pinned" : "Today" });
      // Pinning moves the link to another group, so it is looked up within that group, and it has
      // to be the focused element there.
      await group.getByRole("link").filter({ hasText: "Upgrade Node" }).and(page.locator(":focus")).waitFor();
    }
  });
});
