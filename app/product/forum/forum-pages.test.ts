/*
 * Runs the built app in a Chromium page and checks the forum's topic page by what a person types,
 * clicks and sees. Every test starts with a new topic, a new scripted bridge and a new page. The
 * bridge's answers read the shared `topic` variable at the time of the request, so a test sets the
 * scene by assigning it before it opens the address, and a sent reply is part of what is read
 * next. Answers can also be replaced through `bridge.answers`, to hold one back or to let it
 * change the topic.
 */
import type { Page } from "playwright-core";
import { beforeEach, expect, test } from "vitest";
import type { LocalForumAuthor, LocalForumPost, LocalForumTopicReply } from "#ipc/forum.ts";
import { bridgePage } from "#test/bridged-page.ts";
import { builtPage } from "#test/built-page.ts";
import { projectId } from "#test/listed-threads.ts";
import { describeWith } from "#test/machine.ts";
import { fail, type ScriptedBridge, scriptedBridge } from "#test/scripted-bridge.ts";

const at = "2026-01-01T09:00:00.000Z";
/**
 * Pads the number to the twelve digits of the last group, so that `idOf(31)` ends in
 * `000000000031` and small numbers give distinct ids of the same shape.
 */
const idOf = (number: number) => `00000000-0000-4000-8000-${String(number).padStart(12, "0")}`;
const topicId = idOf(1);
const nobody = { userId: null, botSlug: null, name: null, avatarUrl: null, title: null };
/**
 * The same id stands as `installationId` in the answer to `app.bootstrap` below, so posts by this
 * author are the viewer's own.
 */
const me: LocalForumAuthor = { ...nobody, userId: "me", name: "Ada" };
const writer = { ...nobody, botSlug: "writer", name: "Writer" };

/**
 * The viewer is the author unless another is passed, which matters where own posts and those of
 * others are treated differently.
 */
const post = (number: number, body: string, author = me): LocalForumPost => ({
  id: idOf(number),
  body,
  author,
  sourceRunId: null,
  sourceThreadId: null,
  kind: "reply",
  editedAt: null,
  reactions: [],
  createdAt: at,
});

