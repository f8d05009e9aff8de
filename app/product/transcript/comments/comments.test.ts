/*
 * Drives the built page in Chromium against a scripted bridge, from selecting words in a thread to
 * the comment, reply or refusal that comes of it. Each test opens a thread of its own through the
 * fixture, which gives back the page to act on and the bridge whose recorded requests are checked.
 * `stored` is the list of comments behind that thread: it is emptied before each test, and
 * whatever a thread should already hold has to be put in before it is opened. Much of the page
 * changes asynchronously, so the steps wait for texts or poll for values before they go on.
 */
import type { Page } from "playwright-core";
import { beforeEach, expect, test } from "vitest";
import type { LocalThreadComment } from "#ipc/comments.ts";
import type { WireframeAnnotation } from "#ipc/wireframes.ts";
import { builtPage } from "#test/built-page.ts";
import { describeWith } from "#test/machine.ts";
import { fail, type ScriptedBridge } from "#test/scripted-bridge.ts";
import { selectText } from "#test/select-text.ts";
import { openCommentedThread, RUN, THREAD } from "./fixtures/commented-thread.ts";

/**
 * Offsets count the text as drawn, without the backticks. "Wool" stands at 0 and again at 54,
 * which the test of the ambiguous quote at the end depends on.
 */
const ANSWER = "Wool is warm. Silk is light, and `src/hats.ts` says so. Wool stays.";

