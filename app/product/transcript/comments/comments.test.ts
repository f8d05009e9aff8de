import type { Page } from "playwright-core";
import { beforeEach, expect, test } from "vitest";
import type { LocalThreadComment } from "#ipc/comments.ts";
import { bridgePage } from "#test/bridged-page.ts";
import { builtPage } from "#test/built-page.ts";
import { conversationOf, conversationRun } from "#test/conversation-snapshot.ts";
import { describeWith } from "#test/machine.ts";
import { model, providerStatus } from "#test/provider-records.ts";
import { answeredRun } from "#test/recorded-runs.ts";
import { fail, type ScriptedBridge, scriptedBridge } from "#test/scripted-bridge.ts";

const THREAD = "3f2504e0-4f89-41d3-9a0c-0305e82c3301";
const RUN = "00000000-0000-4000-8000-000000000001";
const ANSWER = "Wool is warm. Silk is light, and `src/hats.ts` says so. Wool stays.";

describeWith("Chromium", "comments on a thread", () => {
  const app = builtPage("index.html");
  let bridge: ScriptedBridge;
  let page: Page;
  let stored: LocalThreadComment[];

  beforeEach(() => {
    stored = [];
  });
  async function open(): Promise<void> {
    bridge = scriptedBridge({
      "app.controller.status": () => ({ state: "connected", generation: 1, attempt: 0, canRetry: false }),
      "runQueue.status": () => ({ active: [], waiting: [] }),
      "provider.status": () => providerStatus({ codex: { state: "ready", models: [model("codex:one")] } }),
      "runtime.status": () => ({ state: "ready", message: "" }),
      "threads.list": () => [],
      "projects.list": () => [],
      "threads.comments": () => ({ comments: stored }),
      "threads.comment": ({ threadId, submissionId: id, body, location, parentCommentId }) => {
        const comment: LocalThreadComment = {
          ...{
            id,
            threadId,
            body,
            source: "comment",
            authorExternalId: null,
            authorName: "Ada",
            authorAvatarUrl: null,
          },
          ...{ occurredAt: new Date().toISOString(), attachments: [] },
          metadata: { ...(location && { location }), ...(parentCommentId && { parentCommentId }) },
        };
        stored.push(comment);
        return { comment, consultation: null };
      },
      "conversation.load": () => ({
        ok: true,
        snapshot: conversationOf({ id: THREAD, title: "Hats" }, [
          conversationRun({ id: RUN, prompt: "Which hats do we sell?", submittedAt: new Date(Date.now() - 60_000) }),
        ]),
      }),
    });
    page = await app.open({ prepare: (opened) => bridgePage(opened, bridge) });
    await page.evaluate((thread) => (location.hash = `/thread/${thread}`), THREAD);
    const isReplay = () => bridge.streams.find(({ spec }) => spec.kind === "replay");
    await expect.poll(isReplay).toBeDefined();
    for (const [index, event] of answeredRun(ANSWER, 6_000).entries()) isReplay()!.item({ event, seq: index + 1 });
    isReplay()!.end();
    await page.getByText("Wool is warm.").waitFor();
  }

  /** Selects from the first place of one text to the end of another, as a drag would. */
  const select = (from: string, to: string) =>
    page.evaluate(
      ([first, last]) => {
        const at = (text: string) => {
          const walker = document.createTreeWalker(document.querySelector("main")!, NodeFilter.SHOW_TEXT);
          let node = walker.nextNode();
          while (!node!.nodeValue!.includes(text)) node = walker.nextNode();
          return [node!, node!.nodeValue!.indexOf(text)] as const;
        };
        const [start, end] = [at(first!), at(last!)];
        getSelection()!.setBaseAndExtent(start[0], start[1], end[0], end[1] + last!.length);
      },
      [from, to],
    );
  const actions = () => page.getByRole("group", { name: "Selected text actions" });
  const highlighted = () =>
    page.evaluate(() => [...(CSS.highlights.get("message-annotation") ?? [])].map((range) => String(range)));

  test("words of an answer are commented on, and found again from the comment", async () => {
    await open();
    await select("Silk", "says so");
    await actions().getByRole("button", { name: "Comment" }).click();
    await page.getByRole("textbox", { name: "Comment" }).fill("Is it?");
    bridge.answers["threads.comment"] = ((answer) => {
      let tries = 0;
      return (request) => (tries++ === 0 ? fail("failed", "The disk is full.", "rejected") : answer(request));
    })(bridge.answers["threads.comment"]!);
    const card = page.getByRole("dialog", { name: "New comment" });
    await card.getByRole("button", { name: "Comment" }).click();
    await card.getByText("The disk is full.").waitFor();
    await card.getByRole("button", { name: "Comment" }).click();

    const comment = page.getByTestId(`thread-message-${bridge.requests("threads.comment")[1]!.submissionId}`);
    await comment.getByText("Is it?").waitFor();
    const [first, second] = bridge.requests("threads.comment");
    expect(second).toEqual(first);
    expect(second!.location).toMatchObject({
      ...{ kind: "message", runId: RUN, role: "response", partId: "answer" },
      ...{ selectedText: "Silk is light, and src/hats.ts says so", startOffset: 14, endOffset: 52 },
    });

    await comment.getByRole("link", { name: "Go to response" }).click();
    await comment.getByText("Original selected text found and highlighted.").waitFor();
    expect(await highlighted()).toEqual(["Silk is light, and src/hats.ts says so"]);

    await comment.hover();
    await comment.getByRole("button", { name: "Reply" }).click();
    await comment.getByRole("textbox", { name: "Reply" }).fill("It is.");
    await page.keyboard.press("ControlOrMeta+Enter");
    await comment.getByText("It is.").waitFor();
    expect(await page.getByTestId(/^thread-message-/).count()).toBe(1);
  });

  test("what spans a prompt and its answer can't be commented on; a prompt's words go on into the next one", async () => {
    await open();
    await select("hats do", "sell");
    await actions().getByRole("button", { name: "Paste to prompt" }).click();
    await expect.poll(() => page.getByRole("textbox", { name: "Message" }).textContent()).toBe("hats do we sell");
    await select("hats do", "Wool is");
    await select("hats do", "Wool is");
    await page.waitForFunction(() => !document.querySelector('[aria-label="Selected text actions"]'));
  });

  test("a quote that stands in two places of a changed answer is shown in neither", async () => {
    const location = {
      ...{ kind: "message", capturedAt: new Date().toISOString(), runId: RUN, role: "response" },
      ...{ selectedText: "Wool", startOffset: 3, endOffset: 7 },
    };
    stored.push({
      ...{ id: crypto.randomUUID(), threadId: THREAD, source: "comment", authorExternalId: null, authorName: "Ada" },
      ...{ authorAvatarUrl: null, body: "Which?", occurredAt: new Date().toISOString(), attachments: [] },
      metadata: { location },
    });
    await open();
    await page.getByRole("link", { name: "Go to response" }).click();
    await page.getByText("The saved quote is preserved here.").waitFor();
    expect(await highlighted()).toEqual([]);
  });
});
