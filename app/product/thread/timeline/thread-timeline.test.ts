/*
 * Drives the built page in Chromium against a bridge whose answers and streams the tests supply.
 * The tests look at where turns stand in the view and at the pictures of a steering prompt. What
 * the page loads comes from run lists that the tests change as they go, and the stream events must
 * follow those changes in order. Positions that settle late are polled, while those that must not
 * move are read once.
 */
import { expect, test } from "vitest";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import type { ConversationRun } from "#shared/product/conversation.ts";
import { builtPage } from "#test/built-page.ts";
import { conversationOf, conversationRun } from "#test/conversation-snapshot.ts";
import { describeWith } from "#test/machine.ts";
import { answeredRun, streamedText } from "#test/recorded-runs.ts";
import { openCommentedThread, RUN, THREAD } from "../../transcript/comments/fixtures/commented-thread.ts";

/**
 * Pads the number to the last twelve digits, so id(2) ends in 000000000002 and the ids stay valid
 * in form and easy to tell apart.
 */
const id = (n: number) => `00000000-0000-4000-8000-${String(n).padStart(12, "0")}`;

/** Where a turn stands that begins at the top of the view. */
const BELOW_HEADER = 100;

describeWith("Chromium", "the turns of a thread", () => {
  const app = builtPage("index.html");

  test("a long answer keeps its reader's place while they go through other threads", async () => {
    // Long enough that the transcript is taller than 3,000 pixels, which leaves room to scroll
    // well away from both ends.
    const answer = "Hats.\n\n".repeat(120);
    const { bridge, page } = await openCommentedThread(app, {
      stored: [],
      answer,
      answers: {
        "conversation.load": ({ threadId }) => ({
          ok: true,
          snapshot: conversationOf({ id: threadId }, [conversationRun({ id: threadId === THREAD ? RUN : threadId })]),
        }),
      },
    });
    const go = (thread: string) => page.evaluate((hash) => (location.hash = hash), `/thread/${thread}`);
    // Closed streams are left out, so a thread that is opened a second time counts its new replay
    // alone.
    const replays = (run: string) =>
      bridge.streams.filter(({ spec, closed }) => spec.kind === "replay" && spec.runId === run && !closed);
    async function replay(run: string, text: string): Promise<void> {
      await expect.poll(() => replays(run).length).toBe(1);
      const [stream] = replays(run);
      // Sequence numbers start at 1, one above the index. The stream may end only after the last
      // event has been given.
      for (const [index, event] of answeredRun(text, 6_000).entries()) stream!.item({ event, seq: index + 1 });
      stream!.end();
    }
    const scroller = page.locator(`[data-thread-pane="${THREAD}"] > div`);
    const top = () => scroller.evaluate((box) => Math.round(box.scrollTop));
    await expect.poll(() => scroller.evaluate((box) => box.scrollHeight)).toBeGreaterThan(3_000);
    await scroller.hover();
    await page.mouse.wheel(0, 1_500);
    await expect.poll(top).toBeGreaterThan(1_000);
    const before = await top();
    const tools = page.getByRole("button", { name: "Thread tools" });
    await tools.click();
    await page.getByRole("menu").press("Escape");
    // Closing the menu gives the focus back to its button. Waiting for that makes the next
    // Shift+Tab start from a known place, and moving the focus must not scroll the answer.
    await expect.poll(() => tools.evaluate((button) => button === document.activeElement)).toBe(true);
    await page.keyboard.press("Shift+Tab");
    expect(await top()).toBe(before);

    // Three other threads are opened and fully replayed, so the first one is really left behind
    // before the test returns to it.
    for (const other of [2, 3, 4].map(id)) {
      await go(other);
      await replay(other, `Answer of ${other}`);
      await page.getByText(`Answer of ${other}`, { exact: true }).waitFor();
    }
    await go(THREAD);
    await expect.poll(() => replays(RUN).length).toBe(1);
    // Checked before the replay has delivered anything: the place must hold while the answer is
    // still missing, and again below once its text is drawn.
    expect(await top()).toBe(before);
    await replay(RUN, answer);
    await page.locator(`[data-thread-pane="${THREAD}"] [data-chat-part-type=text]`).waitFor();
    expect(await top()).toBe(before);
  });

  test("a prompt that waited comes to the top with its turn, whose answer the map follows, but not to a reader who has moved", async () => {
    // Newest first, as the handlers below rely on. The first run is dated a minute back, so that
    // the runs submitted later come after it in time.
    const runs = [conversationRun({ id: RUN, submittedAt: new Date(Date.now() - 60_000) })];
    const { bridge, page } = await openCommentedThread(app, {
      stored: [],
      answer: "Hats.\n\n".repeat(40),
      answers: {
        "conversation.load": () => ({ ok: true, snapshot: conversationOf({ id: THREAD }, [...runs]) }),
        "runs.submit": ({ runId, intent: { prompt } }) => {
          // The newest run decides: after a finished one the prompt starts at once, otherwise it
          // waits. So "Count them" streams, while "Sort them" and "Sell them" are queued behind a
          // working run.
          const status = runs[0]!.status === "done" ? "streaming" : "queued";
          runs.unshift(conversationRun({ id: runId, prompt, status }));
          return { runId, status };
        },
      },
    });
    const composer = page.getByRole("textbox", { name: "Message" });
    const turn = (run = runs[0]!) => page.getByTestId(`run-${run.id}`);
    const top = (run?: ConversationRun) => turn(run).evaluate((element) => element.getBoundingClientRect().top);
    const play = (events: TarnEvent[], from = 1) => {
      for (const [index, event] of events.entries())
        bridge.stream("thread").item({ type: "event", runId: runs[0]!.id, seq: from + index, event });
    };
    async function begin(): Promise<void> {
      bridge.stream("thread").item({ type: "open", runId: runs[0]!.id, fromSeq: 0 });
      // The last event is held back so that the answer stays unfinished, and later deltas for the
      // same part can make it longer.
      play(streamedText("answer", "Counting.").slice(0, -1));
      await turn().getByText("Counting.").waitFor();
    }
    async function queue(prompt: string): Promise<void> {
      await composer.fill(prompt);
      const start = page.getByRole("combobox", { name: "When to start" });
      // The choice may still stand from an earlier prompt, so the list is opened only when
      // something else is selected.
      if ((await start.textContent()) !== "Next task") {
        await start.click();
        await page.getByRole("option", { name: "Next task" }).click();
      }
      await composer.press("Enter");
      await page.locator("footer").getByText(prompt).waitFor();
      // An empty composer shows that the prompt has left it, so the next one cannot be mixed with
      // it.
      await expect.poll(() => composer.textContent()).toBe("");
    }
    function startNext(): void {
      // With the newest first, the two taken out are the waiting run and the working one before
      // it. They go back in the same order with their new statuses, and only then is the end
      // announced, so that a load which follows it finds the next run streaming.
      const [next, working] = runs.splice(0, 2);
      runs.unshift({ ...next!, status: "streaming" }, { ...working!, status: "done", endedAt: new Date() });
      bridge.stream("thread").item({ type: "done", runId: working!.id });
    }

    await composer.fill("Count them");
    await composer.press("Enter");
    await begin();
    // With no argument, this measures the newest run, which is the one that has just begun.
    await expect.poll(() => top()).toBeLessThan(BELOW_HEADER);
    await queue("Sort them");
    startNext();
    await begin();
    await expect.poll(() => top()).toBeLessThan(BELOW_HEADER);

    const bar = page.getByRole("button", { name: "Jump to response 3" });
    const length = () => bar.evaluate((element) => element.getBoundingClientRect().height);
    const more: TarnEvent = {
      kind: "message.part.delta",
      data: { partId: "answer", delta: " More words.".repeat(60) },
    };
    // Numbered 20 and then 21 so that both come after the events which began this run, whose
    // numbers started at 1.
    play([more], 20);
    await expect.poll(length).toBeGreaterThan(20);
    const before = await length();
    play([more], 21);
    // The growth is measured against the length after the first delta, so it shows that the bar
    // keeps following the answer and did not merely appear at a good size.
    await expect.poll(length).toBeGreaterThan(before + 20);

    await queue("Sell them");
    await page.getByTestId("thread-content").hover();
    await page.mouse.wheel(0, -300);
    // The newest run is the queued "Sell them", so the one at index 1 is the turn being read. Its
    // top below the header shows that the wheel has moved the reader away from it.
    await expect.poll(() => top(runs[1])).toBeGreaterThan(BELOW_HEADER);
    startNext();
    await begin();
    // The swap keeps the same turn at index 1, now done. Had the new turn been brought to the top,
    // this older one would have been pushed up past the header.
    expect(await top(runs[1])).toBeGreaterThan(BELOW_HEADER);
  });

  test("what a run is told while it works comes with its pictures, before and after it is taken in", async () => {
    const file = { id: id(9), filename: "shot.png", mediaType: "image/png", byteSize: 68 };
    const told = { id: id(3), prompt: "Like [Image 1: shot.png]", queueIntent: "current_work" as const };
    const live = conversationRun({ id: id(2), status: "streaming" });
    // Replaced further down, and the load handler reads it at each call, so a later load gives the
    // prompt in its new standing.
    let runs: ConversationRun[] = [conversationRun({ ...told, status: "queued", attachments: [file] }), live];
    const url =
      "data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==";
    const { bridge, page } = await openCommentedThread(app, {
      stored: [],
      answer: "Hats.",
      answers: {
        "conversation.load": ({ threadId }) => ({
          ok: true,
          snapshot: conversationOf({ id: threadId }, [
            ...runs,
            conversationRun({ id: RUN, submittedAt: new Date(Date.now() - 60_000) }),
          ]),
        }),
        "runs.attachment": () => ({ filename: file.filename, mediaType: file.mediaType, url }),
      },
    });
    const turn = page.getByTestId(`run-${live.id}`);
    const picture = turn.getByRole("button", { name: "Open Image 1: shot.png" });
    await picture.click();
    await page.getByRole("dialog").getByRole("img", { name: "shot.png" }).waitFor();
    await page.keyboard.press("Escape");

    // The prompt now hangs under the live run as its parent and no longer waits. The list changes
    // before the events are sent, so that a load they may cause already agrees with them.
    runs = [conversationRun({ ...told, parentRunId: live.id, attachments: [file] }), live];
    const events: TarnEvent[] = [
      { kind: "prompt.injected", data: { runId: told.id, text: told.prompt, ts: Date.now() } },
      { kind: "status", data: { label: "thinking" } },
    ];
    bridge.stream("thread").item({ type: "open", runId: live.id, fromSeq: 0 });
    for (const [index, event] of events.entries())
      bridge.stream("thread").item({ type: "event", runId: live.id, seq: index + 1, event });
    // The waiting note has to be gone before the second click, or the picture might still be the
    // one from the queued prompt.
    await turn.getByText("Waiting for the next step").waitFor({ state: "detached" });
    await picture.click();
    await page.getByRole("dialog").getByRole("img", { name: "shot.png" }).waitFor();
    // Two openings make two requests, and both name the run of the told prompt, which owns the
    // file, although the picture is drawn within the turn of the live run.
    expect(bridge.requests("runs.attachment")).toEqual(Array(2).fill({ runId: told.id, attachmentId: file.id }));
  });
});