describeWith("Chromium", "comments on a thread", () => {
  const app = builtPage("index.html");
  let bridge: ScriptedBridge;
  let page: Page;
  // Shared with the fixture by reference: the wireframe test reads posted comments back out of it,
  // and the last test puts one in.
  let stored: LocalThreadComment[];

  beforeEach(() => {
    stored = [];
  });
  // Sets `bridge` and `page` for the helpers below, which read them when called. Tests that need
  // another answer or more bridge answers call the fixture themselves.
  const open = async () => {
    ({ bridge, page } = await openCommentedThread(app, { stored, answer: ANSWER }));
  };

  const select = (from: string, to: string) => selectText(page, from, to);
  const actions = () => page.getByRole("group", { name: "Selected text actions" });
  // Ranges painted through the highlight registry leave no elements in the page, so their text is
  // read from the registry. The name has to match the one that `useLocatedMessage` sets.
  const highlighted = () =>
    page.evaluate(() => [...(CSS.highlights.get("message-annotation") ?? [])].map((range) => String(range)));

  test("words of an answer are commented on, and found again from the comment", async () => {
    await open();
    await select("Silk", "says so");
    await actions().getByRole("button", { name: "Comment" }).click();
    await page.getByRole("textbox", { name: "Comment" }).fill("Is it?");
    // Wraps the fixture's own answer: the first two requests fail, and the third is passed on and
    // succeeds.
    bridge.answers["threads.comment"] = ((answer) => {
      let tries = 0;
      return (request) => (tries++ < 2 ? fail("failed", "The disk is full.", "rejected") : answer(request));
    })(bridge.answers["threads.comment"]!);
    const card = page.getByRole("dialog", { name: "New comment" });
    await card.getByRole("button", { name: "Comment" }).click();
    await card.getByText("The disk is full.").waitFor();
    await card.getByRole("button", { name: "Comment" }).click();
    // The failure text may still be standing from the first try, so it is the number of requests
    // that proves that the second one went out.
    await expect.poll(() => bridge.requests("threads.comment").length).toBe(2);
    await card.getByText("The disk is full.").waitFor();
    await page.getByRole("textbox", { name: "Comment" }).fill("Is it so?");
    await card.getByRole("button", { name: "Comment" }).click();

    await expect.poll(() => bridge.requests("threads.comment").length).toBe(3);
    const [first, second, changed] = bridge.requests("threads.comment");
    // Trying again with the same text repeats the request exactly, submission id included, so both
    // tries can be known as one comment. Changed text makes it a new submission.
    expect(second).toEqual(first);
    // The first may have been stored after all.
    expect(changed!.submissionId).not.toBe(first!.submissionId);
    const comment = page.getByTestId(`thread-message-${changed!.submissionId}`);
    await comment.getByText("Is it so?").waitFor();
    // "Wool is warm. " is 14 characters long and the quote 38, which gives 14 to 52. The code span
    // counts without its backticks.
    expect(second!.location).toMatchObject({
      kind: "message",
      runId: RUN,
      role: "response",
      partId: "answer",
      selectedText: "Silk is light, and src/hats.ts says so",
      startOffset: 14,
      endOffset: 52,
    });

    await comment.getByRole("link", { name: "Go to response" }).click();
    await comment.getByText("Original selected text found and highlighted.").waitFor();
    expect(await highlighted()).toEqual(["Silk is light, and src/hats.ts says so"]);

    await comment.hover();
    await comment.getByRole("button", { name: "Reply" }).click();
    await comment.getByRole("textbox", { name: "Reply" }).fill("It is.");
    await page.keyboard.press("ControlOrMeta+Enter");
    await comment.getByText("It is.").waitFor();
    // The reply is drawn inside the comment that it answers and gets no entry of its own, so the
    // count stays at one.
    expect(await page.getByTestId(/^thread-message-/).count()).toBe(1);

    await page.keyboard.press("Escape");
    await page.keyboard.press("ControlOrMeta+f");
    // The search has to reach into the reply and to ignore case: "It is." is the one match, since
    // "Is it so?" has the words the other way round.
    await page.keyboard.type("it is");
    await page.getByRole("search", { name: "Find in thread" }).getByText("1 of 1", { exact: true }).waitFor();
    const painted = () => page.evaluate(() => [...(CSS.highlights.get("find-active") ?? [])].map(String));
    await expect.poll(painted).toEqual(["It is"]);
  });

  test("a comment on the last words has room for its form, and their formula is quoted and copied as it was written", async () => {
    // Sixty paragraphs make the answer long enough to scroll, so that its last words can be
    // brought to the lower edge, where a form has the least room.
    const lines = Array.from({ length: 60 }, (_, index) => `Hat ${index + 1} is warm.`);
    const answer = [...lines, "So $a^2 + b^2 = c^2$ for all."].join("\n\n");
    ({ page } = await openCommentedThread(app, { stored, answer }));
    await page.locator(".katex").waitFor();
    await page.getByText("for all.").evaluate((words) => {
      // As high as the composer, above which they come to stand.
      words.style.scrollMarginBottom = "150px";
      words.scrollIntoView({ block: "end" });
    });
    await select("So ", "for all.");
    await actions().waitFor();
    // What was copied is checked further down, by pasting it into the form. Both the quote and the
    // paste should hold the formula's source without its dollar signs, not the drawn symbols.
    await page.keyboard.press("ControlOrMeta+c");
    await actions().getByRole("button", { name: "Comment" }).click();
    const card = page.getByRole("dialog", { name: "New comment" });
    await card.getByText("So a^2 + b^2 = c^2 for all.").waitFor();
    await page.keyboard.press("ControlOrMeta+v");
    const field = page.getByRole("textbox", { name: "Comment" });
    await expect.poll(() => field.inputValue()).toBe("So a^2 + b^2 = c^2 for all.");
    // Nine lines make the field grow. A difference of 0 between scroll height and client height
    // then means that the form still shows all of itself without scrolling.
    await field.fill("Is it?\n".repeat(9));
    await expect.poll(() => card.evaluate((form) => form.scrollHeight - form.clientHeight)).toBe(0);
  });

  test("a comment that is half written waits for its person", async () => {
    const wireframe = '```html type=twireframe\n<main data-tw-version="1">Hats</main>\n```';
    // Tells what a wireframe's own page tells of a click on it, or on the last pin.
    const frame = `<button id="place">Hats</button><button id="pin">Pin</button><script>
      const tell = (id, message) => (document.getElementById(id).onclick = () => parent.postMessage(message(), "*"));
      let pins = [];
      onmessage = ({ data }) => (pins = data.__tarnWireframeAnnotations ?? pins);
      tell("place", () => ({ __tarnWireframeAnnotationPoint: true, x: 0, y: 0, viewportWidth: 9, viewportHeight: 9 }));
      tell("pin", () => ({ __tarnWireframeAnnotationOpen: true, id: pins.at(-1).id }));
      parent.postMessage({ __twireframe: true, height: 200 }, "*");
    </script>`;
    ({ bridge, page } = await openCommentedThread(app, {
      stored,
      frame,
      answer: `${ANSWER}\n\n${wireframe}`,
      answers: {
        "wireframes.share": () => ({ id: crypto.randomUUID(), path: "" }),
        "wireframes.annotations": () => ({
          // The first is on words.
          annotations: stored.slice(1).map(({ id, body, occurredAt, metadata }) => ({
            id,
            body,
            occurredAt,
            authorName: null,
            authorAvatarUrl: null,
            mentionedUser: null,
            mentionedUsers: [],
            location: metadata["location"] as WireframeAnnotation["location"],
            replies: [],
          })),
        }),
      },
    }));
    const card = page.getByRole("dialog", { name: "New comment" });
    const field = page.getByRole("textbox", { name: "Comment" });
    // The window puts a page of its own around what an agent wrote.
    const drawing = page.frameLocator("iframe").frameLocator("iframe");
    // Taken from the end, one for each time the form is opened: "stays", "says so", "is light".
    // The selection thus differs each time, and the draft has to come back all the same.
    const ends = ["is light", "says so", "stays"];
    const onWords = async () => {
      await select("Silk", ends.pop()!);
      await actions().getByRole("button", { name: "Comment" }).click();
    };
    const onWireframe = async () => {
      await page.getByTestId("wireframe").getByRole("button", { name: "Comment" }).click();
      await drawing.getByText("Hats").click();
    };
    // The form is left once by a click outside and once by Escape, and the draft must survive both
    // before it is posted. Words come first, because the answer for annotations drops the first
    // stored comment and takes the rest to be on the wireframe.
    for (const begin of [onWords, onWireframe]) {
      await begin();
      await field.fill("Is it");
      await page.mouse.click(700, 5);
      await card.waitFor({ state: "hidden" });
      await begin();
      await expect.poll(() => field.inputValue()).toBe("Is it");
      await page.keyboard.press("Escape");
      await card.waitFor({ state: "hidden" });
      await begin();
      await expect.poll(() => field.inputValue()).toBe("Is it");
      await card.getByRole("button", { name: "Comment" }).click();
      await card.waitFor({ state: "hidden" });
    }

    // Playwright matches names by part and without regard to case, so this would also find "New
    // comment". That form has to be hidden by now, as the loop has waited for.
    const note = page.getByRole("dialog", { name: "Comment" });
    const reply = note.getByRole("textbox", { name: "Reply" });
    await note.getByRole("button", { name: "Reply" }).click();
    await reply.fill("It is");
    await page.mouse.click(700, 5);
    await note.waitFor({ state: "hidden" });
    // The drawing answers with the id of the last annotation it was sent, which opens the comment
    // just posted again, with its unfinished reply.
    await drawing.getByText("Pin").click();
    await expect.poll(() => reply.inputValue()).toBe("It is");
  });

  test("who is to answer a comment is chosen from a list, and a comment that nobody answers says so", async () => {
    await open();
    await select("Silk", "says so");
    await actions().getByRole("button", { name: "Comment" }).click();
    const field = page.getByRole("textbox", { name: "Comment" });
    await field.pressSequentially("Say @tarn");
    const card = page.getByRole("dialog", { name: "New comment" });
    // A mention that matches nothing still shows this text, so there is something that could cover
    // the form's buttons.
    await card.getByText("No matching models.").waitFor();
    // The list lies over none of the buttons.
    await card.getByRole("button", { name: "Comment" }).click({ trial: true });
    await field.fill("");
    await field.pressSequentially("Say @on");
    const list = page.getByRole("listbox", { name: "Model mentions" });
    await list.getByRole("option").first().waitFor();
    // Escape closes the list alone; the form and its text stay, and the next letter typed brings
    // the list back.
    await page.keyboard.press("Escape");
    await list.waitFor({ state: "hidden" });
    await field.pressSequentially("e");
    await list.getByRole("option").first().waitFor();
    // While the list is open, Enter takes the marked option instead of breaking the line. It also
    // puts a space after the handle, which is why the text typed next begins without one.
    await page.keyboard.press("Enter");
    await page.keyboard.type("is it?");
    expect(await field.inputValue()).toBe("Say @one is it?");
    await page.keyboard.press("ControlOrMeta+Enter");
    const asked = () => bridge.requests("threads.comment").map(({ mentionedModel }) => mentionedModel);
    await expect.poll(asked).toEqual([{ engineId: "codex:one", handle: "one" }]);

    const comment = page.getByTestId(/^thread-message-/);
    const reply = async (text: string) => {
      await comment.hover();
      await comment.getByRole("button", { name: "Reply" }).click();
      await comment.getByRole("textbox", { name: "Reply" }).fill(text);
      await page.keyboard.press("ControlOrMeta+Enter");
    };
    await reply("And you, @won?");
    await page.getByText("no model or specialist here is called @won.").waitFor();
    await reply("Then @one and @two.");
    await comment.getByText("Mention just one model or specialist.").waitFor();
    // Three texts were submitted, the comment and two replies, but only two requests were made:
    // one reply was turned down before it reached the bridge.
    expect(asked()).toHaveLength(2);
  });

  test("what spans a prompt and its answer can't be commented on; a prompt's words go on into the next one", async () => {
    await open();
    await select("hats do", "sell");
    await actions().getByRole("button", { name: "Paste to prompt" }).click();
    await expect.poll(() => page.getByRole("textbox", { name: "Message" }).textContent()).toBe("hats do we sell");
    await select("hats do", "Wool is");
    await select("hats do", "Wool is");
    // The range now holds words of two messages, for which `messageOf` gives null, so there is no
    // place that a comment could be tied to.
    await page.waitForFunction(() => !document.querySelector('[aria-label="Selected text actions"]'));
  });

  test("a quote that stands in two places of a changed answer is shown in neither", async () => {
    // Characters 3 to 7 of the answer now read "l is", not "Wool", so the offsets no longer hold
    // and the text is searched for. It is found twice, and guessing between the two could point to
    // the wrong words.
    const location = {
      kind: "message",
      capturedAt: new Date().toISOString(),
      runId: RUN,
      role: "response",
      selectedText: "Wool",
      startOffset: 3,
      endOffset: 7,
    };
    stored.push({
      id: crypto.randomUUID(),
      threadId: THREAD,
      source: "comment",
      authorExternalId: null,
      authorName: "Ada",
      authorAvatarUrl: null,
      body: "Which?",
      occurredAt: new Date().toISOString(),
      attachments: [],
      metadata: { location },
    });
    await open();
    await page.getByRole("link", { name: "Go to response" }).click();
    // Comes only after the eight seconds for which `useLocatedMessage` goes on looking, so this
    // wait is a long one.
    await page.getByText("The saved quote is preserved here.").waitFor();
    expect(await highlighted()).toEqual([]);
  });
});
