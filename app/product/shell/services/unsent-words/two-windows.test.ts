/*
 * Drives the built page in two windows of one browser context, with a scripted bridge in place of
 * the real one. Both windows share localStorage, while each has a sessionStorage of its own, and
 * the tests rest on that difference. Before each test both windows are opened at the same address
 * with a new bridge. A test then moves them by the hash, writes, reloads or closes them, and looks
 * at what they show and what the bridge was asked.
 */
import type { Page } from "playwright-core";
import { beforeEach, expect, test } from "vitest";
import type { WikiRead } from "#ipc/wiki.ts";
import { bridgePage } from "#test/bridged-page.ts";
import { builtPage } from "#test/built-page.ts";
import { conversationOf, conversationRun } from "#test/conversation-snapshot.ts";
import { describeWith } from "#test/machine.ts";
import { PATIENCE_MS } from "#test/patience.ts";
import { model, providerStatus } from "#test/provider-records.ts";
import { type ScriptedBridge, scriptedBridge } from "#test/scripted-bridge.ts";

const THREAD = "3f2504e0-4f89-41d3-9a0c-0305e82c3301";

describeWith("Chromium", "two windows", () => {
  const app = builtPage("index.html");
  let bridge: ScriptedBridge;
  let first: Page;
  let second: Page;

  beforeEach(async () => {
    bridge = scriptedBridge({
      "app.controller.status": () => ({ state: "connected", generation: 1, attempt: 0, canRetry: false }),
      "app.bootstrap": () => ({ installationId: "me", viewerName: "Ada", platform: "darwin", appVersion: "1" }),
      "runQueue.status": () => ({ active: [], waiting: [] }),
      "provider.status": () => providerStatus({ codex: { state: "ready", models: [model("codex:one")] } }),
      "runtime.status": () => ({ state: "ready", message: "" }),
      "threads.list": () => [],
      "projects.list": () => [],
      "conversation.load": () => ({
        ok: true,
        snapshot: conversationOf({ id: THREAD }, [conversationRun({ id: THREAD })]),
      }),
      "runs.submit": ({ runId }) => ({ runId, status: "preparing" }),
    });
    first = await app.open({ prepare: (page) => bridgePage(page, bridge) });
    // Taken from the first window's context, since only pages of one context share localStorage
    // and hear of each other's changes to it.
    second = await first.context().newPage();
    // This page does not come from `app.open`, so it gets its timeout and its bridge here, the
    // bridge before `goto` so that it is there when the page loads.
    second.setDefaultTimeout(PATIENCE_MS);
    await bridgePage(second, bridge);
    await second.goto(first.url());
  });
  const show = (page: Page, place: string) =>
    page.evaluate((hash) => {
      // A new hash moves the page without loading it again, so what the window holds in memory
      // stays.
      location.hash = hash;
    }, place);
  const box = (page: Page) => page.getByRole("textbox", { name: "Message" });

  test("keep what is written in the same place, and what one has sent is not offered in the other", async () => {
    for (const page of [first, second]) await show(page, `/thread/${THREAD}`);
    await box(first).fill("A long message");
    // The order counts: the first text already stands in the place, so this one is kept beside it
    // under a key of its own.
    await box(second).fill("other");
    for (const [page, text] of [
      [first, "A long message"],
      [second, "other"],
    ] as const) {
      // A reload empties the memory, so each window must find its own text again through its
      // sessionStorage.
      await page.reload();
      await expect.poll(() => box(page).textContent()).toBe(text);
    }

    // Emptying the box gives up the second window's text and the note of where it stood. After the
    // reload it therefore takes up what stands in the place, which is the first window's text.
    await box(second).fill("");
    await second.reload();
    await expect.poll(() => box(second).textContent()).toBe("A long message");
    await box(second).press("Enter");
    await expect.poll(() => bridge.requests("runs.submit")).toMatchObject([{ intent: { prompt: "A long message" } }]);
    // The first window sent nothing itself. It learns from the storage that its words have
    // arrived, and empties its box.
    await expect.poll(() => box(first).textContent()).toBe("");
  });

  test("share the files of a prompt as well, until one of them has sent it", async () => {
    await show(first, `/thread/${THREAD}`);
    await box(first).fill("Half a sentence");
    const file = { name: "fees.txt", mimeType: "text/plain", buffer: Buffer.from("5 %") };
    await first.getByTestId("prompt-composer").locator("input[type=file]").setInputFiles(file);
    // The second window must not open before the file stands in the box, or it could take up the
    // sentence without it.
    await box(first).getByRole("group").waitFor();
    await show(second, `/thread/${THREAD}`);
    const whole = /^Half a sentence Text 1: fees.txt/;
    await expect.poll(() => box(second).textContent()).toMatch(whole);
    await box(second).press("Enter");
    // "5 %" is three characters of one byte each, hence a size of 3.
    await expect.poll(() => bridge.requests("runs.submit")).toMatchObject([{ attachments: [{ byteSize: 3 }] }]);
    for (const page of [first, second]) await expect.poll(() => box(page).textContent()).toBe("");
  });

  test("edit a page of the wiki each for itself, and go on with a text only when its window is gone", async () => {
    bridge.answers["wiki.open"] = () => ({ space: null, spaces: [], pages: [] });
    bridge.answers["wiki.read"] = () => wikiPage("# Prices\n\nRates stand here.\n");
    const editor = (page: Page) => page.locator(".ProseMirror");
    const button = (page: Page, name: string) => page.getByRole("button", { name, exact: true });
    // Asked in the first window, but it counts the drafts of both, as they share the storage. It
    // works only until that window is closed.
    const drafts = () => first.evaluate(() => Object.keys(localStorage).filter((key) => key.includes("wiki-draft")));
    async function write(page: Page, text: string) {
      // When the second window writes, the first one's draft is already there, so the count must
      // go from 1 to 2 and not simply reach 1.
      const before = await drafts();
      await button(page, "Edit").click();
      await editor(page).getByText("Rates stand").click();
      // The click lands somewhere within the line; End makes sure that the text is added behind
      // "here."
      await page.keyboard.press("End");
      await page.keyboard.type(text);
      // Waits until the draft is stored, because the reload or the step after it would otherwise
      // race with the saving.
      await expect.poll(drafts).toHaveLength(before.length + 1);
    }
    for (const page of [first, second]) await show(page, "/wiki?path=prices&scope=org");
    await write(first, " Mine.");
    // The first window's draft is stored by now, yet `write` still has to find an Edit button
    // here: a draft whose window is open is not taken up.
    await second.reload();
    await write(second, " Other.");
    await button(second, "Cancel").click();
    await button(second, "Discard changes").click();
    await button(second, "Edit").waitFor();
    await first.reload();
    await editor(first).getByText("Rates stand here. Mine.").waitFor();

    await first.close();
    // Web Locks belong to the origin, so the second window also sees what the first one holds. The
    // browser frees them when a page goes, perhaps a little after `close` returns, and a reload
    // before that would still find the draft in use.
    const writing = () => second.evaluate(async () => (await navigator.locks.query()).held!.length);
    await expect.poll(writing).toBe(0);
    await second.reload();
    await editor(second).getByText("Rates stand here. Mine.").waitFor();
  });
});

/**
 * Answers with one page at the path that the test opens, in a space of the organisation. The
 * length of the text serves as its size in bytes, which holds while the text is plain ASCII.
 */
function wikiPage(markdown: string): WikiRead {
  const at = new Date().toISOString();
  const revision = "a".repeat(40);
  const dates = { created_at: at, updated_at: at };
  const facts = { aliases: [], tags: [], excerpt: "", outgoing_links: [], broken_links: [], source_commit: revision };
  return {
    space: {
      id: THREAD,
      name: "Shared",
      slug: "shared",
      owner_kind: "org",
      project_id: null,
      can_edit_policy: "members",
      ...dates,
    },
    page: {
      id: THREAD,
      space_id: THREAD,
      path: "prices",
      title: "Prices",
      size_bytes: markdown.length,
      freshness_date: null,
      archived_at: null,
      parentPath: null,
      childCount: 0,
      ...facts,
      ...dates,
    },
    markdown,
    revision,
    backlinks: [],
    assets: [],
    ancestors: [],
    children: [],
  };
}