describeWith("Chromium", "the forum's pages", () => {
  const app = builtPage("index.html");
  let page: Page;
  let bridge: ScriptedBridge;
  // The answers below close over this variable, not over its first value, so assigning a new
  // object is enough to change what `forum.get` gives.
  let topic: LocalForumTopicReply;

  beforeEach(async () => {
    topic = {
      id: topicId,
      projectId: projectId(1),
      projectName: "Shop",
      title: "Which day?",
      topicType: "question",
      state: "open",
      pinned: false,
      author: me,
      sourceThreadId: null,
      lastPostAt: at,
      createdAt: at,
      posts: [post(10, "When does it arrive?"), post(11, "On Thursday, @writer says.", writer)],
      waitingOn: [],
    };
    bridge = scriptedBridge({
      "app.bootstrap": () => ({ installationId: "me", viewerName: "Ada", platform: "darwin", appVersion: "1" }),
      "app.controller.status": () => ({ state: "connected", generation: 1, attempt: 0, canRetry: false }),
      "runQueue.status": () => ({ active: [], waiting: [] }),
      "threads.list": () => [],
      "tarn.overview": () => fail("unavailable", "Not in this build."),
      "tarn.context": () => fail("unavailable", "Not in this build."),
      "forum.get": () => topic,
      "forum.mentionables": () => ({ targets: [{ kind: "bot", handle: "writer", slug: "writer", name: "Writer" }] }),
      "threads.mentionables": () => ({
        targets: [],
        bots: [{ kind: "bot", handle: "writer", slug: "writer", name: "Writer" }],
      }),
      "forum.reply": ({ body }) => {
        // The number follows from the posts there are: with the two from the start the first reply
        // gets 22, the next 23, which keeps clear of 10 and 11.
        const sent = post(20 + topic.posts.length, body);
        topic = { ...topic, posts: [...topic.posts, sent] };
        return { postId: sent.id };
      },
    });
    // The inner `page` is the one being prepared; the outer variable has no value for this test
    // until `open` has resolved.
    page = await app.open({ prepare: (page) => bridgePage(page, bridge) });
  });
  // Changes only the hash, so the document stays loaded and what the app holds in memory lives on
  // between two places. The place is handed over as an argument because the function runs in the
  // browser and cannot see this scope.
  const open = (hash: string) =>
    page.evaluate((place) => {
      location.hash = place;
    }, hash);
  const written = async () => (await reply().innerText()).trim();
  // A locator is looked up anew at each use, so this also finds the editor after a reload or a
  // change of place.
  const reply = () => page.getByRole("textbox", { name: "Reply to this topic" });

  test("a reply is written by keyboard alone, and outlives the window until it is sent", async () => {
    await open(`/forum/${topicId}`);
    await reply().focus();
    await page.keyboard.type("First line");
    await page.keyboard.press("Enter");
    // The first Enter opens the list of those who can be mentioned, the second takes the entry
    // offered first.
    await page.getByRole("button", { name: "Mention" }).press("Enter");
    await page.keyboard.press("Enter");
    // Keys go to whatever has the focus, so typing waits until the editor has it back from the
    // list.
    await expect.poll(() => reply().evaluate((editor) => editor === document.activeElement)).toBe(true);
    await page.keyboard.type("go on, @wr");
    // Enter writes a new line when no list is open, as it did above, so it has to wait for the
    // option.
    await page.getByRole("option", { name: "Writer" }).waitFor();
    await page.keyboard.press("Enter");
    await expect.poll(written).toBe("First line\n@writer go on, @writer");

    // A reload empties the page's memory, so the words can only come back from what was stored.
    await page.reload();
    await expect.poll(written).toBe("First line\n@writer go on, @writer");
    await reply().press("Control+Enter");
    // Counting starts at 0, so this is the third article, behind the two posts the topic began
    // with.
    await page.getByRole("article").nth(2).getByText("go on").waitFor();
    expect(bridge.requests("forum.reply")).toEqual([{ topicId, body: "First line\n@writer go on, @writer" }]);
    expect(await written()).toBe("");
    // Nothing of the draft may remain in storage once it is sent, not even an empty entry.
    expect(await page.evaluate(() => Object.keys(localStorage).filter((key) => key.includes("forum")))).toEqual([]);
  });

  test("what was sent, or opened and left as it was, does not stand there again on the way back", async () => {
    const { "forum.reply": answer } = bridge.answers;
    // Holds the reply's answer back, so that the test can leave and come back while it is still
    // being sent.
    const answered = Promise.withResolvers<void>();
    bridge.answers["forum.reply"] = async (request) => {
      await answered.promise;
      return answer!(request);
    };
    await open(`/forum/${topicId}`);
    await reply().fill("Sent on the way out");
    await reply().press("Control+Enter");
    await open("/todos");
    // Makes sure that the first editor is really gone; otherwise the text below could be that of
    // the old one.
    await reply().waitFor({ state: "detached" });
    await open(`/forum/${topicId}`);
    // Until the answer is there the words are kept, since the sending could still fail.
    await expect.poll(written).toBe("Sent on the way out");
    answered.resolve();
    await expect.poll(written).toBe("");

    const edited = page.getByRole("textbox", { name: "Text" });
    await page.getByRole("article").first().hover();
    await page.getByRole("button", { name: "Edit post" }).first().click();
    await edited.waitFor();
    await open("/todos");
    await open(`/forum/${topicId}`);
    // `count` does not wait. Without this line it could find 0 merely because the page had not
    // been drawn yet.
    await reply().waitFor();
    expect(await edited.count()).toBe(0);
  });

  test("what is ticked in a post goes into the reply to it", async () => {
    const widget = { checklist: { items: ["Red", "Blue"] } };
    // The widget travels as JSON in a fenced block of the post's body.
    topic = { ...topic, posts: [post(10, `\`\`\`tarn-ui\n${JSON.stringify(widget)}\n\`\`\``, writer)] };
    await open(`/forum/${topicId}`);
    await reply().fill("These:");
    await page.getByRole("checkbox", { name: "Red" }).click();
    await page.getByRole("button", { name: "Add to reply" }).click();
    // The words already written stay in front, and the choice follows after a blank line. The `s`
    // flag lets the dot run across line breaks.
    await expect.poll(written).toMatch(/^These:\n\n.*Red/s);
  });

  test("a specialist at work can be stopped", async () => {
    const asked = { kind: "bot", userId: null, askedByBotSlug: null, createdAt: at } as const;
    // Only this one has a run that can be stopped; the designer is waited for but not at work,
    // which is why a single button is expected below.
    const working = { ...asked, id: idOf(30), botSlug: "writer", working: true, runId: idOf(31) };
    topic = { ...topic, waitingOn: [working, { ...asked, id: idOf(32), botSlug: "designer", working: false }] };
    // Takes the waiting entries out of the topic as well, so that the page finds nobody at work
    // when it reads it again.
    bridge.answers["runs.cancel"] = () => {
      topic = { ...topic, waitingOn: [] };
      return { ok: true };
    };
    await open(`/forum/${topicId}`);
    await page.getByText("Writer is working…").waitFor();
    expect(await page.getByRole("button", { name: "Stop" }).count()).toBe(1);
    await page.getByRole("button", { name: "Stop Writer" }).click();
    await page.getByText("Writer is working…").waitFor({ state: "detached" });
    expect(bridge.requests("runs.cancel")).toEqual([{ runId: idOf(31) }]);
  });

  test("an address leads to its post also in a long topic, and what comes later is announced", async () => {
    // The ids run from 100 to 399, so `idOf(150)` belongs to "Reply 50", far from both ends. Nine
    // paragraphs each make the topic much taller than the window.
    const many = Array.from({ length: 300 }, (_, index) => post(100 + index, `Reply ${index}\n\n`.repeat(9), writer));
    topic = { ...topic, posts: [...topic.posts, ...many] };
    await open(`/forum/${topicId}#post-${idOf(150)}`);
    const wanted = page.locator(`#post-${idOf(150)}`);
    const isInView = (place: typeof wanted) =>
      place.evaluate((element) => {
        const { top, bottom } = element.getBoundingClientRect();
        // True as soon as any part of the post lies within the window's height.
        return top < innerHeight && bottom > 0;
      });
    await wanted.waitFor();
    await expect.poll(() => isInView(wanted)).toBe(true);

    const late = post(900, "A late answer.", writer);
    // Two posts arrive but one is the viewer's own, so the button announces 1.
    topic = { ...topic, posts: [...topic.posts, late, post(901, "My own, from elsewhere.")] };
    // Tells the page that something changed; the new posts themselves come with its next
    // `forum.get`.
    bridge.stream("directory").item({ at: 1, kind: "change" });
    // Writing makes the form larger; it must not get smaller under the pointer.
    await reply().focus();
    await page.getByRole("button", { name: "1 new reply" }).click();
    await expect.poll(() => isInView(page.locator(`#post-${late.id}`))).toBe(true);
    // The name matches as a part, so this covers the button whatever number it shows.
    await page.getByRole("button", { name: "new reply" }).waitFor({ state: "detached" });
  });
});
